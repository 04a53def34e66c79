// Changes the cache alone, for callers that tell the server themselves. Each change makes the windows read again, and
// does nothing while no mailbox is open.

import type { SqliteStorageProxy } from '../../database/store-proxies.ts'
import { assertLease } from '../../sync/write-guards.ts'
import { captureAccountCacheLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _emitAccountEmails } from '../window-events.ts'

/** The place that a message had in a folder's list. */
export type ArchiveSnapshot = Parameters<SqliteStorageProxy['restoreEmailFolderRow']>[0]

export type LocalRemoval = Readonly<{
  emailId: string
  accountId: string
  folderId?: string | null
  /** "delete" when absent. "archive" moves the message to `archiveFolderId`, or else takes it out of `folderId`. */
  mode?: 'delete' | 'archive'
  archiveFolderId?: string | null
}>

export const applyLocalReadUpdate = async (
  mailbox: MailboxContext,
  emailId: string,
  accountId: string,
  isRead: boolean,
): Promise<void> => {
  if (!mailbox.cache) return
  mailbox.log.info('applyLocalReadUpdate', { emailId, accountId, isRead: Number(isRead) })
  _emitAccountEmails(mailbox, accountId, null, await mailbox.cache.updateEmailMetadata(emailId, { isRead }))
}

export const applyLocalStarUpdate = async (
  mailbox: MailboxContext,
  emailId: string,
  accountId: string,
  isStarred: boolean,
): Promise<void> => {
  if (!mailbox.cache) return
  _emitAccountEmails(
    mailbox,
    accountId,
    null,
    await mailbox.cache.updateEmailMetadata(emailId, { isStarred }),
  )
}

export const removeLocalEmail = async (
  mailbox: MailboxContext,
  { emailId, accountId, folderId = null, mode = 'delete', archiveFolderId }: LocalRemoval,
): Promise<void> => {
  const { cache } = mailbox
  if (!cache) return
  if (mode === 'delete') await cache.removeDraft(emailId)
  else if (archiveFolderId) await cache.moveEmailToFolder(emailId, accountId, archiveFolderId)
  else if (folderId) await cache.removeEmailFromFolderReturning(emailId, accountId, folderId)
  _emitAccountEmails(mailbox, accountId, folderId)
}

/** Takes the message out of the folder. Null when it did not lie there. */
export const archiveLocally = async (
  mailbox: MailboxContext,
  emailId: string,
  accountId: string,
  sourceFolderId: string,
): Promise<ArchiveSnapshot | null> => {
  if (!mailbox.cache) return null
  const snapshot = await mailbox.cache.removeEmailFromFolderReturning(emailId, accountId, sourceFolderId)
  _emitAccountEmails(mailbox, accountId, sourceFolderId)
  return snapshot
}

export const restoreLocalArchiveSnapshot = async (
  mailbox: MailboxContext,
  snapshot: ArchiveSnapshot,
): Promise<void> => {
  if (!mailbox.cache) return
  assertLease(captureAccountCacheLease(mailbox, snapshot.accountId))
  await mailbox.cache.restoreEmailFolderRow(snapshot)
  _emitAccountEmails(mailbox, snapshot.accountId, snapshot.folderId)
}
