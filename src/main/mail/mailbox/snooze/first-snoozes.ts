// Reads the snoozes of an account right after the first page of its Inbox. That page also holds what is snoozed,
// because only the change feed tells of that. A new device would show it until the next look at the feed, which can
// take minutes.

import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { isSnoozeEnabled } from '#shared/mail/snooze.ts'
import type { FolderRef } from '../../sync/sync-types.ts'
import { _resolveInboxFolderId } from '../folder-lookups.ts'
import type { MailboxContext } from '../mailbox-context.ts'

/** Called after the first page of any folder. Never fails. */
export const readFirstSnoozes = async (
  mailbox: MailboxContext,
  { accountId, folderId }: FolderRef,
): Promise<void> => {
  const { syncManager, firstSnoozeReadsInFlight: reading, log } = mailbox
  if (isImapAccountId(accountId) || folderId !== _resolveInboxFolderId(mailbox, accountId)) return
  // A feed whose cursor is refused begins with a first page again, and must not lead back here.
  if (reading.has(accountId)) return
  reading.add(accountId)
  try {
    if (!(await isSnoozeEnabled())) return
    syncManager?.markFolderDueNow(accountId, 'inbox')
    await syncManager?.updateFolder(accountId, folderId, { bypassThrottle: true, rerunAfterInFlight: true })
  } catch (error) {
    log.warn('first snooze read failed', { accountId, reason: error })
  } finally {
    reading.delete(accountId)
  }
}
