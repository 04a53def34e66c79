// Commits the queue's changes to existing mail: flags, removals and moves.

import { imapMessageMovesFrom } from '#main/mail-api/actions/imap-members.ts'
import { isImapAccountId, isOutlookAccountId } from '#shared/mail/account-ids.ts'
import { foldersAfterMove, GMAIL_SYNTHETIC_ARCHIVE_ID } from '#shared/mail/folder-ids.ts'
import type { SqliteStorageProxy } from '../../database/store-proxies.ts'
import type { OpsCacheBridge } from '../../ops/cache-bridge.ts'
import type { MovedEmail } from '../../ops/dispatch/dispatch-result.ts'
import { noteUserMove } from '../../sync/changes/user-moves.ts'
import { applyLocalReadUpdate, applyLocalStarUpdate } from '../accounts/local-changes.ts'
import { _resolveInboxFolderId } from '../folder-lookups.ts'
import { captureAccountCacheLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _reassertResurfaceFloors, reassertSnoozeHides } from '../reading/snooze-guards.ts'
import { _emitAccountEmails } from '../window-events.ts'
import { leaseStorage } from './leased-storage.ts'
import { WHOLE_THREAD } from './reads.ts'

/**
 * Keyed by the id that a message had before the move; the value holds the id it has now.
 */
type MovedEmails = Readonly<Record<string, MovedEmail>>

/**
 * Members that write through leaseStorage call the function it returns anew for each access. If
 * the account is removed during an await, the next access throws instead of writing rows for an
 * account that is gone. Without a database they leave the cache alone.
 */
export const messageWrites = (mailbox: MailboxContext) =>
  ({
    applyLocalReadUpdate: (emailId, accountId, isRead) =>
      applyLocalReadUpdate(mailbox, emailId, accountId, isRead),
    applyLocalStarUpdate: (emailId, accountId, isStarred) =>
      applyLocalStarUpdate(mailbox, emailId, accountId, isStarred),
    emitFolderRefresh: (accountId, folderId) => _emitAccountEmails(mailbox, accountId, folderId),
    reassertSnoozes: accountId => reassertSnoozes(mailbox, accountId, 'ops_undo_removal'),

    async removeEmailFromFolder(emailId, accountId, folderId) {
      await leaseStorage(mailbox, accountId)?.().removeEmailFromFolder(emailId, accountId, folderId)
    },
    async hardDeleteEmail(emailId, accountId) {
      await leaseStorage(mailbox, accountId)?.().deleteEmail(emailId)
    },
    async removeThreadFromFolder(threadId, accountId, folderId) {
      await leaseStorage(mailbox, accountId)?.().removeThreadFromFolder(threadId, accountId, folderId)
    },
    async archiveGmailEmail(emailId, accountId) {
      const storage = leaseStorage(mailbox, accountId)
      if (!storage) return
      // The archive is no label, so the database works out which mail lies there.
      await storage().patchEmail(emailId, { removedFolderIds: ['INBOX'] }, accountId)
      // The patch above only takes the message out of the inbox. The archive's id serves just for
      // this floor and for the refresh below.
      await storage().lowerFloorToMovedMail(accountId, GMAIL_SYNTHETIC_ARCHIVE_ID, { emailId })
      _emitAccountEmails(mailbox, accountId, GMAIL_SYNTHETIC_ARCHIVE_ID)
    },
    async returnGmailEmail(emailId, accountId) {
      const storage = leaseStorage(mailbox, accountId)
      if (!storage) return
      // One list serves mail from spam and from the trash alike, so the caller need not say where
      // the message lay.
      const labels = { addedFolderIds: ['INBOX'], removedFolderIds: ['SPAM', 'TRASH'] }
      await storage().patchEmail(emailId, labels, accountId)
      await storage().lowerFloorToMovedMail(accountId, 'INBOX', { emailId })
      // Goes through announceArrival, unlike the archive above, because mail that comes into the
      // inbox may belong to a snoozed conversation.
      await announceArrival(mailbox, accountId, 'INBOX', 'ops_return_email')
    },

    async relocateEmailToFolder(emailId, accountId, folderId, providerEmailId) {
      const storage = leaseStorage(mailbox, accountId)
      // A single move takes the same shape as the moves of a conversation, so the helpers below
      // serve both. Without a provider id there is no new id to follow, and this stays undefined.
      const moved = providerEmailId
        ? { [emailId]: { id: providerEmailId, folderId, didMove: true } }
        : undefined
      // Comes before the check for a cached row: listeners may have stored the old id even when
      // the cache has no such message.
      _emitImapMessagesMoved(mailbox, accountId, moved)
      if (!storage || !(await storage().getEmail(emailId))) return
      // Must run before the row takes its new id, since the attachments are looked up under the
      // old one.
      await keepOpenedFiles(mailbox, accountId, storage(), moved)
      if (providerEmailId && isImapAccountId(accountId)) {
        // False means that the row could not be carried over to the new id. It is then deleted, or
        // the message would still be listed in the folder it has left.
        const hasMoved = await storage().confirmImapMove(emailId, providerEmailId, accountId, folderId)
        if (!hasMoved) await storage().deleteEmail(emailId)
        noteImapArrivals(mailbox, accountId, folderId, moved)
      } else {
        // Here the row keeps its id and only its folders change. They are read first, because the
        // new set is worked out from the present one.
        const folders = (await storage().getFoldersForEmails(accountId, [emailId])).get(emailId) ?? []
        noteOutlookMove(mailbox, accountId, [emailId], folderId)
        await storage().setEmailFolders(emailId, accountId, foldersAfterMove(accountId, folders, folderId))
      }
      // After an IMAP move the row is found under the provider's id; when the server gave none,
      // the old id still holds.
      await storage().lowerFloorToMovedMail(accountId, folderId, { emailId: providerEmailId ?? emailId })
      await announceArrival(mailbox, accountId, folderId, 'ops_relocate_email')
    },

    async relocateThreadToFolder(threadId, accountId, folderId, sourceFolderId, movedEmails) {
      const storage = leaseStorage(mailbox, accountId)
      _emitImapMessagesMoved(mailbox, accountId, movedEmails)
      if (!storage) return
      await keepOpenedFiles(mailbox, accountId, storage(), movedEmails)
      // Read before the relocation, while the messages still lie in the source folder. Without a
      // source folder the list is empty, and no Outlook move is noted.
      const members = sourceFolderId
        ? await storage().listThreadMembersInFolder(accountId, threadId, sourceFolderId, WHOLE_THREAD)
        : []
      noteOutlookMove(mailbox, accountId, members, folderId)
      await storage().relocateThreadToFolder(threadId, accountId, folderId, sourceFolderId, movedEmails)
      // Follows the write with nothing awaited in between, as noteImapArrivals requires.
      noteImapArrivals(mailbox, accountId, folderId, movedEmails)
      await storage().lowerFloorToMovedMail(accountId, folderId, { threadId })
      await announceArrival(mailbox, accountId, folderId, 'ops_relocate_thread')
    },
  }) satisfies Partial<OpsCacheBridge>

const noteOutlookMove = (
  { syncManager }: MailboxContext,
  accountId: string,
  emailIds: readonly string[],
  folderId: string,
): void => {
  // Called before the folders are written, so that the move is already on record while the write
  // is awaited. For other accounts it does nothing.
  if (syncManager && isOutlookAccountId(accountId)) noteUserMove(syncManager.context, emailIds, folderId)
}

/**
 * Notes where IMAP mail has moved. Must be called right after the cache was changed: a feed that looked for the mail
 * before would leave it there.
 */
const noteImapArrivals = (
  { api, syncManager }: MailboxContext,
  accountId: string,
  folderId: string,
  moved: MovedEmails | undefined,
): void => {
  if (!api.usesNativeMail(accountId)) return
  // Entries go by the new id, so a message without one leaves no note.
  for (const { newId } of imapMessageMovesFrom(moved))
    syncManager?.context.imapArrivals.set(newId, { accountId, folderId })
}

const announceArrival = async (
  mailbox: MailboxContext,
  accountId: string,
  folderId: string,
  context: string,
): Promise<void> => {
  // Snoozes go back into effect before the windows are told, or they could briefly list mail that
  // is to stay hidden. For other folders that step is left out.
  if (folderId === _resolveInboxFolderId(mailbox, accountId))
    await reassertSnoozes(mailbox, accountId, context)
  _emitAccountEmails(mailbox, accountId, folderId)
}

/**
 * Puts the snoozes into effect again: the user may have snoozed the conversation since, or it had come back from a
 * snooze before.
 */
const reassertSnoozes = async (
  mailbox: MailboxContext,
  accountId: string,
  context: string,
): Promise<void> => {
  await reassertSnoozeHides(mailbox, accountId)
  await _reassertResurfaceFloors(mailbox, accountId, context)
}

/**
 * Keeps the opened files of moved mail, so that they open again also without a network. The cache still has the
 * messages under their old ids.
 */
const keepOpenedFiles = async (
  { attachmentCache }: MailboxContext,
  accountId: string,
  storage: SqliteStorageProxy,
  moved: MovedEmails | undefined,
): Promise<void> => {
  // Indexed by old id, because the stored rows come back under it and each must be matched to its
  // move. With no moves, the database is not asked at all.
  const moves = new Map(imapMessageMovesFrom(moved).map(move => [move.oldId, move]))
  if (moves.size === 0) return
  for (const { id, attachments } of await storage.getStoredEmails([...moves.keys()])) {
    const move = moves.get(id)
    if (move) for (const file of attachments ?? []) await attachmentCache.follow(accountId, move, file.id)
  }
}

/**
 * Tells listeners the new ids. The id of an IMAP message names its folder, so code that has stored the old one must
 * replace it.
 */
const _emitImapMessagesMoved = (
  mailbox: MailboxContext,
  accountId: string,
  moved: MovedEmails | undefined,
): void => {
  const moves = imapMessageMovesFrom(moved)
  // The lease is taken and checked at once, so this asks whether the account is still there. If
  // not, it returns quietly, whereas an expired lease in leaseStorage throws.
  if (moves.length === 0 || !captureAccountCacheLease(mailbox, accountId)()) return
  try {
    // Runs before the cache is changed. An error that got out here would stop the move from being
    // written, so it is only logged.
    mailbox.onImapMessagesMoved?.(moves)
  } catch (error) {
    mailbox.log.warn('imap moved listener failed', { count: moves.length, reason: error })
  }
}
