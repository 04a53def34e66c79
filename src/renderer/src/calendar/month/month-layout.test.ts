/*
 * Checks the month layout as plain functions, without a page. The grid is compared with known
 * dates, and events then go through the band layout and the capping of lanes. Bands are written as
 * short strings, so a whole expected week fits on one line. GRID_START links the two halves,
 * because the band layout counts its columns from the grid's first ordinal.
 */
import { expect, test } from 'vitest'
import { exampleEvent } from '#tests/support/example-event.ts'
import {
  buildMonthBandLayout,
  buildMonthGrid,
  capMonthWeek,
  countFittingLanes,
  HEADER_H,
  type MonthWeekLayout,
  monthAccentFor,
} from './month-layout.ts'

// In the second case, 6 days of August, 30 of September and 6 of October fill the 42 cells, so 12
// are muted. February 2026 begins on a Sunday and has 28 days, which leaves two whole muted weeks
// at the end.
test.each<[viewDate: Date, weekStart: 0 | 1, first: string, last: string, muted: number]>([
  [new Date(2024, 8, 30), 0, '2024-9-1', '2024-10-12', 12],
  [new Date(2024, 8, 1), 1, '2024-8-26', '2024-10-6', 12],
  [new Date(2024, 11, 31, 23, 59), 1, '2024-11-25', '2025-1-5', 11],
  [new Date(2026, 1, 1), 0, '2026-2-1', '2026-3-14', 14],
])('the month of %s has six weeks', (viewDate, weekStart, first, last, muted) => {
  const cells = buildMonthGrid(viewDate, weekStart)
  expect(cells).toHaveLength(42)
  const nameOf = (index: number) => {
    const { year, month, day } = cells.at(index) ?? {}
    return `${year}-${month}-${day}`
  }
  expect([nameOf(0), nameOf(-1), cells.filter(cell => cell.muted).length]).toEqual([first, last, muted])
  // The difference is the same for all cells only if the ordinals rise by one from cell to cell,
  // even where the month changes.
  expect(new Set(cells.map(({ ordinal }, index) => ordinal - index)).size).toBe(1)
})

const GRID_START = buildMonthGrid(new Date(2024, 8, 1))[0]?.ordinal ?? 0

/** All-day events in September 2024, whose first day is a Sunday. */
const layout = (...spans: readonly (readonly [title: string, first: number, last: number])[]) =>
  buildMonthBandLayout(
    spans.map(([title, first, last]) => {
      // An all-day event ends on the day after its last one, hence the added day. Date.UTC carries
      // days outside the month over: -3 becomes 28 August, and 40 becomes 10 October.
      const [startTime, endTime] = [first, last + 1].map(day =>
        new Date(Date.UTC(2024, 8, day)).toISOString().slice(0, 10),
      ) as [string, string]
      return exampleEvent({ id: title, title, allDay: true, startTime, endTime })
    }),
    GRID_START,
    6,
    'UTC',
  )

/** Lists the bands. "0: <a 0-6>" is in the top lane, covers the whole week and continues on both sides. */
const bandsOf = (week: MonthWeekLayout | undefined): readonly string[] =>
  week?.bands.map(
    ({ ev, lane, startCol, endCol, continuesBefore, continuesAfter }) =>
      `${lane}: ${continuesBefore ? '<' : ''}${ev.title} ${startCol}-${endCol}${continuesAfter ? '>' : ''}`,
  ) ?? []

// Counted from the grid's first day, "long" covers -4 to 9 and is cut after day 6. "gone" ends at
// -1 and "later" begins at 42, both just outside the 42 days.
test('an event has a band in each week that it touches', () => {
  const weeks = layout(['long', -3, 10], ['late', 40, 50], ['gone', -9, 0], ['later', 43, 44])
  expect(weeks.map(bandsOf)).toEqual([['0: <long 0-6>'], ['0: <long 0-2'], [], [], [], ['0: late 4-6>']])
})

test('bands share a lane if they have no day in common, and the longer band is above', () => {
  const [week] = layout(['b', 3, 3], ['long', 3, 5], ['a', 3, 3], ['next', 4, 4], ['first', 1, 2])
  // "next" starts in column 3. Lane 0 is taken up to column 4, but lane 1 is free again after
  // column 2, so no fourth lane is needed.
  expect(bandsOf(week)).toEqual(['0: first 0-1', '0: long 2-4', '1: a 2-2', '2: b 2-2', '1: next 3-3'])
  expect(week?.laneCount).toBe(3)
})

test('the event that begins earlier is above, whatever its title', () => {
  const at = (title: string, hour: string) =>
    exampleEvent({ title, startTime: `2024-09-03T${hour}:00:00Z`, endTime: `2024-09-03T${hour}:30:00Z` })
  const [week] = buildMonthBandLayout([at('a', '14'), at('b', '09')], GRID_START, 1, 'UTC')
  expect(bandsOf(week)).toEqual(['0: b 2-2', '1: a 2-2'])
})

test('on every day, the visible and the hidden bands add up to all events', () => {
  const spans = Array.from({ length: 300 }, (_, index) => {
    const first = 1 + (index % 7)
    return [`event ${index}`, first, Math.min(7, first + (index % 3))] as const
  })
  const [week] = layout(...spans)
  if (!week) throw new Error('There is no week')
  const countOn = (bands: MonthWeekLayout['bands'], column: number) =>
    bands.filter(({ startCol, endCol }) => startCol <= column && column <= endCol).length
  // -1 and 0 hide every band, while 500 is more than 300 events can fill and hides none.
  for (const lanes of [-1, 0, 1, 8, 500]) {
    const capped = capMonthWeek(week, lanes)
    expect(capped.laneCount).toBe(Math.min(Math.max(lanes, 0), week.laneCount))
    const sums = capped.overflowByColumn.map((hidden, column) => hidden + countOn(capped.bands, column))
    expect(sums).toEqual(sums.map((_, column) => countOn(week.bands, column)))
  }
})

test('a week has room for one to eight lanes', () => {
  // A week of 107 pixels leaves 59 for lanes of 20, so two fit; one more pixel makes room for the
  // third.
  const heights = [0, 300, HEADER_H + 6 * 107, HEADER_H + 6 * 108, 5000]
  expect(heights.map(countFittingLanes)).toEqual([1, 1, 2, 3, 8])
})

test.each([
  [{ providerEventColor: '#111111', color: '#222222', accountId: 'gmail-a' }, '#111111'],
  [{ color: '#222222', accountId: 'gmail-a' }, '#222222'],
  [{ accountId: 'Gmail-a' }, '#3b82f6'],
  [{ accountId: 'outlook-a' }, '#7c5bea'],
  [{}, '#10b981'],
])('the colour of %j', (event, colour) => {
  expect(monthAccentFor(event)).toBe(colour)
})
