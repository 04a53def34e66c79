// Reads from a registered account what decides whether the user gets a hint that no mail arrives there.

import { findFolderByKey } from '#shared/mail/folder-tree.ts'
import {
  isDegradedAccount,
  isMailboxHintVerdictUpgradable,
  type MailboxHintEntry,
  usableInboxCount,
} from '#shared/mail/mailbox-hints.ts'
import type { Account } from '#shared/types/account.ts'

export const accountFactsOf = (account: Account) => ({
  ...account,
  displayEmail: account.displayEmail ?? undefined,
})

export const inboxFactsOf = (account: Account) => {
  const inbox = findFolderByKey(account, 'inbox')
  return {
    inboxPresent: inbox !== null,
    inboxTotalCountKnown: inbox?.totalCountKnown === true,
    inboxTotalCount: inbox?.totalCount,
  }
}

/** Whether the account has no verdict yet, or one that a named provider could still change. */
export const isUndecided = (entry: MailboxHintEntry | undefined, account: Account): boolean =>
  !entry?.verdict || isMailboxHintVerdictUpgradable(entry, accountFactsOf(account))

/** Whether the inbox has come. Folders come some seconds after an account is connected. */
export const hasInboxArrived = (before: Account, now: Account): boolean =>
  !hasCountedInbox(before) && hasCountedInbox(now)

/** Whether the account works again. A new sign-in keeps the account's id. */
export const hasRecovered = (before: Account, now: Account): boolean =>
  isDegradedAccount(before) && !isDegradedAccount(now)

const hasCountedInbox = (account: Account): boolean => usableInboxCount(inboxFactsOf(account)) !== undefined
