// Stores when each age band of each folder was last compared with the server.

import { type ReconcileSegment, segmentIdxForDate } from '#shared/mail/segment-bands.ts'
import type { StoreContext } from '../mail-store/core/store-context.ts'
import { inTransaction } from '../transaction.ts'

const SELECT = `
  SELECT account_id AS accountId, folder_id AS folderId, segment_idx AS segmentIdx, last_reconciled_at AS lastReconciledAt
  FROM reconcile_segments`
const INSERT =
  'INSERT INTO reconcile_segments (account_id, folder_id, segment_idx, last_reconciled_at) VALUES (?, ?, ?, ?)'
const OF_FOLDER = 'account_id = ? AND folder_id = ?'
const OF_SEGMENT = `${OF_FOLDER} AND segment_idx = ?`

/** Works on the file that the mail store has open. */
export const createSegmentStore = (store: StoreContext) => ({
  /** Returns the newest band first. */
  listForFolder: (accountId: string, folderId: string): readonly ReconcileSegment[] =>
    store.all<ReconcileSegment>(`${SELECT} WHERE ${OF_FOLDER} ORDER BY segment_idx`, accountId, folderId),

  listAll: (): readonly ReconcileSegment[] => store.all<ReconcileSegment>(SELECT),

  get: (accountId: string, folderId: string, segmentIdx: number): ReconcileSegment | null =>
    store.get<ReconcileSegment>(`${SELECT} WHERE ${OF_SEGMENT}`, accountId, folderId, segmentIdx) ?? null,

  upsert(accountId: string, folderId: string, segmentIdx: number, lastReconciledAt: string | null): void {
    store.run(
      `${INSERT} ON CONFLICT DO UPDATE SET last_reconciled_at = excluded.last_reconciled_at`,
      accountId,
      folderId,
      segmentIdx,
      lastReconciledAt,
    )
  },

  /** Updates a band, but does not create one that was deleted. */
  advanceIfExists(accountId: string, folderId: string, segmentIdx: number, lastReconciledAt: string): void {
    store.run(
      `UPDATE reconcile_segments SET last_reconciled_at = ? WHERE ${OF_SEGMENT}`,
      lastReconciledAt,
      accountId,
      folderId,
      segmentIdx,
    )
  },

  deleteForFolder(accountId: string, folderId: string): void {
    store.run(`DELETE FROM reconcile_segments WHERE ${OF_FOLDER}`, accountId, folderId)
  },

  deleteForAccount(accountId: string): void {
    store.run('DELETE FROM reconcile_segments WHERE account_id = ?', accountId)
  },

  /** Makes every band of the account due. */
  resetForAccount(accountId: string): void {
    store.run('UPDATE reconcile_segments SET last_reconciled_at = NULL WHERE account_id = ?', accountId)
  },

  /** Creates the bands down to the oldest cached message. Existing ones keep their times. */
  ensureSegmentsCovering(
    accountId: string,
    folderId: string,
    oldestCacheDateMs: number | null,
    nowMs: number,
    createdLastReconciledAt: string | null,
  ): void {
    const lowestIdx = oldestCacheDateMs === null ? 0 : segmentIdxForDate(oldestCacheDateMs, nowMs)
    inTransaction(store.connection, () => {
      for (let idx = 0; idx <= lowestIdx; idx++)
        store.run(`${INSERT} ON CONFLICT DO NOTHING`, accountId, folderId, idx, createdLastReconciledAt)
    })
  },
})

export type SegmentStore = ReturnType<typeof createSegmentStore>
