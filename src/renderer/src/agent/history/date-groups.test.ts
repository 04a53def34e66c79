/*
 * Checks how past conversations are grouped by date. Both the update time and the current time are
 * passed in, so no result depends on the clock or time zone of the machine. The table tries
 * dateGroupOf on both sides of the group boundaries, and the last test compares the keys of a list
 * built by insertDateHeadings, which uses dateGroupOf for each conversation.
 */
import { expect, test } from 'vitest'
import { dateGroupOf, insertDateHeadings } from './date-groups.ts'

const zoned = (text: string) => Temporal.ZonedDateTime.from(text)

// On Wednesday 18 March dayOfWeek is 3, so days up to 3 ago belong to this week and days up to 10
// ago to the last one. 15 March is 3 days ago, 14 March 4, 8 March 10, and 7 March 11, which
// leaves it to the month.
test.each([
  // The day is a Wednesday.
  ['2026-03-18T10:00[Europe/Berlin]', '2026-03-18T10:05:00Z', 'today'],
  ['2026-03-18T10:00[Europe/Berlin]', '2026-03-18T00:00:00+01:00', 'today'],
  ['2026-03-18T10:00[Europe/Berlin]', '2026-03-17T23:59:59+01:00', 'yesterday'],
  ['2026-03-18T10:00[Europe/Berlin]', '2026-03-15T00:00:00+01:00', 'thisWeek'],
  ['2026-03-18T10:00[Europe/Berlin]', '2026-03-14T23:59:59+01:00', 'lastWeek'],
  ['2026-03-18T10:00[Europe/Berlin]', '2026-03-08T00:00:00+01:00', 'lastWeek'],
  ['2026-03-18T10:00[Europe/Berlin]', '2026-03-07T23:59:59+01:00', 'thisMonth'],
  ['2026-03-18T10:00[Europe/Berlin]', '2026-03-01T00:00:00+01:00', 'thisMonth'],
  ['2026-03-18T10:00[Europe/Berlin]', '2026-02-28T23:59:59+01:00', 'earlier'],
  ['2026-03-18T10:00[Europe/Berlin]', '2025-03-17T10:00:00+01:00', 'earlier'],
  ['2026-03-18T10:00[Europe/Berlin]', 'soon', 'earlier'],
  ['2026-03-18T10:00[Europe/Berlin]', null, 'earlier'],
  // The day is a Sunday or a Monday, so yesterday is in the previous week, or is the only other day of this one.
  ['2026-03-15T10:00[Europe/Berlin]', '2026-03-14T10:00:00+01:00', 'yesterday'],
  ['2026-03-15T10:00[Europe/Berlin]', '2026-03-13T10:00:00+01:00', 'lastWeek'],
  ['2026-03-16T10:00[Europe/Berlin]', '2026-03-15T10:00:00+01:00', 'yesterday'],
  ['2026-03-16T10:00[Europe/Berlin]', '2026-03-14T10:00:00+01:00', 'lastWeek'],
  // Daylight saving time began on 29 March in Berlin, and on 8 March in Los Angeles.
  ['2026-03-31T00:30[Europe/Berlin]', '2026-03-29T00:00:00+01:00', 'thisWeek'],
  ['2026-03-30T00:30[Europe/Berlin]', '2026-03-29T00:00:00+01:00', 'yesterday'],
  ['2026-03-30T00:30[Europe/Berlin]', '2026-03-22T00:00:00+01:00', 'lastWeek'],
  ['2026-03-09T00:30[America/Los_Angeles]', '2026-03-08T00:00:00-08:00', 'yesterday'],
  ['2026-03-09T00:30[America/Los_Angeles]', '2026-03-01T00:00:00-08:00', 'lastWeek'],
  // The same moment in two time zones.
  ['2026-03-18T10:00[Europe/Berlin]', '2026-03-18T02:00:00Z', 'today'],
  ['2026-03-18T10:00[America/Los_Angeles]', '2026-03-18T02:00:00Z', 'yesterday'],
])('at %s a conversation of %s is listed under %s', (now, updateTime, group) => {
  // Calendar days count, not hours: from 29 March 00:00 to 31 March 00:30 in Berlin only 47.5
  // hours pass, yet that is two days ago.
  expect(dateGroupOf(updateTime, zoned(now))).toBe(group)
})

test('each heading shows once, above its conversations', () => {
  // Newest first, because insertDateHeadings compares a group only with the one before it. The 2nd
  // and the 1st are 16 and 17 days ago, so they share the heading of the month.
  const days = [18, 18, 17, 2, 1]
  const recents = days.map((day, index) => ({
    id: `c${index}`,
    name: '',
    updateTime: `2026-03-${String(day).padStart(2, '0')}T08:00:00Z`,
    unread: false,
  }))
  const items = insertDateHeadings(recents, zoned('2026-03-18T10:00[Europe/Berlin]'))
  expect(items.map(({ key }) => key)).toEqual([
    'h:today',
    'c0',
    'c1',
    'h:yesterday',
    'c2',
    'h:thisMonth',
    'c3',
    'c4',
  ])
})
