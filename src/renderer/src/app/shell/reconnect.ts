// Signs in again to an account that no longer works: in the browser, or with its password in the settings.

import { readonly, ref } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { requestSettings } from '#renderer/core/shell-requests.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import type { ToastSpec } from '#renderer/core/toasts.ts'
import {
  mailProviderForAccount,
  matchAccountForReconnect,
  parseReconnectPlatform,
} from '#renderer/mail/account-rules.ts'
import { waitUntilBrowserShows } from '#renderer/mail/browser-start.ts'
import { forgetAuthFailures } from '#renderer/mail/forget-auth-failures.ts'
import { reconnectFailureKey } from '#renderer/mail/mail-error.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import { accountDisplayEmail, canonicalPlatform } from '#shared/mail/account-ids.ts'
import type { Account } from '#shared/types/account.ts'

/**
 * Goes only into the tracking events and does not change how the reconnect runs.
 */
type ReconnectSource = 'account_status' | 'deep_link'

type Frame = Readonly<{
  /**
   * A getter, so that a deep link reads the list after the load it waited for, not the one from
   * setup.
   */
  accounts: () => readonly Account[]
  /** Resolves when the first load of the accounts has ended. */
  accountsLoaded: () => Promise<void>
  /** Tells the user something about one account. */
  notify: (account: Account, toast: ToastSpec) => void
  /** Called when the reconnect of an account begins. */
  onLaunch: (account: Account) => void
}>

const log = getLogger('Shell')
const { t } = i18n.global

/**
 * Offers two ways to reconnect, from an account or from a link, and both end in
 * `reconnectAccount`. They share `busyAccountId`, so one browser sign-in is launched at a time,
 * whatever the account.
 */
export const useReconnect = ({ accounts, accountsLoaded, notify, onLaunch }: Frame) => {
  // Set from the launch until the wait for the browser has ended or something has failed.
  const busyAccountId = ref<string | null>(null)

  const reconnectAccount = async (
    account: Account,
    source: ReconnectSource = 'account_status',
  ): Promise<void> => {
    const provider = mailProviderForAccount(account)
    // Without a provider there is no browser sign-in, and the settings take over. An IMAP account
    // is passed along to be reconnected there, any other opens just the list. As this comes before
    // the busy check, it also works while another account is being launched.
    if (!provider) {
      const isImap = canonicalPlatform(account.platform) === 'imap'
      requestSettings('accounts', isImap ? { reconnectAccount: account } : {})
      return
    }
    // Blocks every account, not only the busy one. The skipped request is tracked, but the user is
    // told nothing.
    if (busyAccountId.value !== null) {
      track('mail_reconnect_skipped', { source, provider, reason: 'busy' })
      return
    }
    const startedAt = performance.now()
    const durationMs = () => Math.round(performance.now() - startedAt)
    track('mail_reconnect_launch_started', { source, provider })
    busyAccountId.value = account.id
    onLaunch(account)
    try {
      // Awaited before the sign-in starts. If it fails, no sign-in is launched, and the error is
      // reported like a failed launch.
      await forgetAuthFailures(account.id)
      await useMail().addAccount(provider, { reconnectAccountId: account.id })
      // Tracked before the wait for the browser, so the duration leaves that wait out.
      track('mail_reconnect_launch_succeeded', { source, provider, duration_ms: durationMs() })
      await waitUntilBrowserShows()
    } catch (error) {
      log.error(`[Shell] reconnectAccount failed account_id:${account.id}`, error)
      track('mail_reconnect_launch_failed', {
        source,
        provider,
        reason: 'oauth_launch_failed',
        duration_ms: durationMs(),
      })
      // An error with a text of its own gets that text, any other the general one. The `logKey`
      // stays the general one in both cases.
      const key = reconnectFailureKey(error) ?? 'mail.accountStatus.reconnectFailed'
      notify(account, {
        tone: 'error',
        text: t(key, { email: accountDisplayEmail(account) }),
        duration: 0,
        logKey: 'mail.accountStatus.reconnectFailed',
      })
    } finally {
      // Also needed after a failure, or every later browser reconnect would be skipped as busy.
      busyAccountId.value = null
    }
  }

  return {
    busyAccountId: readonly(busyAccountId),
    reconnectAccount,

    /** Reconnects the account that a link names. If the user has none like that, it opens the list of accounts. */
    async reconnectAccountFromDeepLink(email: string, platform: string): Promise<void> {
      // Matching before the list has loaded could miss an existing account and send the user to
      // the settings for nothing.
      await accountsLoaded()
      const account = matchAccountForReconnect(accounts(), email, platform)
      if (account) return reconnectAccount(account, 'deep_link')
      track('mail_reconnect_deep_link_fallback', { reason: explainNoMatch(email, platform) })
      requestSettings('accounts')
    },
  }
}

/**
 * Called only after no account matched. The address is checked first: a blank one with an unknown
 * platform gives 'missing_email', not 'invalid_platform'.
 */
const explainNoMatch = (email: string, platform: string): string => {
  if (email.trim() === '') return 'missing_email'
  return parseReconnectPlatform(platform) ? 'account_not_found' : 'invalid_platform'
}
