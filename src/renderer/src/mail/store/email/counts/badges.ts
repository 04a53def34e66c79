// The signs of new mail outside the mail screen: the dot in the rail and the number on the application's icon.

import { computed } from 'vue'
import { callMainPlain } from '#renderer/core/bridge.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { inboxUnreadForAccount } from '../../../account-rules.ts'
import type { EmailContext } from '../context.ts'

export const badges = ({ state, internal, user, roster, generations }: EmailContext) => {
  const newMessageCount = computed(() =>
    roster.accounts.reduce(
      (sum, account) => sum + inboxUnreadForAccount(account, state.inboxUnreadByAccount),
      0,
    ),
  )

  const persistHasNewMail = (hasNewMail: boolean): void => {
    void callMainPlain(main => main.config?.setHasNewMail(hasNewMail))
  }
  // The dot is stored for the device, so the next user would inherit it.
  user.onSignOut(() => persistHasNewMail(false))

  return {
    /** The unread messages in the inboxes of all accounts. */
    newMessageCount,
    dockBadgeCount: computed(() =>
      internal.enhancedNotificationsEnabled ? internal.notificationUnreadCount : newMessageCount.value,
    ),
    hasNewMail: computed(() =>
      internal.enhancedNotificationsEnabled
        ? internal.notificationUnreadCount > 0 && !internal.mailViewActive
        : internal.legacyHasNewMail,
    ),
    persistHasNewMail,

    setMailViewActive(isActive: boolean): void {
      internal.mailViewActive = isActive
      if (!isActive) return
      generations.legacyBadge++
      if (internal.legacyHasNewMail && !internal.enhancedNotificationsEnabled) track('mail_new_badge_cleared')
      internal.legacyHasNewMail = false
      persistHasNewMail(false)
    },
  }
}
