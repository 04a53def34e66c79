// Divides the half year before and after this week into adjacent windows. The further away, the less often they are
// fetched.

import { addDays, PRUNE_MARGIN_MONTHS, seg, startOfWeek, weekAlignedMonths } from '../schedule-rules.ts'

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS

export const BANDS = [
  { name: 'L0', intervalMs: 30 * MINUTE_MS },
  { name: 'L1', intervalMs: HOUR_MS },
  { name: 'L2', intervalMs: 3 * HOUR_MS },
  { name: 'L3', intervalMs: 24 * HOUR_MS },
] as const

export type BandName = (typeof BANDS)[number]['name']
export type Segment = ReturnType<typeof seg>

const findWeekSegment = (now: Date) => {
  const start = startOfWeek(now)
  // Aligned again: if a clock change has skipped this week's midnight, seven days later is not midnight either.
  const end = startOfWeek(addDays(start, 7))
  return {
    start,
    end,
    before: (months: number) => weekAlignedMonths(start, -months),
    after: (months: number) => weekAlignedMonths(end, months),
  }
}

/** Lists the earlier window of each band first. */
export const computeBandSegments = (now: Date): Readonly<Record<BandName, readonly Segment[]>> => {
  const { start, end, before, after } = findWeekSegment(now)
  return {
    L0: [seg(start, end)],
    L1: [seg(before(1), start), seg(end, after(1))],
    L2: [seg(before(3), before(1)), seg(after(1), after(3))],
    L3: [seg(before(6), before(3)), seg(after(3), after(6))],
  }
}

/** The time whose events stay on the device. */
export const computeKeptSegment = (now: Date): Segment => {
  const { before, after } = findWeekSegment(now)
  return seg(before(PRUNE_MARGIN_MONTHS), after(PRUNE_MARGIN_MONTHS))
}
