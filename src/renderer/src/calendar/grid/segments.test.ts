/*
 * Checks how events are cut into pieces for single days and into bars across several days. Timed
 * events go through `buildTimedEventSegments`, where `pieces` writes each result as a short text;
 * all-day events go through `buildAllDayEventSegments`, where `bars` does the same. The expected
 * hours are clock hours in the given zone, not hours elapsed since midnight. Both builders sort
 * their results, so the expected lists need not follow the input.
 */
import { expect, test } from 'vitest'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import {
  _allDayOrdinalRange,
  _civilOrdinal,
  buildAllDayEventSegments,
  buildTimedEventSegments,
} from './segments.ts'

/**
 * Does not roll over into the next month, so `first + count - 1` must be a day that the month has.
 */
const daysFrom = (year: number, month: number, first: number, count: number) =>
  Array.from({ length: count }, (_, index) => ({ year, month, dayNum: first + index }))

/**
 * A time that ends in Z is an instant; one without a zone is read in the zone that the pieces are
 * built for.
 */
const timed = (startTime: string, endTime: string, fields: Partial<CalendarEvent> = {}): CalendarEvent =>
  exampleEvent({ startTime, endTime, ...fields })

/** Lists the segments. "1: 22-24>" is on the second day and continues after midnight. */
const pieces = (
  events: readonly CalendarEvent[],
  days = daysFrom(2024, 5, 6, 3),
  timezone = 'Europe/Berlin',
): readonly string[] =>
  buildTimedEventSegments(events, days, timezone).map(
    ({ dayIndex, startHour, endHour, startsBeforeDay, endsAfterDay }) =>
      `${dayIndex}: ${startsBeforeDay ? '<' : ''}${startHour}-${endHour}${endsAfterDay ? '>' : ''}`,
  )

// Days include their first instant but not their last. An event until midnight therefore ends at
// 24 and leaves no empty piece on the next day, and a point at midnight belongs to the day that
// begins. In the first case, Berlin is two hours ahead of UTC, and 36 seconds are 0.01 hours. An
// event that ends before it starts becomes a point at its start.
test.each<[what: string, start: string, end: string, expected: readonly string[]]>([
  ['within a day, given as an instant', '2024-05-06T07:30:00Z', '2024-05-06T08:00:36Z', ['0: 9.5-10.01']],
  ['the same by the clock', '2024-05-06T09:30:00', '2024-05-06T10:00:36', ['0: 9.5-10.01']],
  ['over midnight', '2024-05-06T22:00:00', '2024-05-07T02:00:00', ['0: 22-24>', '1: <0-2']],
  ['until midnight', '2024-05-06T22:00:00', '2024-05-07T00:00:00', ['0: 22-24']],
  ['from midnight', '2024-05-07T00:00:00', '2024-05-07T01:00:00', ['1: 0-1']],
  [
    'for days, from before the list',
    '2024-05-05T10:00:00',
    '2024-05-08T08:00:00',
    ['0: <0-24>', '1: <0-24>', '2: <0-8'],
  ],
  ['without a length', '2024-05-07T00:00:00', '2024-05-07T00:00:00', ['1: 0-0']],
  ['that ends before it starts', '2024-05-07T12:15:00', '2024-05-06T12:00:00', ['1: 12.25-12.25']],
  ['that ends where the list begins', '2024-05-05T22:00:00', '2024-05-06T00:00:00', []],
  ['that starts where it ends', '2024-05-09T00:00:00', '2024-05-09T01:00:00', []],
  ['with an end that nobody can read', '2024-05-06T09:30:00', 'later', []],
])('an event %s', (_what, start, end, expected) => {
  expect(pieces([timed(start, end)])).toEqual(expected)
})

test('days begin and end by clock time, even when the clocks change', () => {
  // The night after 30 March is an hour shorter, and the night after 26 October an hour longer.
  const night = (date: string, next: string) => [timed(`${date}T23:00:00`, `${next}T06:00:00`)]
  // Six o'clock is five hours after midnight in March and seven in October, yet both nights must
  // give the same pieces.
  const overMidnight = ['0: 23-24>', '1: <0-6']
  expect(pieces(night('2024-03-30', '2024-03-31'), daysFrom(2024, 3, 30, 2))).toEqual(overMidnight)
  expect(pieces(night('2024-10-26', '2024-10-27'), daysFrom(2024, 10, 26, 2))).toEqual(overMidnight)
  // In this zone, the clock goes from 23:59 on Saturday to 1:00 on Sunday.
  const weekend = [
    timed('2024-09-08T02:30:00Z', '2024-09-08T03:30:00Z'),
    timed('2024-09-08T04:00:00Z', '2024-09-08T05:00:00Z'),
  ]
  // 04:00Z is the first instant of Sunday there. The event starts in that day, not before it, so
  // its hour is read from the clock: 1, not 0.
  expect(pieces(weekend, daysFrom(2024, 9, 7, 2), 'America/Santiago')).toEqual(['0: 22.5-23.5', '1: 1-2'])
})

test('the segments are sorted, and each has a stable key', () => {
  const [start, end] = ['2024-05-06T09:00:00Z', '2024-05-06T10:00:00Z']
  const events = [
    timed(start, '2024-05-06T11:00:00Z', { title: 'a long one' }),
    timed(start, end, { title: 'zebra' }),
    timed(start, end, { title: 'Éclair' }),
    timed(start, end, { title: '', id: 'fig' }),
    timed(start, end, { title: 'zebra' }),
    timed('2024-05-06T00:00:00', '2024-05-07T00:00:00', { allDay: true }),
    timed('2024-05-06T08:00:00Z', end, { title: 'zoo' }),
  ]
  const cut = () => buildTimedEventSegments(events, daysFrom(2024, 5, 6, 1), 'UTC')
  const keys = cut().map(({ key }) => key)
  // The all-day event yields no piece. Titles are compared by the rules of a language, which puts
  // É before f; comparing character codes would put it after z. The event without a title is
  // sorted by its id.
  expect(cut().map(({ ev }) => ev.title || ev.id)).toEqual([
    'zoo',
    'Éclair',
    'fig',
    'zebra',
    'zebra',
    'a long one',
  ])
  expect(new Set(keys).size).toBe(6)
  // Numbers for repeated keys are counted afresh in each call. A counter shared between calls
  // would change the keys of repeated events.
  expect(cut().map(({ key }) => key)).toEqual(keys)
})

// The end is the midnight after the last day, so an end on the 9th gives the 8th. The last day is
// never before the first, which also covers an end equal to the start. Only the date part of a
// time is read.
test.each<[start: string, end: string, days: readonly [number, number] | null]>([
  ['2024-05-06T00:00:00', '2024-05-07T00:00:00', [6, 6]],
  ['2024-05-06T00:00:00', '2024-05-09T00:00:00', [6, 8]],
  ['2024-05-06', '2024-05-06', [6, 6]],
  ['2024-05-06T00:00:00', '2024-05-01T00:00:00', [6, 6]],
  ['2024-05-06T00:00:00', 'later', null],
])('an all-day event from %s to %s covers the days %j', (startTime, endTime, days) => {
  const ordinals = days?.map(day => _civilOrdinal(2024, 5, day)) ?? null
  expect(_allDayOrdinalRange({ startTime, endTime })).toEqual(ordinals)
})

/** Lists the bars. "2+3 row 0 >" starts on the third day, covers three days and continues after the last one. */
const bars = (...spans: readonly (readonly [first: number, last: number])[]): readonly string[] => {
  const events = spans.map(([first, last], index) =>
    exampleEvent({
      id: String(index),
      title: `${first} to ${last}`,
      allDay: true,
      startTime: `2024-05-${String(first).padStart(2, '0')}T00:00:00`,
      endTime: `2024-05-${String(last + 1).padStart(2, '0')}T00:00:00`,
    }),
  )
  // The timed event lies within these days, but must not produce a bar.
  return buildAllDayEventSegments(
    [timed('2024-05-07T10:00:00', '2024-05-07T11:00:00'), ...events],
    daysFrom(2024, 5, 6, 5),
  ).map(
    ({ startIndex, span, row, continuesBefore, continuesAfter }) =>
      `${continuesBefore ? '< ' : ''}${startIndex}+${span} row ${row}${continuesAfter ? ' >' : ''}`,
  )
}

test('each all-day event gets the first free row', () => {
  // The bars cover the indexes 3, 1 and 0-2, and are placed from left to right. The first ends
  // before index 3, so the last bar fits into row 0 again.
  expect(bars([9, 9], [7, 7], [6, 8])).toEqual(['0+3 row 0', '1+1 row 1', '3+1 row 0'])
  expect(bars([7, 7], [7, 7])).toEqual(['1+1 row 0', '1+1 row 1'])
  // The days have the indexes 0 to 4. The first span is cut to them at both ends; the third ends
  // at -1 and the fourth starts at 5, so both are dropped.
  expect(bars([1, 20], [10, 11], [1, 5], [11, 12])).toEqual(['< 0+5 row 0 >', '4+1 row 1 >'])
  const holiday = exampleEvent({ allDay: true, startTime: '2024-05-07', endTime: '2024-05-07' })
  const twice = buildAllDayEventSegments([holiday, holiday], daysFrom(2024, 5, 6, 3))
  expect(twice.map(({ startIndex, span }) => [startIndex, span])).toEqual([
    [1, 1],
    [1, 1],
  ])
  expect(new Set(twice.map(({ key }) => key)).size).toBe(2)
  expect(buildAllDayEventSegments([holiday], [])).toEqual([])
})
