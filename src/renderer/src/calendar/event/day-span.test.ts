/*
 * Checks on which days an event is listed, for a viewer in Berlin. In May that is two hours ahead
 * of UTC, so 22:00Z is local midnight: an event that ends then stays on the 6th, while one that
 * ends a minute later reaches the 7th.
 */
import { expect, test } from 'vitest'
import { _civilOrdinal } from '../grid/segments.ts'
import { eventDaySpan } from './day-span.ts'

test.each<
  [what: string, startTime: string, endTime: string, days: readonly [number, number] | null, allDay?: true]
>([
  ['of an evening', '2024-05-06T20:00:00Z', '2024-05-06T22:00:00Z', [6, 6]],
  ['that ends a minute after midnight', '2024-05-06T20:00:00Z', '2024-05-06T22:01:00Z', [6, 7]],
  ['that is on the next day here', '2024-05-06T23:00:00Z', '2024-05-06T23:30:00Z', [7, 7]],
  ['without a length, at midnight', '2024-05-06T22:00:00Z', '2024-05-06T22:00:00Z', [7, 7]],
  ['that ends before it starts', '2024-05-06T10:00:00Z', '2024-05-04T10:00:00Z', [6, 6]],
  ['with a time that nobody can read', '2024-05-06T10:00:00Z', 'later', null],
  ['of two whole days', '2024-05-06', '2024-05-08', [6, 7], true],
  ['of whole days that nobody can read', 'soon', '2024-05-08', null, true],
])('an event %s', (_what, startTime, endTime, days, allDay = false as never) => {
  // With null for `days`, `start` and `end` stay undefined, and the expected value is null itself.
  const [start, end] = days?.map(day => _civilOrdinal(2024, 5, day)) ?? []
  expect(eventDaySpan({ allDay, startTime, endTime }, 'Europe/Berlin')).toEqual(days && { start, end })
})
