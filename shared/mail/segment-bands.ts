// Divides the recent past of a folder into five age bands, which move with the clock. The younger a band,
// the more often it is compared with the server.

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
export const DAY_MS = 24 * HOUR_MS

/** The age of the oldest mail in each band. */
export const SEGMENT_BOUNDARIES_DAYS = [7, 14, 30, 90, 180] as const
export const MAX_SEGMENT_IDX = SEGMENT_BOUNDARIES_DAYS.length - 1
export const SEGMENT_RECONCILE_INTERVAL_MS = [
  30 * MINUTE_MS,
  2 * HOUR_MS,
  6 * HOUR_MS,
  24 * HOUR_MS,
  72 * HOUR_MS,
] as const

/** One band of one folder. */
export type ReconcileSegment = Readonly<{
  accountId: string
  folderId: string
  segmentIdx: number
  /** ISO text, or null when the band is due at once. */
  lastReconciledAt: string | null
}>

export type TimeRange = Readonly<{ startMs: number; endMs: number }>

export const segmentTimeRange = (idx: number, nowMs: number): TimeRange => {
  const oldestDays = SEGMENT_BOUNDARIES_DAYS[idx]
  if (oldestDays === undefined) throw new Error(`[SegmentStore] invalid segment_idx:${idx}`)
  const newestDays = SEGMENT_BOUNDARIES_DAYS[idx - 1] ?? 0
  return { startMs: nowMs - oldestDays * DAY_MS, endMs: nowMs - newestDays * DAY_MS }
}

/**
 * Returns the band for a date. Dates outside all bands, older ones or in the future, count as the last band.
 */
export const segmentIdxForDate = (dateMs: number, nowMs: number): number => {
  const idx = SEGMENT_BOUNDARIES_DAYS.findIndex(days => dateMs >= nowMs - days * DAY_MS)
  return idx === -1 || dateMs > nowMs ? MAX_SEGMENT_IDX : idx
}

/** Returns the interval for a band. A higher index counts as the last band. */
export const reconcileIntervalMs = (idx: number): number =>
  SEGMENT_RECONCILE_INTERVAL_MS[Math.min(idx, MAX_SEGMENT_IDX)] ?? SEGMENT_RECONCILE_INTERVAL_MS[0]
