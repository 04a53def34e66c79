import { computed } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { snapshotContext } from '#renderer/core/keymap/contexts.ts'
import { isOverlayOpen } from '#renderer/core/overlay-contexts.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { senderLabel } from '#shared/mail/recipients.ts'
import { useUnsubscribe } from '../../unsubscribe.ts'
import type { WorkspaceContext } from '../workspace-context.ts'

export const createUnsubscribeAction = ({
  store,
  isShown,
  actions,
}: WorkspaceContext<'requestComposeTo'>) => {
  const user = useUserScope()
  const { isUnsubscribing, unsubscribeFromEmail } = useUnsubscribe()

  /** Whoever reads or writes something else by now is not torn away from it. */
  const offerLetter = (sender: string | null, write: () => void): void => {
    const logKey = 'mail.toast.unsubscribeByMessage'
    user.showToast({
      text: i18n.global.t(logKey, { name: senderLabel(sender) }),
      action: { label: i18n.global.t('contact.popover.email'), onClick: write },
      duration: 0,
      mustStay: true,
      logKey,
    })
  }

  return {
    /** These two are for the open message. */
    unsubscribeInFlight: computed(() => isUnsubscribing(store.detail?.id)),
    async onUnsubscribe(): Promise<void> {
      const email = store.detail
      const accountId = email?.accountId || store.selection?.accountId
      if (!email?.unsubscribe || !accountId) return
      await unsubscribeFromEmail({ emailId: email.id, accountId }, (address, fill) => {
        const write = () => actions.requestComposeTo(address, fill)
        const isCovered = !isShown.value || isOverlayOpen(snapshotContext())
        if (store.detail?.id === email.id && !isCovered) write()
        else offerLetter(email.from, write)
      })
    },
  }
}
