// Handles the user's accounts, the state of their providers and of the network, and the settings for all accounts.

import { setPreferredFromAddress, setSenderName } from '#main/mail/mailbox/accounts/identity.ts'
import { listAccounts, refreshAccounts } from '#main/mail/mailbox/accounts/listing.ts'
import { removeAccount } from '#main/mail/mailbox/accounts/remove-account.ts'
import { reorderAccounts } from '#main/mail/mailbox/accounts/reorder.ts'
import { clearAuthFailuresForAccount } from '#main/mail/mailbox/accounts/revival.ts'
import {
  getUnifiedCategorySettings,
  updateUnifiedCategorySettings,
} from '#main/mail/mailbox/lists/category-settings.ts'
import { canonicalPlatform } from '#shared/mail/account-ids.ts'
import { isRecord } from '#shared/outside-values.ts'
import { answerMailCalls, type MailServices, requireList, requireText } from '../mail-calls.ts'

/**
 * The mailbox context is read once and shared by the handlers. Arguments come from a window, where
 * their declared types prove nothing at run time, so they are checked here before a mailbox
 * function gets them.
 */
export const accountHandlers = ({ mailService }: MailServices) => {
  const mailbox = mailService.context
  return answerMailCalls(mailService, {
    async listAccounts(_window, options) {
      const accounts = await listAccounts(mailbox)
      // Anything but a literal true leaves the folders out. The rest pattern builds new objects,
      // so the accounts in the list itself keep theirs.
      return options?.includeFolders === true
        ? accounts
        : accounts.map(({ folders: _folders, ...account }) => account)
    },
    refreshAccounts: () => refreshAccounts(mailbox),
    getProviderHealth: () => mailbox.rateLimitGate.providerHealthSnapshot(),

    removeAccount(_window, removal) {
      // Read first and with a question mark; the later lines read removal plainly and rely on a
      // missing platform having been refused here.
      const platform = canonicalPlatform(requireText(removal?.platform))
      if (!platform) throw new Error('invalid_args')
      const email = requireText(removal.email)
      return removeAccount(mailbox, { email, platform, retryConfirmed: removal.retryConfirmed === true })
    },
    // One bad id refuses the whole order, because the list is checked before reorderAccounts is
    // called.
    reorderAccounts: (_window, accountIds) =>
      reorderAccounts(mailbox, requireList(accountIds).map(requireText)),
    setPreferredFromAddress(_window, change) {
      // The empty object lets a missing change fail on its accountId. A null fromAddress is a
      // value of its own and is passed on, while a missing one is refused.
      const { accountId, fromAddress } = change ?? {}
      return setPreferredFromAddress(
        mailbox,
        requireText(accountId),
        fromAddress === null ? null : requireText(fromAddress),
      )
    },
    setSenderName: (_window, accountId, senderName) =>
      setSenderName(mailbox, requireText(accountId), senderName === null ? null : requireText(senderName)),
    clearAuthFailures: (_window, accountId) => clearAuthFailuresForAccount(mailbox, requireText(accountId)),
    hadAnyAccount: () => mailService.hadAnyAccount(),

    sendOpsNavigatorStatus(_window, isOnline) {
      // A text such as "false" would count as true in a condition, so only real booleans go on.
      if (typeof isOnline !== 'boolean') throw new Error('invalid_args')
      // Without an ops service the report is dropped and the call still succeeds.
      mailbox.opsService?.reportNavigator(isOnline)
    },
    opsGetNetworkState: () => ({ state: mailbox.opsService?.getNetworkState() ?? 'unknown' }),

    getUnifiedCategorySettings: () => getUnifiedCategorySettings(mailbox),
    updateUnifiedCategorySettings(_window, change) {
      // Checks only that the change is a record; its fields go on as they were sent.
      if (!isRecord(change)) throw new Error('invalid_args')
      return updateUnifiedCategorySettings(mailbox, change)
    },
  })
}
