// Tells which account a message belongs to, and under which address and name an account sends.

import { GROUP_FOLDER_PREFIX, isGroupFolderId } from '#shared/mail/folder-ids.ts'
import type { Account } from '#shared/types/account.ts'
import type { LocatedAccount } from '#shared/types/reading.ts'
import { captureSessionLease, type MailboxLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { followMove } from '../reading/moved-mail.ts'
import { getAccountEmail, getAccountPlatform, listKnownAccounts } from './lookups.ts'

/** Looks in the cache alone. An address could not tell two accounts apart that share it. */
export const locateEmailAccount = async (
  mailbox: MailboxContext,
  namedId: string,
): Promise<LocatedAccount | null> => {
  const { emailId } = followMove(mailbox, { emailId: namedId })
  const [email] = (emailId && (await mailbox.storage?.getEmails([emailId]))) || []
  if (!email?.accountId) return null
  const { accountId } = email
  return {
    accountId,
    accountEmail: getAccountEmail(mailbox, accountId),
    platform: getAccountPlatform(mailbox, accountId),
  }
}

/** Stores the address on the server; null clears it. Returns what the server has stored. */
export const setPreferredFromAddress = async (
  mailbox: MailboxContext,
  accountId: string,
  fromAddress: string | null,
): Promise<string | null> => {
  const isSameSession = captureSessionLease(mailbox)
  const { platform, email: accountEmail } = requireAvailableAccount(mailbox, accountId)
  const stored = await mailbox.api.setPreferredFromAddress({ platform, accountEmail, fromAddress })
  await _publishAcknowledgedAccountPatch(mailbox, accountId, { preferredFromAddress: stored }, isSameSession)
  return stored
}

/** Stores the name on the server; null or an empty text clears it. Returns what the server has stored. */
export const setSenderName = async (
  mailbox: MailboxContext,
  accountId: string,
  senderName: string | null,
): Promise<string | null> => {
  const isSameSession = captureSessionLease(mailbox)
  const { platform, email: accountEmail } = requireAvailableAccount(mailbox, accountId)
  const stored = await mailbox.api.setSenderName({ platform, accountEmail, senderName })
  await _publishAcknowledgedAccountPatch(mailbox, accountId, { senderName: stored }, isSameSession)
  return stored
}

/**
 * Returns an empty text, which the server accepts, for a folder that is no group's, and for a group that is not known.
 */
export const _resolveGroupDisplayName = (
  { accounts }: MailboxContext,
  accountId: string,
  folderId: string,
): string => {
  if (!isGroupFolderId(folderId)) return ''
  const groupId = folderId.slice(GROUP_FOLDER_PREFIX.length)
  return accounts.get(accountId)?.groups?.find(({ id }) => id === groupId)?.displayName ?? ''
}

const _publishAcknowledgedAccountPatch = async (
  mailbox: MailboxContext,
  accountId: string,
  patch: Pick<Account, 'preferredFromAddress' | 'senderName'>,
  isSameSession: MailboxLease,
): Promise<void> => {
  // A refresh that began before the write carries the old value, and would put it back.
  await Promise.allSettled([mailbox.accountsRefreshInFlight])
  if (!isSameSession()) throw new Error('Session changed')
  mailbox.accounts.set(accountId, { ...requireAvailableAccount(mailbox, accountId), ...patch })
  await mailbox.cache?.setAccountsMetaWithPersist(listKnownAccounts(mailbox))
  if (isSameSession())
    mailbox.sendToRenderers('mail', 'onAccountsUpdated', { accounts: listKnownAccounts(mailbox) })
}

const requireAvailableAccount = ({ userId, accounts }: MailboxContext, accountId: string): Account => {
  const account = accounts.get(accountId)
  if (userId === null || !account) throw new Error('Account unavailable')
  return account
}
