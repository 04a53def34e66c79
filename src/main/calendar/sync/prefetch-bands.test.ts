/*
 * Computes the windows in several time zones, for weeks with and without a clock change, and
 * checks where this week begins, how long it is and that the windows form one unbroken span.
 */
import { expect, test } from 'vitest'
import { runInZone } from '#tests/support/run-in-zone.ts'
import type { computeBandSegments, Segment } from './prefetch-bands.ts'

const module = new URL('./prefetch-bands.ts', import.meta.url)
const days = ({ start, end }: Segment): number => (Date.parse(end) - Date.parse(start)) / 86_400_000

// The last column is the week's length in days. In New York it runs from 05:00Z on 8 March to
// 04:00Z on 15 March, an hour less than seven days.
test.each([
  ['America/New_York', '2026-03-11T12:00:00-04:00', '2026-03-08T05:00:00.000Z', 7 - 1 / 24],
  ['Europe/Berlin', '2026-10-24T23:59:00+02:00', '2026-10-17T22:00:00.000Z', 7],
  ['Europe/Berlin', '2026-10-25T00:00:00+02:00', '2026-10-24T22:00:00.000Z', 7 + 1 / 24],
  ['Asia/Tokyo', '2026-04-01T09:00:00+09:00', '2026-03-28T15:00:00.000Z', 7],
  // This Sunday begins at one o'clock, and the next one at midnight again.
  ['America/Santiago', '2026-09-08T12:00:00-03:00', '2026-09-06T04:00:00.000Z', 7 - 1 / 24],
])(
  'in %s at %s the windows are adjacent, half a year in both directions',
  (zone, now, weekStart, weekDays) => {
    const segments = runInZone(zone, module, `rules.computeBandSegments(new Date('${now}'))`)
    const { L0, L1, L2, L3 } = segments as ReturnType<typeof computeBandSegments>
    expect(L0[0]?.start).toBe(weekStart)
    expect(L0.map(days)).toEqual([expect.closeTo(weekDays)])

    const inOrder = [L3[0], L2[0], L1[0], L0[0], L1[1], L2[1], L3[1]].map(segment => segment as Segment)
    // Comparing exact times lets neither a gap nor an overlap pass.
    expect(inOrder.slice(1).map(({ start }) => start)).toEqual(inOrder.slice(0, -1).map(({ end }) => end))
    const span = inOrder.reduce((sum, segment) => sum + days(segment), 0)
    // Twice six months and a week are about 372 days. The bounds leave room for the alignment to
    // weeks.
    expect(span).toBeGreaterThan(360)
    expect(span).toBeLessThan(385)
  },
)
