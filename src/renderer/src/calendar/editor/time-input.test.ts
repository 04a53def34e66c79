/*
 * Checks in tables how text becomes a local time, with a zone as context for an assistant's date
 * and time, and with the previous time for what a user types.
 */
import { expect, test } from 'vitest'
import { addDaysToDate, parseTimeInput, qorcalWallClockInput } from './time-input.ts'

// An offset moves the time into the zone, so 09:00+02:00 is 07:00 in UTC. A zone name in brackets
// is no offset, and its 15:30 stays.
test.each([
  ['2025-03-10T09:00:00', 'Asia/Tokyo', '2025-03-10T09:00'],
  ['2025-03-10 09:00', 'Asia/Tokyo', '2025-03-10T09:00'],
  ['2025-03-10 03:00 PM', 'Asia/Tokyo', '2025-03-10T15:00'],
  ['2025-03-10 3:00 PM', 'Asia/Tokyo', '2025-03-10T15:00'],
  ['2025-03-10T9:00+02:00', 'UTC', '2025-03-10T07:00'],
  ['2025-03-10T15:30:20.5[Asia/Amman]', 'Asia/Tokyo', '2025-03-10T15:30'],
  ['2025-03-10T14:00:00Z', 'Asia/Shanghai', '2025-03-10T22:00'],
  ['2025-03-10T09:00+02:00', 'UTC', '2025-03-10T07:00'],
  ['2025-03-10T09:00-0500', 'UTC', '2025-03-10T14:00'],
  ['2025-02-30T09:00Z', 'UTC', ''],
  ['2025-03-10', 'UTC', ''],
  ['', 'UTC', ''],
])('"%s", written by an assistant for the zone %s, means "%s"', (value, zone, expected) => {
  expect(qorcalWallClockInput(value, zone)).toBe(expected)
})

// Without a mark for the half of the day, 12 counts as 0 and joins the half of the previous time:
// noon after 14:00, midnight after 09:00. Only a colon separates minutes, so 0930 is read as hour
// 09 and becomes 21:00.
test.each([
  ['3', '14:00', '15:00'],
  ['3am', '14:00', '03:00'],
  ['am 9', '14:00', '09:00'],
  ['3:05 PM', '09:00', '15:05'],
  ['下午3:30', '09:00', '15:30'],
  ['上午 12:10', '14:00', '00:10'],
  ['오후 3:30', '09:00', '15:30'],
  ['٣:٣٠ م', '09:00', '15:30'],
  ['9:15 PG', '14:00', '09:15'],
  ['15:45', '09:00', '15:45'],
  ['0:15', '14:00', '00:15'],
  ['12', '14:00', '12:00'],
  ['12', '09:00', '00:00'],
  ['12pm', '09:00', '12:00'],
  ['7.30pm', '09:00', '19:00'],
  ['0930', '14:00', '21:00'],
  ['١٥:٤٥', '09:00', '15:45'],
  ['１５：４５', '09:00', '15:45'],
  ['13pm', '14:00', undefined],
  ['0am', '14:00', undefined],
  ['9:75', '14:00', undefined],
  ['24', '14:00', undefined],
  ['noon', '14:00', undefined],
  [' ', '14:00', undefined],
])('"%s" typed in place of %s is %s', (text, previous, expected) => {
  expect(parseTimeInput(text, `2025-03-10T${previous}`)).toBe(expected ? `2025-03-10T${expected}` : null)
})

// A previous value without a clock time counts as hour 0, so 9 stays in the morning.
test('a typed time needs its date', () => {
  expect(parseTimeInput('9', '2025-03-10')).toBe('2025-03-10T09:00')
  expect(() => parseTimeInput('9', 'soon')).toThrow('calendar-datetime: unparseable wall-clock "soon"')
})

// `Date.UTC` carries days outside the month: March 1 less one day is day 0, which is February 28.
test.each([
  ['2024-02-28', 1, '2024-02-29'],
  ['2024-12-31T09:30', 1, '2025-01-01'],
  ['2025-03-01', -1, '2025-02-28'],
  ['soon', 1, 'soon'],
])('%s and %i days is %s', (date, days, expected) => {
  expect(addDaysToDate(date, days)).toBe(expected)
})
