// Selects the segments that are due, and those of them that a tick compares. A segment is one age band of one folder.

import { folderKeyOf } from '#shared/mail/folders.ts'
import { type ReconcileSegment, reconcileIntervalMs } from '#shared/mail/segment-bands.ts'
import type { AccountSnapshot } from '../sync-types.ts'

/** How long a folder that could not be resolved is left alone. */
export const GHOST_RETRY_BACKOFF_MS = 60 * 60_000

export type SegmentRef = Omit<ReconcileSegment, 'lastReconciledAt'>
export type DueSegment = ReconcileSegment & Readonly<{ overdueMs: number }>

/**
 * Makes archive and trash wait longer, because they seldom change. Only its account can tell what an Outlook folder id
 * stands for.
 */
const folderWeight = (folderId: string, account: AccountSnapshot | undefined): number => {
  const { primary = [], more = [] } = account?.folders ?? {}
  const wellKnownName = [...primary, ...more].find(({ id }) => id === folderId)?.well_known_name ?? null
  const key = folderKeyOf({ id: folderId, wellKnownName })
  return key === 'archive' || key === 'trash' ? 2 : 1
}

export const weightedIntervalMs = (
  { accountId, folderId, segmentIdx }: SegmentRef,
  accounts: readonly AccountSnapshot[],
): number =>
  reconcileIntervalMs(segmentIdx) *
  folderWeight(
    folderId,
    accounts.find(({ id }) => id === accountId),
  )

/** Selects the due segments, in the given order. One that was never compared is overdue since the epoch. */
export const selectDue = (
  segments: readonly ReconcileSegment[],
  accounts: readonly AccountSnapshot[],
  nowMs: number,
): readonly DueSegment[] =>
  segments.flatMap(segment => {
    const stampMs = Date.parse(segment.lastReconciledAt ?? '') || 0
    // The stamp may lie ahead because of a back-off. One that lies further ahead was written before the system's clock
    // was set back.
    const lastMs = stampMs > nowMs + GHOST_RETRY_BACKOFF_MS ? 0 : stampMs
    const overdueMs = nowMs - lastMs - weightedIntervalMs(segment, accounts)
    return overdueMs > 0 ? { ...segment, overdueMs } : []
  })

export const isNewestBand = ({ segmentIdx }: SegmentRef): boolean => segmentIdx === 0

/**
 * Picks the most overdue segments. One place always goes to the newest band, and a crowd of those never starves the
 * older ones.
 */
export const pickSegments = (due: readonly DueSegment[], limit: number): readonly DueSegment[] => {
  const ranked = due.toSorted((one, other) => other.overdueMs - one.overdueMs)
  const newest = ranked.filter(isNewestBand)
  const older = ranked.filter(segment => !isNewestBand(segment))
  return [...newest.slice(0, 1), ...older, ...newest.slice(1)].slice(0, limit)
}
