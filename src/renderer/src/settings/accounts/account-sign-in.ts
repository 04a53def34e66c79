// Adds Gmail and Outlook accounts, and signs in to them again, in the system browser. The account then arrives with a
// push.

import { ref } from 'vue'
import { getLogger } from '#renderer/core/logger.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { mailProviderForAccount } from '#renderer/mail/account-rules.ts'
import { waitUntilBrowserShows } from '#renderer/mail/browser-start.ts'
import { forgetAuthFailures } from '#renderer/mail/forget-auth-failures.ts'
import { reconnectFailureKey } from '#renderer/mail/mail-error.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import { canonicalPlatform } from '#shared/mail/account-ids.ts'
import type { Account } from '#shared/types/account.ts'

/**
 * What the sign-in borrows from its owner: a reload of the account list, and the form for accounts
 * that have no page in the browser.
 */
type Surroundings = Readonly<{
  loadAccounts: () => Promise<void>
  /** Asks for the password of an IMAP account in the window. */
  openImapSmtpForm: (account: Account) => void
}>

const NETWORK_ERROR = 'settings.accounts.oauthNetworkError'

const log = getLogger('Settings')

export const useAccountSignIn = ({ loadAccounts, openImapSmtpForm }: Surroundings) => {
  const user = useUserScope()
  // Holds one id, not a set: a later sign-in takes the place of an earlier one that is still
  // running.
  const reconnectBusyAccountId = ref<string | null>(null)

  const pickProvider = async (provider: 'google' | 'outlook'): Promise<void> => {
    // Prepared before the request, while the user who clicked is still the current one. A sign-out
    // may come during the wait.
    const tellFailure = user.prepareFailure()
    try {
      await useMail().addAccount(provider)
    } catch (error) {
      log.error('[Settings] addAccount failed', error)
      tellFailure(NETWORK_ERROR)
    }
  }

  const reauthorizeAccount = async (account: Account): Promise<void> => {
    // IMAP leaves before the busy id is set, so its form never marks the account as busy.
    if (canonicalPlatform(account.platform) === 'imap') return openImapSmtpForm(account)
    const provider = mailProviderForAccount(account)
    if (!provider) return
    const tellFailure = user.prepareFailure()
    // Set before the first wait, so the page can show the account as busy from the click on.
    reconnectBusyAccountId.value = account.id
    try {
      await forgetAuthFailures(account.id)
      // The id makes this a new sign-in to an existing account. `pickProvider` sends none.
      await useMail().addAccount(provider, { reconnectAccountId: account.id })
      await loadAccounts()
      // Keeps the account busy after the request has succeeded, until the browser page can be
      // seen.
      await waitUntilBrowserShows()
    } catch (error) {
      log.error(`[Settings] reauthorizeAccount failed account_id:${account.id}`, error)
      // An error without a reason of its own is reported as a network problem.
      tellFailure(reconnectFailureKey(error) ?? NETWORK_ERROR)
    } finally {
      // Another account may be on its way to the browser meanwhile.
      if (reconnectBusyAccountId.value === account.id) reconnectBusyAccountId.value = null
    }
  }

  return { reconnectBusyAccountId, pickProvider, reauthorizeAccount }
}
