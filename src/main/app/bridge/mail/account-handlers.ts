// The user's accounts, how their providers and the network are doing, and the settings that hold for all of them.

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
import type { HandlersOf } from '../registrar.ts'
import { answerMail, type MailServices, requireList, requireText } from './mail-calls.ts'

/**
 * Arguments are checked inside the work given to answerMail, so a failed check takes the same path
 * as an error of the mailbox. The name passed along is that of the handler.
 */
export const accountHandlers = ({ mailService }: MailServices) => {
  // Read once, when the handlers are created, and shared by all of them.
  const mailbox = mailService.context
  return {
    listAccounts: (_window, options) =>
      answerMail(mailService, 'listAccounts', async () => {
        const accounts = await listAccounts(mailbox)
        // Folders are included only for a literal true. Otherwise each account is copied without
        // them, and the listed accounts stay unchanged.
        return options?.includeFolders === true
          ? accounts
          : accounts.map(({ folders: _folders, ...account }) => account)
      }),
    refreshAccounts: () => answerMail(mailService, 'refreshAccounts', () => refreshAccounts(mailbox)),
    getProviderHealth: () =>
      answerMail(mailService, 'getProviderHealth', () => mailbox.rateLimitGate.providerHealthSnapshot()),

    removeAccount: (_window, removal) =>
      answerMail(mailService, 'removeAccount', () => {
        // The platform is brought to its canonical form before use, and one that has none is
        // refused before anything is removed.
        const platform = canonicalPlatform(requireText(removal?.platform))
        if (!platform) throw new Error('invalid_args')
        const email = requireText(removal.email)
        // Only a literal true confirms the retry. A missing or merely truthy value counts as
        // false.
        return removeAccount(mailbox, { email, platform, retryConfirmed: removal.retryConfirmed === true })
      }),
    // The list is checked first, then every id in it. As map also passes the index, requireText
    // must not gain a second parameter.
    reorderAccounts: (_window, accountIds) =>
      answerMail(mailService, 'reorderAccounts', () =>
        reorderAccounts(mailbox, requireList(accountIds).map(requireText)),
      ),
    setPreferredFromAddress: (_window, change) =>
      answerMail(mailService, 'setPreferredFromAddress', () => {
        // A missing change becomes an empty object, so the check of the account id deals with it
        // and not a destructuring error.
        const { accountId, fromAddress } = change ?? {}
        // Null is a value of its own here and is passed on. An address that is merely missing goes
        // to requireText instead.
        return setPreferredFromAddress(
          mailbox,
          requireText(accountId),
          fromAddress === null ? null : requireText(fromAddress),
        )
      }),
    // Null is passed on as it is for the preferred address, and any other name must get through
    // requireText.
    setSenderName: (_window, accountId, senderName) =>
      answerMail(mailService, 'setSenderName', () =>
        setSenderName(mailbox, requireText(accountId), senderName === null ? null : requireText(senderName)),
      ),
    clearAuthFailures: (_window, accountId) =>
      answerMail(mailService, 'clearAuthFailures', () =>
        clearAuthFailuresForAccount(mailbox, requireText(accountId)),
      ),
    hadAnyAccount: () => answerMail(mailService, 'hadAnyAccount', () => mailService.hadAnyAccount()),

    sendOpsNavigatorStatus: (_window, isOnline) =>
      answerMail(mailService, 'sendOpsNavigatorStatus', (): void => {
        // The type is checked and not converted, because the text "false" would otherwise count as
        // online.
        if (typeof isOnline !== 'boolean') throw new Error('invalid_args')
        // Without an ops service the report is dropped, and the call still succeeds.
        mailbox.opsService?.reportNavigator(isOnline)
      }),
    // Without an ops service the state is reported as unknown, so the page gets a state in either
    // case.
    opsGetNetworkState: () =>
      answerMail(mailService, 'opsGetNetworkState', () => ({
        state: mailbox.opsService?.getNetworkState() ?? 'unknown',
      })),

    getUnifiedCategorySettings: () =>
      answerMail(mailService, 'getUnifiedCategorySettings', () => getUnifiedCategorySettings(mailbox)),
    updateUnifiedCategorySettings: (_window, change) =>
      answerMail(mailService, 'updateUnifiedCategorySettings', () => {
        // Refuses anything that is not a record before the stored settings are touched.
        if (!isRecord(change)) throw new Error('invalid_args')
        return updateUnifiedCategorySettings(mailbox, change)
      }),
  } satisfies Partial<HandlersOf<'mail'>>
}
