/*
 * Compares the written day and time of an event with fixed texts, also for an unknown zone and for
 * unreadable times.
 */
import { expect, test } from 'vitest'
import { formatEventDate, formatEventTimeRange } from './event-format.ts'

// An all-day end is taken back by one millisecond, so midnight of March 21 counts as March 20.
// Tokyo is nine hours ahead: 20:00 and 02:00 UTC become 05:00 and 11:00 on January 1, and one date
// is enough.
test.each([
  ['2026-03-19T00:00Z', '2026-03-20T00:00Z', 'UTC', true, 'Thu, Mar 19, 2026'],
  ['2026-03-19T00:00Z', '2026-03-21T00:00Z', 'UTC', true, 'Mar 19 – Fri, Mar 20, 2026'],
  ['2026-12-31T20:00Z', '2027-01-01T02:00Z', 'UTC', false, 'Thu, Dec 31, 2026 – Fri, Jan 1, 2027'],
  ['2026-12-31T20:00Z', '2027-01-01T02:00Z', 'Asia/Tokyo', false, 'Fri, Jan 1, 2027'],
  ['2026-03-19T10:00Z', '2026-03-19T11:00Z', 'Mars/Base', false, 'Thu, Mar 19, 2026'],
  ['2026-03-19T10:00Z', 'soon', 'UTC', false, ''],
])('the date of an event from %s to %s in %s', (start, end, zone, isAllDay, expected) => {
  expect(formatEventDate(start, end, zone, undefined, isAllDay)).toBe(expected)
})

test('the time of an event names its zone, or UTC for an unknown one', () => {
  const [start, end] = ['2026-07-31T10:00Z', '2026-07-31T11:30Z']
  expect(formatEventTimeRange(start, end, 'Europe/Berlin', 'de-DE')).toEqual({
    range: '12:00 – 13:30',
    zoneLabel: 'MESZ',
  })
  expect(formatEventTimeRange(start, end, 'Mars/Base').zoneLabel).toBe('UTC')
  expect(formatEventTimeRange(null, end)).toEqual({ range: '', zoneLabel: '' })
})
