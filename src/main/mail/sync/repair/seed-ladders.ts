// Gives every cached folder its ladder (its segments, one for each age band) when the mailbox opens, also one whose
// first page was never announced.

import { isGroupFolderId } from '#shared/mail/folder-ids.ts'
import { captureRepairLease } from './repair-run.ts'
import { LOG_TAG, type SegmentCollaborators } from './segment-pass.ts'

/**
 * Group folders lose their ladders first, so that no row of theirs outlives the opening of the
 * mailbox. The seeding itself may run again at each opening, because it asks only for segments
 * down to the oldest cached message.
 */
export const seedLadders = async (
  collaborators: SegmentCollaborators,
  now: () => number,
  disposal: AbortSignal,
): Promise<void> => {
  const { storage, segmentStore, syncManager, logger } = collaborators
  await purgeGroupLadders(collaborators, disposal)
  if (disposal.aborted) return

  const folders = await storage.listFoldersWithOldestEmail()
  // One time serves all folders, so their bands are cut at the same moment however long the loop
  // takes.
  const nowMs = now()
  let newRowCount = 0
  for (const { accountId, folderId, oldestMs } of folders) {
    if (disposal.aborted) return
    if (isGroupFolderId(folderId, accountId)) continue
    const isCurrent = captureRepairLease(syncManager, accountId)
    const before = await segmentStore.listForFolder(accountId, folderId)
    // The account may have been removed during the read, and its ladder must not be written
    // afterwards.
    if (!isCurrent()) continue
    await segmentStore.ensureSegmentsCovering(accountId, folderId, oldestMs, nowMs, null)
    newRowCount += (await segmentStore.listForFolder(accountId, folderId)).length - before.length
  }
  if (newRowCount > 0)
    logger.info(`${LOG_TAG} seeded segment ladder from existing cache`, {
      pairs: folders.length,
      newRows: newRowCount,
    })
}

const purgeGroupLadders = async (
  { segmentStore, logger }: SegmentCollaborators,
  disposal: AbortSignal,
): Promise<void> => {
  const segments = (await segmentStore.listAll()).filter(({ accountId, folderId }) =>
    isGroupFolderId(folderId, accountId),
  )
  // Keeps one entry for each account and folder, so a ladder of five segments is deleted once. The
  // NUL keeps the pairs `a`, `bc` and `ab`, `c` apart.
  const ladders = new Map(segments.map(segment => [`${segment.accountId}\0${segment.folderId}`, segment]))
  for (const { accountId, folderId } of ladders.values()) {
    if (disposal.aborted) return
    await segmentStore.deleteForFolder(accountId, folderId)
  }
  if (ladders.size > 0) logger.info(`${LOG_TAG} purged group-folder segment ladders`, { pairs: ladders.size })
}
