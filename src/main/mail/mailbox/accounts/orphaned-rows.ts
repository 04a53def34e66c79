// Deletes stored accounts that were removed elsewhere. They would come back from the database at every start, and cause
// failing requests.

import { isImapAccountId } from '#shared/mail/account-ids.ts'
import type { Account } from '#shared/types/account.ts'
import { captureSessionLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { removalKeyOf } from './server-removal.ts'
import { createSaveInOtherAccount, keepUnsavedDrafts, listUnsavedDrafts } from './unsent-texts.ts'

type StoredPlace = Readonly<{ email?: string | null; platform?: string | null }>

/**
 * Deletes the stored accounts that a successful refresh did not list, with their mail and logins. `previousIds` are
 * those of the session's list before this one. Never fails.
 */
export const _pruneOrphanedAccountRows = async (
  mailbox: MailboxContext,
  authoritative: readonly Account[],
  previousIds: ReadonlySet<string> | null,
  reason: string,
): Promise<void> => {
  const { storage, opQueueStorage, cache, log } = mailbox
  if (!storage || !opQueueStorage || !cache) return
  const isSameSession = captureSessionLease(mailbox)
  const wasRemovalAsked = ({ email, platform }: StoredPlace = {}) =>
    mailbox.unconfirmedAccountRemovals.has(removalKeyOf({ email: email ?? '', platform: platform ?? '' }))
  // The registry counts too: an account may be added while an earlier one is deleted.
  const isWanted = (accountId: string) =>
    authoritative.some(({ id }) => id === accountId) ||
    mailbox.accounts.has(accountId) ||
    mailbox.accountsRefreshPreserveLeases.has(accountId)
  try {
    const stored = await storage.getAccounts()
    const disconnect = async (accountId: string) => {
      if (!isSameSession()) return
      const account = stored.find(({ id }) => id === accountId)
      if (wasRemovalAsked(account)) return mailbox.opsService?.disconnectAccount(accountId)
      const saveInOtherAccount = createSaveInOtherAccount(mailbox, authoritative, account?.sharedOwnerEmail)
      // Listed while the queue still knows which drafts are to be sent, or have been deleted.
      const drafts = await listUnsavedDrafts(mailbox, accountId)
      await mailbox.opsService?.disconnectAccount(accountId, saveInOtherAccount)
      await keepUnsavedDrafts(mailbox, accountId, drafts, saveInOtherAccount)
    }
    // A message that is being sent may still fail, and its text is needed then. Its account is deleted after the next
    // list.
    const isSending = async (accountId: string) =>
      (await opQueueStorage.listOutbox(accountId)).some(
        ({ opType, status }) => opType === 'send' && status === 'running',
      )
    // Changes that wait for a removed account are deleted too, or they would wait for ever. They are kept until a
    // second list lacks the account, because nothing could restore them.
    const withChanges = await opQueueStorage.listAccountIds()
    for (const id of withChanges) {
      if (!isSameSession()) return
      const isStored = stored.some(account => account.id === id)
      if (!isStored && !isWanted(id) && previousIds?.has(id) === false) await disconnect(id)
    }
    for (const account of stored) {
      const { id } = account
      if (!isSameSession()) return
      if (!id || isWanted(id) || (await isSending(id))) continue
      // Also needed without waiting changes: a failed message in the queue must learn that its draft is deleted.
      if (wasRemovalAsked(account) || previousIds?.has(id) === false) await disconnect(id)
      // The account may be missing from this one answer only, also from the first after a start.
      else if (withChanges.includes(id) || (await storage.hasOwnMail(id))) continue
      if (!isSameSession() || isWanted(id)) continue
      // A removal that was cut short has left the login behind.
      if (isImapAccountId(id)) await mailbox.api.discardNativeLogin(id)
      // A row that remains tells a user whose account went away from one who never had one.
      if (authoritative.length === 0 || !isSameSession() || isWanted(id)) continue
      mailbox.syncManager?.removeAccount(id)
      await Promise.all([cache.removeAccountData(id), mailbox.attachmentCache.clear()])
      await mailbox.api.deleteUnfiledCopies(id)
      await mailbox.reconcileService?.dropForAccount(id)
      log.info('pruned orphaned account row', { reason, accountId: id })
    }
  } catch (error) {
    log.warn('pruneOrphanedAccountRows failed', { reason: error })
  }
}
