/*
 * Checks the band edges against a fixed clock, so that ages come out as whole days.
 */
import { expect, test } from 'vitest'
import { DAY_MS, reconcileIntervalMs, segmentIdxForDate, segmentTimeRange } from './segment-bands.ts'

const NOW = 1000 * DAY_MS

test('the bands join without a gap, and each contains its oldest edge', () => {
  const ranges = [0, 1, 2, 3, 4].map(idx => segmentTimeRange(idx, NOW))
  expect(ranges.map(({ endMs }) => (NOW - endMs) / DAY_MS)).toEqual([0, 7, 14, 30, 90])
  expect(ranges.map(({ startMs }) => (NOW - startMs) / DAY_MS)).toEqual([7, 14, 30, 90, 180])
  expect(ranges.map(({ startMs }) => segmentIdxForDate(startMs, NOW))).toEqual([0, 1, 2, 3, 4])
  // One millisecond past its oldest edge a date belongs to the next band; past 180 days it stays
  // in band 4.
  expect(ranges.map(({ startMs }) => segmentIdxForDate(startMs - 1, NOW))).toEqual([1, 2, 3, 4, 4])
  expect([NOW, NOW + 1].map(date => segmentIdxForDate(date, NOW))).toEqual([0, 4])
})

test('an index beyond the last band has no range, but gets the interval of the nearest band', () => {
  for (const idx of [-1, 5])
    expect(() => segmentTimeRange(idx, NOW)).toThrow(`[SegmentStore] invalid segment_idx:${idx}`)
  // Index -1 finds no entry and falls back to 30 minutes; 7 is capped to 4, which gives 72 hours.
  expect([-1, 1, 7].map(idx => reconcileIntervalMs(idx) / 3_600_000)).toEqual([0.5, 2, 72])
})
