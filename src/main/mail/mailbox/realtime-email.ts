// Stores a single message that a server has pushed.

import { canonicalPlatform } from '#shared/mail/account-ids.ts'
import { sameEmail } from '#shared/mail/addresses.ts'
import type { Account } from '#shared/types/account.ts'
import type { AccountFolder } from '#shared/types/mail-lists.ts'
import type { WrittenEmail } from '../sync/cache/cache-context.ts'
import { listKnownAccounts } from './accounts/lookups.ts'
import { _resolveInboxFolderId } from './folder-lookups.ts'
import { captureAccountCacheLease } from './leases.ts'
import type { MailboxContext } from './mailbox-context.ts'
import { _reassertResurfaceFloors } from './reading/snooze-guards.ts'

/** Returns where the message was filed. Null when it belongs to no account, or could belong to several. */
export const applyRealtimeEmail = async (
  mailbox: MailboxContext,
  email: WrittenEmail,
): Promise<AccountFolder | null> => {
  const { cache } = mailbox
  if (!cache) return null
  const accountId = email.accountId || findAccountByAddress(mailbox, email)?.id
  if (!accountId || !mailbox.accounts.has(accountId)) return null
  const lease = captureAccountCacheLease(mailbox, accountId)
  const place = { accountId, folderId: email.folderId || _resolveInboxFolderId(mailbox, accountId) }
  await cache.distributeNewEmails(accountId, [{ ...email, ...place }])
  if (!lease()) return null
  await _reassertResurfaceFloors(mailbox, accountId, 'realtime_email')
  return place
}

/**
 * Finds the account by its address and provider, because one address can be connected twice, as at Gmail and over IMAP.
 */
const findAccountByAddress = (
  mailbox: MailboxContext,
  { accountEmail, platform }: WrittenEmail,
): Account | undefined => {
  if (!accountEmail) return undefined
  const provider = canonicalPlatform(platform)
  const matches = listKnownAccounts(mailbox).filter(({ email }) => sameEmail(email, accountEmail))
  if (matches.length <= 1) return matches[0]
  const ofProvider = matches.filter(account => provider && canonicalPlatform(account.platform) === provider)
  if (ofProvider.length === 1) return ofProvider[0]
  mailbox.log.warn('applyRealtimeEmail ambiguous account for address', {
    candidates: matches.length,
    platform: platform || 'unstated',
  })
  return undefined
}
