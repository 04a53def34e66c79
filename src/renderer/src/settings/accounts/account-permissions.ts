// Completes the permissions of an account. A Gmail or Outlook account can lack some that the user did not grant at
// first. The browser asks for them again.

import { ref, shallowRef } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import {
  accountNeedsAttention,
  accountNeedsAuth,
  buildIncrementalOauthScopes,
  mailProviderForAccount,
  missingMailScopes,
} from '#renderer/mail/account-rules.ts'
import { waitUntilBrowserShows } from '#renderer/mail/browser-start.ts'
import { canonicalPlatform } from '#shared/mail/account-ids.ts'
import type { Account } from '#shared/types/account.ts'

const BUTTON_LABELS = {
  email: 'settings.accounts.authorizeEmail',
  calendar: 'settings.accounts.authorizeCalendar',
  contacts: 'settings.accounts.authorizeContacts',
} as const

const NETWORK_ERROR = 'settings.accounts.oauthNetworkError'
const PROMPT = { surface: 'settings', platform: 'google' } as const

const log = getLogger('Settings')

/**
 * Goes before the offer of missing permissions: `showIncrementalAuthAction` is false whenever this
 * is true, so a row shows one action at most.
 */
export const showReconnectAction = (account: Account): boolean =>
  accountNeedsAttention(account) && canonicalPlatform(account.platform) !== null

export const showIncrementalAuthAction = (account: Account): boolean =>
  !showReconnectAction(account) && accountNeedsAuth(account) && mailProviderForAccount(account) !== null

/**
 * Names the permission only if exactly one is missing: `calendar` alone gets the calendar label,
 * `calendar` and `contacts` together get the general one. The general one also applies if none is
 * missing.
 */
export const authorizeButtonLabel = (account: Account): string => {
  const [missing, ...others] = missingMailScopes(account)
  const isOnlyOne = missing !== undefined && others.length === 0
  return i18n.global.t(isOnlyOne ? BUTTON_LABELS[missing] : 'settings.accounts.authorizePermissions')
}

/**
 * A request either goes straight to the browser or first waits in `calendarConfirmAccount`, from
 * where it is confirmed or cancelled.
 */
export const useAccountPermissions = () => {
  const user = useUserScope()
  const calendarBusyAccountId = ref<string | null>(null)
  /** The account that waits for the user's confirmation: Google's page shows a warning, which is explained first. */
  const calendarConfirmAccount = shallowRef<Account | null>(null)

  // Asks for all missing permissions of the account, not just for the calendar.
  const authorizeCalendar = async (account: Account): Promise<void> => {
    const tellFailure = user.prepareFailure()
    calendarBusyAccountId.value = account.id
    // Every provider other than Google counts as Outlook here, so the account must have one.
    // `showIncrementalAuthAction` is false without it.
    const platform = mailProviderForAccount(account) === 'google' ? 'google' : 'outlook'
    const missingScopes = missingMailScopes(account)
    const scopes = buildIncrementalOauthScopes(platform, missingScopes)
    const answer = await callMain(main => main.calendar?.startConnect({ platform, scopes, missingScopes }))
    // Keeps the account busy after the successful answer too, until the wait for the browser is
    // over.
    if (answer.success) await waitUntilBrowserShows()
    // Another account may have been started during the wait. If A ends while B is busy, B must
    // stay marked.
    if (calendarBusyAccountId.value === account.id) calendarBusyAccountId.value = null
    if (answer.success) return
    // An empty message also gets the substitute text. The reason goes only to the log; the user is
    // shown the network error.
    const reason = answer.error.message || 'startConnect returned fail without error'
    log.error(`[Settings] calendar.startConnect failed reason:${reason}`)
    tellFailure(NETWORK_ERROR)
  }

  // Reads and clears in one step, so a second confirmation finds nothing and opens no second
  // sign-in, and a cancel after it records nothing.
  const takeConfirmAccount = (): Account | null => {
    const account = calendarConfirmAccount.value
    calendarConfirmAccount.value = null
    return account
  }

  return {
    calendarBusyAccountId,
    calendarConfirmAccount,
    authorizeCalendar,

    async requestAuthorizeCalendar(account: Account): Promise<void> {
      const lacksCalendar = missingMailScopes(account).includes('calendar')
      // The explanation is needed only for Google's calendar permission. An Outlook account, or a
      // Google account that lacks only contacts, goes on directly.
      if (mailProviderForAccount(account) !== 'google' || !lacksCalendar) return authorizeCalendar(account)
      calendarConfirmAccount.value = account
      track('calendar_scope_reauth_prompted', PROMPT)
    },
    async confirmAuthorizeCalendar(): Promise<void> {
      const account = takeConfirmAccount()
      if (!account) return
      track('calendar_scope_reauth_confirmed', PROMPT)
      await authorizeCalendar(account)
    },
    cancelAuthorizeCalendar(): void {
      if (takeConfirmAccount()) track('calendar_scope_reauth_cancelled', PROMPT)
    },
  }
}
