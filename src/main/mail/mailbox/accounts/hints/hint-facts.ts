// What the decision about a hint reads of a registered account.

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

/** It has no verdict, or one that a named provider could still change. */
export const isUndecided = (entry: MailboxHintEntry | undefined, account: Account): boolean =>
  !entry?.verdict || isMailboxHintVerdictUpgradable(entry, accountFactsOf(account))

/** Folders come some seconds after a mailbox is connected. */
export const hasInboxArrived = (before: Account, now: Account): boolean =>
  !hasCountedInbox(before) && hasCountedInbox(now)

/** A new sign-in keeps the account's id. */
export const hasRecovered = (before: Account, now: Account): boolean =>
  isDegradedAccount(before) && !isDegradedAccount(now)

const hasCountedInbox = (account: Account): boolean => usableInboxCount(inboxFactsOf(account)) !== undefined
