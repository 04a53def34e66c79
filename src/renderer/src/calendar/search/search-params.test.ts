/*
 * Checks which inputs give a search request, and which instants the chosen days turn into. The
 * table varies one input at a time around a valid request and only asks whether the result is
 * null. The later tests compare a whole request and pass the default range through the same
 * builder.
 */
import { expect, test } from 'vitest'
import type { CalendarSearchScope } from '#shared/types/calendar-event.ts'
import { buildCalendarSearchParams, defaultCalendarSearchRange } from './search-params.ts'

const calendars = (count: number): readonly CalendarSearchScope[] =>
  Array.from({ length: count }, (_, index) => ({ accountId: 'gmail-a', calendarId: `${index}` }))

const YEAR = ['2024-01-01', '2024-12-31'] as const

// The end is the midnight after the last day, so the leap year 2024 fills exactly 366 days. The
// Berlin range also has 366 days, but contains two autumn clock changes and one in spring, which
// adds an hour. The length of the text is checked before trimming: one letter and 256 blanks make
// 257 characters.
test.each([
  ['a whole year and a hundred calendars', true, 'tea', YEAR, 100, 'UTC'],
  ['more calendars', false, 'tea', YEAR, 101, 'UTC'],
  ['no calendar', false, 'tea', YEAR, 0, 'UTC'],
  ['one day too many', false, 'tea', ['2024-01-01', '2025-01-01'], 1, 'UTC'],
  [
    'a year that a clock change makes an hour longer',
    false,
    'tea',
    ['2024-10-27', '2025-10-27'],
    1,
    'Europe/Berlin',
  ],
  ['a single day', true, 'tea', ['2024-02-29', '2024-02-29'], 1, 'UTC'],
  ['a day that does not exist', false, 'tea', ['2024-01-01', '2024-02-30'], 1, 'UTC'],
  ['an emptied field', false, 'tea', ['', '2024-02-01'], 1, 'UTC'],
  ['days the wrong way round', false, 'tea', ['2024-02-02', '2024-02-01'], 1, 'UTC'],
  ['nothing but blanks', false, '  ', YEAR, 1, 'UTC'],
  ['a long text', true, 'x'.repeat(256), YEAR, 1, 'UTC'],
  ['a longer one, even of blanks', false, `x${' '.repeat(256)}`, YEAR, 1, 'UTC'],
] as const)('can %s be searched: %s', (_what, isPossible, query, [from, through], count, zone) => {
  const params = buildCalendarSearchParams(query, { from, through }, zone, calendars(count))
  expect(params !== null).toBe(isPossible)
})

test("days begin and end at midnight in the calendar's zone", () => {
  const days = { from: '2024-03-30', through: '2024-03-31' }
  // Clocks go forward on 31 March, so the range begins at UTC+1, ends at UTC+2 and lasts 47 hours.
  expect(buildCalendarSearchParams(' tea ', days, 'Europe/Berlin', calendars(1))).toEqual({
    query: 'tea',
    start: '2024-03-29T23:00:00.000Z',
    end: '2024-03-31T22:00:00.000Z',
    timezone: 'Europe/Berlin',
    scopes: calendars(1),
  })
})

test('the default range can be searched in every zone', () => {
  for (const zone of ['Pacific/Auckland', 'America/New_York', 'UTC']) {
    const days = defaultCalendarSearchRange(zone, new Date('2024-03-01T23:30:00Z'))
    // In Auckland it is already 2 March at this instant, so 180 days back ends one day later.
    expect(days.from).toBe(zone === 'Pacific/Auckland' ? '2023-09-04' : '2023-09-03')
    expect(buildCalendarSearchParams('tea', days, zone, calendars(1))).not.toBeNull()
  }
})
