// Tells what the registry knows about the accounts of the open mailbox.

import { isAccountAuthBlocked } from '#main/mail-api/direct/auth-failure-gate.ts'
import { canonicalPlatform } from '#shared/mail/account-ids.ts'
import { sameEmail } from '#shared/mail/addresses.ts'
import { deriveSelfAddresses } from '#shared/mail/identities.ts'
import { platformOfMessageId } from '#shared/mail/message-ids.ts'
import type { Account } from '#shared/types/account.ts'
import type { MailboxContext } from '../mailbox-context.ts'

/** Lists the accounts in display order. */
export const listKnownAccounts = ({ accounts }: MailboxContext): readonly Account[] => [...accounts.values()]

/**
 * Finds the account of a message. One address can be connected at two providers, and the id of the message tells at
 * which of them it lies.
 */
export const findAccountOfMessage = (
  mailbox: MailboxContext,
  { accountEmail, messageId }: Readonly<{ accountEmail: string; messageId: string }>,
): Account | undefined => {
  const accounts = listKnownAccounts(mailbox).filter(({ email }) => sameEmail(email, accountEmail))
  const provider = platformOfMessageId(messageId)
  return accounts.find(({ platform }) => canonicalPlatform(platform) === provider) ?? accounts[0]
}

export const getAccountEmail = ({ accounts }: MailboxContext, accountId: string): string | null =>
  accounts.get(accountId)?.email ?? null

export const requireAccountEmail = (mailbox: MailboxContext, accountId: string): string => {
  const email = getAccountEmail(mailbox, accountId)
  if (!email) throw new Error('Account is not registered')
  return email
}

export const getAccountPlatform = ({ accounts }: MailboxContext, accountId: string): string | null =>
  accounts.get(accountId)?.platform ?? null

/**
 * Whether an account is registered. Until the first list has come, every account counts as known: the cache that held
 * them may just have been cleared.
 */
export const isAccountKnown = (
  { accounts, lastAccountsRefreshAt }: MailboxContext,
  accountId: string,
): boolean => accounts.has(accountId) || (accounts.size === 0 && lastAccountsRefreshAt === 0)

/**
 * Whether the account's server refuses every request until the user, or an administrator, has done something about it.
 */
export const needsAttention = ({ accounts }: MailboxContext, accountId: string): boolean => {
  const account = accounts.get(accountId)
  return Boolean(account?.needsReauth || account?.suspended) || isAccountAuthBlocked(accountId)
}

/**
 * Returns every address that is the account itself: the one it is stored under, the one it shows, and its own aliases.
 */
export const getAccountSelfEmails = ({ accounts }: MailboxContext, accountId: string): readonly string[] => {
  const account = accounts.get(accountId)
  if (!account) return []
  return [...new Set([account.email, account.displayEmail ?? account.email, ...deriveSelfAddresses(account)])]
}
