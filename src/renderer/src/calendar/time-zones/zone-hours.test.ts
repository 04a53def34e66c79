/*
 * Checks how the hours of one reference-zone day map to the clocks of other zones. A case starts
 * from the instant at which that day begins, builds columns, planner rows or lens rows from it,
 * and compares them with hand-written clock times. The dates include days on which a clock change
 * makes the hour on the clock differ from the time elapsed since midnight. The placing of the lens
 * card is checked separately, with plain pixel numbers.
 */
import { expect, test } from 'vitest'
import { dayStart } from '../days.ts'
import { lensCardPosition } from './lens-card.ts'
import { buildLensRangeRowSpecs, buildLensRowSpecs } from './lens-rows.ts'
import { buildGutterColumns, buildPlannerRows } from './zone-hours.ts'

const [NEW_YORK, TOKYO, KOLKATA, LONDON] = [
  'America/New_York',
  'Asia/Tokyo',
  'Asia/Kolkata',
  'Europe/London',
] as const

/** In summer time, on the two days of a clock change, and where the other zone's clocks change. */
test.each([
  ['2024-05-08', NEW_YORK, TOKYO, '11:00'],
  ['2024-05-08', NEW_YORK, KOLKATA, '14:30'],
  ['2024-03-10', NEW_YORK, TOKYO, '11:00'],
  ['2024-03-10', NEW_YORK, KOLKATA, '14:30'],
  ['2024-11-03', NEW_YORK, TOKYO, '10:00'],
  ['2024-11-03', NEW_YORK, KOLKATA, '13:30'],
  ['2024-11-03', TOKYO, NEW_YORK, '13:00'],
  ['2024-03-31', TOKYO, LONDON, '9:00'],
  ['2024-05-08', NEW_YORK, 'America/Toronto', null],
])('on %s in %s, the day of %s begins at %s', (day, reference, zone, expected) => {
  const start = dayStart(day, reference)
  // On 2024-11-03 New York's day begins at 13:00 in Tokyo, which suggests midnight at 11:00. By
  // then New York has left summer time and Tokyo is at 01:00, so the result is corrected by an
  // hour to 600 minutes, or 10:00.
  const minutes = buildGutterColumns(start, reference, [zone])[0]?.midnightMinutes ?? null
  expect(minutes && `${Math.floor(minutes / 60)}:${String(minutes % 60).padStart(2, '0')}`).toBe(expected)
  // The planner marks the hour that contains this time.
  const cells = buildPlannerRows(start, reference, [zone], { start: 8, end: 19 })[0]?.cells ?? []
  const dividers = cells.flatMap(({ isDivider }, hour) => (isDivider ? [hour] : []))
  // Rows start on full hours, so a midnight at 14:30 is first seen in row 15, where Kolkata reads
  // 00:30. A zone whose day begins together with the reference day has its divider in row 0.
  expect(dividers).toEqual([minutes === null ? 0 : Math.ceil(minutes / 60)])
})

test('hours are clock hours, and only those that the grid shows', () => {
  const start = dayStart('2024-03-10', NEW_YORK)
  const [tokyo, kolkata] = buildGutterColumns(start, NEW_YORK, [TOKYO, KOLKATA], 8, 19, 9, 12)
  // Only 9:00 to 11:00 are built. Tokyo's midnight is at 11:00, which is 660 - 540 = 120 minutes
  // below the top of this shortened column.
  expect(tokyo).toEqual({
    tz: TOKYO,
    cells: [22, 23, 0].map(hour => ({ hour, minute: 0, offHours: true })),
    midnightMinutes: 120,
  })
  expect(kolkata?.cells.map(({ hour, minute, offHours }) => [hour, minute, offHours])).toEqual([
    [18, 30, false],
    [19, 30, true],
    [20, 30, true],
  ])
  // Kolkata's midnight is at 14:30 on this day, past the end of the shown hours at 12:00.
  expect(kolkata?.midnightMinutes).toBeNull()
})

test('the lens shows the time and the day in each zone', () => {
  const start = dayStart('2024-05-08', NEW_YORK)
  const at = (minutes: number) =>
    buildLensRowSpecs(start, minutes, NEW_YORK, [NEW_YORK, TOKYO]).map(
      ({ hour, minute, dayDelta, weekday }) => [hour, minute, dayDelta, weekday],
    )
  expect(at(10 * 60 + 45)).toEqual([
    [10, 45, 0, 3],
    [23, 45, 0, 3],
  ])
  // The difference in days is taken from the reference zone's date at the same instant, not from
  // the day on which the lens started. That is why both rows below have 0 at 24:00, although it is
  // Thursday by then.
  expect(at(11 * 60)[1]).toEqual([0, 0, 1, 4])
  // The end of the day is the next midnight.
  expect(at(24 * 60)).toEqual([
    [0, 0, 0, 4],
    [13, 0, 0, 4],
  ])

  const [, tokyo] = buildLensRangeRowSpecs(
    new Date('2024-05-08T14:00Z'),
    new Date('2024-05-08T15:00Z'),
    NEW_YORK,
    [NEW_YORK, TOKYO],
  )
  // A range that ends at midnight still ends on the day before: 15:00Z is 0:00 on Thursday in
  // Tokyo, but the end keeps Wednesday and a difference of 0.
  expect(tokyo).toMatchObject({ startHour: 23, endHour: 0, dayDelta: 0, endDayDelta: 0, endWeekday: 3 })
})

const CARD = { gridWidth: 1000, gridHeight: 500, cardWidth: 200, cardHeight: 100 }

test.each([
  [
    'right of its column',
    { colLeft: 100, colRight: 250, lineTop: 200 },
    { left: 258, right: null, top: 170 },
  ],
  ['left of the last one', { colLeft: 850, colRight: 1000, lineTop: 5 }, { left: null, right: 158, top: 8 }],
  ['inside a single one', { colLeft: 60, colRight: 1000, lineTop: 490 }, { left: null, right: 8, top: 392 }],
])('the card of the lens is placed %s', (_where, place, expected) => {
  // A margin of 8 explains the numbers: 250 + 8 = 258 on the right of a column, 1000 - 850 + 8 =
  // 158 on its left, and 500 - 100 - 8 = 392 as the lowest top. With room on neither side, the
  // card goes inside the column.
  expect(lensCardPosition({ ...CARD, ...place })).toEqual(expected)
})
