// Repairs a folder that was marked as read when no count has confirmed that in time, and its mask is about to fall. The
// first page gets the server's read state before that; the rest is left to a reconcile.

import { VURaziError, type VURaziErrorCode } from '#main/foundation/http/errors.ts'
import { MailTelemetry } from '#main/mail-api/mail-telemetry.ts'
import { captureAccountCacheLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _emitAccountEmails } from '../window-events.ts'
import { reconcileNewestSegment } from './reconcile-newest.ts'

const FOLDER_READ_FUSE_REPAIR_LIMIT = 100
const FOLDER_READ_FUSE_REPAIR_TIMEOUT_MS = 15_000
const WITHOUT_NETWORK: ReadonlySet<VURaziErrorCode> = new Set(['NetworkOffline', 'NetworkError'])
const TOPIC = 'mark-folder-read fuse repair'

/** Inserts no message. Fails only without a network: the mask then stays until that is back. */
export const _repairFolderReadOnFuse = async (
  mailbox: MailboxContext,
  accountId: string,
  folderId: string,
): Promise<void> => {
  const { api, cache, storage, log } = mailbox
  if (!storage || !cache) return
  const isCurrent = captureAccountCacheLease(mailbox, accountId)
  const report = { folder: folderId, provider: mailbox.accounts.get(accountId)?.platform, accountId }
  const abandoned = `${TOPIC} abandoned account_id:${accountId} reason:session_changed`

  // The folder is listed, because a sync asks only for mail that is newer than what the mask has covered.
  const page = await api
    .listEmails({
      accountId,
      folderId,
      limit: FOLDER_READ_FUSE_REPAIR_LIMIT,
      includeBody: false,
      timeoutMs: FOLDER_READ_FUSE_REPAIR_TIMEOUT_MS,
    })
    .catch(error => {
      if (error instanceof VURaziError && WITHOUT_NETWORK.has(error.errorCode)) throw error
      log.warn(`${TOPIC} fetch failed`, { accountId, reason: error })
    })
  if (!page)
    return MailTelemetry.markAllReadFuseRepair({ ...report, result: 'fetch_failed', patchedCount: 0 })
  if (!isCurrent()) return log.info(abandoned)

  const touchedFolderIds = new Set<string>()
  let patchedCount = 0
  for (const { id, unread } of page.emails) {
    if (!isCurrent()) return log.info(abandoned, { patched: patchedCount })
    const folderIds = await cache.updateEmailMetadata(id, { isRead: !unread }).catch(error => {
      log.warn(`${TOPIC} patch failed`, { accountId, reason: error })
      return []
    })
    if (folderIds.length > 0) patchedCount += 1
    for (const touched of folderIds) touchedFolderIds.add(touched)
  }
  log.info(TOPIC, { accountId, fetched: page.emails.length, patched: patchedCount })
  const result = patchedCount > 0 ? 'patched' : 'nothing_to_patch'
  MailTelemetry.markAllReadFuseRepair({ ...report, result, patchedCount })

  if (!isCurrent()) return
  if (touchedFolderIds.size > 0) _emitAccountEmails(mailbox, accountId, null, [...touchedFolderIds])
  reconcileNewestSegment(mailbox, accountId, folderId)
}
