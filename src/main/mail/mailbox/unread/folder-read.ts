// Marks whole folders as read. While the change waits in the queue, its row masks the folder's unread mail. The mask
// becomes real read state once the server's own count shows that the server has marked the mail.

import { MailTelemetry } from '#main/mail-api/mail-telemetry.ts'
import { AGGREGATE_MARK_READ_KEYS } from '#shared/mail/folders.ts'
import { FOLDER_READ_WATERMARK_SLACK_MS } from '#shared/mail/limits.ts'
import type { AccountFolder } from '#shared/types/mail-lists.ts'
import type { ActiveFolderRead } from '#shared/types/op-queue.ts'
import { parsePayload } from '../../ops/op-payload.ts'
import { _aggregatePairs } from '../folder-lookups.ts'
import type { MailboxContext } from '../mailbox-context.ts'

/** Maps an account to the unread count of each folder. */
export type ServerCounts = Readonly<Record<string, Readonly<Record<string, number>>>>

type CountedFolderRead = AccountFolder & Readonly<{ providerUnread: number; clickedAt: number | null }>

export const markFolderReadViaOps = async (
  mailbox: MailboxContext,
  { accountId, folderId, scope }: AccountFolder & Readonly<{ scope?: string }>,
): Promise<void> => {
  const { opsService, storage, log } = mailbox
  if (!opsService) throw new Error('mailbox_not_open')
  const clickedAt = mailbox.now()
  // The newest row bounds what the user can have seen, but one dated years ahead must not mask all later mail.
  const newest = (await storage?.getFolderMaxDateTs(accountId, folderId)) ?? clickedAt
  const watermarkDateTs = Math.min(newest, clickedAt + FOLDER_READ_WATERMARK_SLACK_MS)
  const provider = mailbox.accounts.get(accountId)?.platform
  await opsService.markFolderRead({ accountId, folderId, watermarkDateTs, clickedAt, provider, scope })
  log.info('markFolderRead queued', {
    accountId,
    watermarkTs: watermarkDateTs,
    clamped: newest > watermarkDateTs,
  })
}

/** Marks one kind of folder in all accounts. Fails only when every account has failed. */
export const markAggregateFolderReadViaOps = async (
  mailbox: MailboxContext,
  { folderKey }: Readonly<{ folderKey: string }>,
): Promise<void> => {
  const { log } = mailbox
  const key = AGGREGATE_MARK_READ_KEYS.find(offered => offered === folderKey)
  if (!key) return log.warn('markAggregateFolderRead refused', { folderKey })
  const folders = _aggregatePairs(mailbox, key)
  if (folders.length === 0) return log.warn('markAggregateFolderRead no_pairs', { folderKey: key })

  const failures: unknown[] = []
  for (const folder of folders) {
    await markFolderReadViaOps(mailbox, { ...folder, scope: 'aggregate' }).catch(error => {
      log.error('markAggregateFolderRead enqueue failed', { accountId: folder.accountId }, error)
      failures.push(error)
    })
  }
  const queued = folders.length - failures.length
  log.info('markAggregateFolderRead queued', { folderKey: key, accounts: queued, skipped: failures.length })
  if (queued === 0) throw failures.at(-1)
}

/** Lists the folders that the user has marked as read while the server has not yet, newest first. Never fails. */
export const listActiveFolderReadOps = async (
  { opsService }: MailboxContext,
  accountId: string,
): Promise<readonly ActiveFolderRead[]> => (await opsService?.listActiveFolderReadOps(accountId)) ?? []

export const _anyFolderReadOpLive = async (mailbox: MailboxContext): Promise<boolean> => {
  for (const accountId of [...mailbox.accounts.keys()]) {
    if ((await listActiveFolderReadOps(mailbox, accountId)).length > 0) return true
  }
  return false
}

/** Returns whether the counts have confirmed any marked folder. Never fails. */
export const _confirmFolderReadsFromCounts = async (
  mailbox: MailboxContext,
  counts: ServerCounts,
  generation: number,
): Promise<boolean> => {
  let hasSettled = false
  for (const accountId of [...mailbox.accounts.keys()]) {
    if (mailbox.unreadCountRefreshGeneration !== generation) break
    const byFolder = counts[accountId]
    if (!byFolder) continue
    for (const [folderId, clickedAt] of firstClickByFolder(
      await listActiveFolderReadOps(mailbox, accountId),
    )) {
      const providerUnread = byFolder[folderId]
      if (typeof providerUnread !== 'number') continue
      try {
        if (await applyMaskIfConfirmed(mailbox, { accountId, folderId, providerUnread, clickedAt }))
          hasSettled = true
      } catch (error) {
        mailbox.log.warn('mark-folder-read confirm failed', { accountId, reason: error })
      }
    }
  }
  return hasSettled
}

/** Removes the mask when no unread mail is left under it. Never fails: the row then waits for its fuse. */
export const _releaseFolderReadIfSettled = async (
  mailbox: MailboxContext,
  accountId: string,
  folderId: string,
): Promise<void> => {
  const { opsService, storage, log } = mailbox
  if (!opsService || !storage) return
  try {
    const reads = await opsService.listActiveFolderReadOps(accountId)
    if (!reads.some(read => read.folderId === folderId)) return
    if ((await storage.countFolderReadResidual(accountId, folderId)) > 0) return
    if (await isStillToBeSent(mailbox, { accountId, folderId })) return
    const released = await opsService.releaseFolderReadOps(accountId, folderId)
    if (released > 0)
      log.info('mark-folder-read released early', { accountId, ops: released, reason: 'residual_zero' })
  } catch (error) {
    log.warn('mark-folder-read residual check failed', { accountId, reason: error })
  }
}

const firstClickByFolder = (newestFirst: readonly ActiveFolderRead[]): ReadonlyMap<string, number | null> => {
  const clicks = new Map<string, number | null>()
  for (const { folderId, clickedAt } of newestFirst) {
    const known = clicks.getOrInsert(folderId, clickedAt)
    if (known !== null && clickedAt !== null) clicks.set(folderId, Math.min(known, clickedAt))
  }
  return clicks
}

const applyMaskIfConfirmed = async (mailbox: MailboxContext, read: CountedFolderRead): Promise<boolean> => {
  const { accountId, folderId, providerUnread, clickedAt } = read
  const { storage, log } = mailbox
  if (!storage) return false
  // Compared with the visible count, not with zero: mail that has arrived since, or was marked as unread again, counts
  // on both sides.
  const visibleUnread = await storage.countUnreadInFolder(accountId, folderId)
  if (providerUnread > visibleUnread || (await isStillToBeSent(mailbox, read))) return false

  const rowsWritten = await storage.applyFolderReadToCache(accountId, folderId)
  log.info('mark-folder-read confirmed by unread-counts', {
    accountId,
    providerUnread,
    visibleUnread,
    rowsWritten,
  })
  MailTelemetry.markAllReadConfirmed({
    folder: folderId,
    provider: mailbox.accounts.get(accountId)?.platform,
    accountId,
    rowsWritten,
    waitMs: clickedAt === null ? 0 : Math.max(0, mailbox.now() - clickedAt),
  })
  await _releaseFolderReadIfSettled(mailbox, accountId, folderId)
  return true
}

/**
 * Whether the change has not reached the server yet. Removing such a row would lose the click, and an old count, or a
 * cache that holds none of the folder's unread mail, looks just like a confirmation.
 */
const isStillToBeSent = async (
  { opQueueStorage }: MailboxContext,
  { accountId, folderId }: AccountFolder,
): Promise<boolean> =>
  ((await opQueueStorage?.listOutbox(accountId)) ?? []).some(
    op =>
      op.opType === 'mark-folder-read' &&
      (op.status === 'queued' || op.status === 'running') &&
      parsePayload(op)?.apply.folderId === folderId,
  )
