/*
 * These tests feed small lists of events from May 2024 to the builder of the agenda's rows and
 * compare the rows, written as short texts, with what is expected. Unless a case says otherwise,
 * the agenda runs from 6 to 10 May and the clock stands at noon on 8 May, so today splits the
 * empty days in two. The last tests pass the built rows on to the functions that pick the first
 * scroll position and the target of an arrow key, so they depend on the builder's order and keys
 * as well.
 */
import { expect, test } from 'vitest'
import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { ordinalOfDay } from '../event/day-span.ts'
import { type AgendaItem, agendaInitialScrollTarget, buildAgendaItems } from './agenda-items.ts'
import { type AgendaArrow, agendaArrowTarget, agendaFocusables } from './agenda-keys.ts'

const FIRST_DAY = '2024-05-06'
/**
 * The ordinal of 6 May. A day of May converts to an ordinal as START + day - 6, so 9 May is START
 * + 3.
 */
const START = ordinalOfDay(FIRST_DAY)

/** An event in May 2024. Times are written as "8 10:00"; "8" alone makes it all-day. */
const on = (id: string, from: string, to: string): CalendarEvent => {
  // "8 10:00" becomes 2024-05-08T10:00:00Z and "8" becomes 2024-05-08. The end of an all-day event
  // is exclusive: from "8" to "9" covers 8 May alone.
  const timeOf = (text: string): string => {
    const [day = '', time] = text.split(' ')
    return `2024-05-${day.padStart(2, '0')}${time ? `T${time}:00Z` : ''}`
  }
  return exampleEvent({
    id,
    title: id,
    allDay: !from.includes(' '),
    startTime: timeOf(from),
    endTime: timeOf(to),
  })
}

/**
 * Ordinals are turned back into days of May, so that an expected text reads like a calendar. Chips
 * share one row and are joined with a plus sign.
 */
const describeItem = (item: AgendaItem): string => {
  const dayOf = (ordinal: number): number => ordinal - START + 6
  if (item.kind === 'row') return item.entry.ev.id
  if (item.kind === 'chips') return item.chips.map(({ ev }) => ev.id).join('+')
  if (item.kind === 'gap') return `gap ${dayOf(item.startOrdinal)}-${dayOf(item.endOrdinal)}`
  return item.kind === 'footer' ? item.kind : `${item.kind} ${dayOf(item.ordinal)}`
}

const build = (
  events: readonly CalendarEvent[],
  { now = '2024-05-08T12:00Z', dayCount = 5, expanded = [] as readonly number[], tz = 'UTC' } = {},
) => {
  // The key of a gap holds its first day, so a number has an effect only if a gap begins on that
  // day.
  const expandedGaps = new Set(expanded.map(day => `gap:${START + day - 6}`))
  return buildAgendaItems({ events, startOrdinal: START, dayCount, tz, nowMs: Date.parse(now), expandedGaps })
}

// With 6 and 8 unfolded, only the gap from 6 opens: 8 is today, which is never part of a gap, and
// the next gap begins at 9. The line at the current time follows the last row that is over at
// noon, so an event from 08:00 to 18:00 stays above it if a later one ended at 10:00.
test.each<[string, Parameters<typeof build>, string]>([
  ['no events', [[]], 'gap 6-7, todayEmpty 8, gap 9-10'],
  ['today as the first day', [[], { now: '2024-05-06T12:00Z' }], 'todayEmpty 6, gap 7-10'],
  ['today elsewhere', [[], { now: '2024-06-06T12:00Z' }], 'gap 6-10'],
  ['no days', [[on('a', '6 10:00', '6 11:00')], { dayCount: 0 }], ''],
  [
    'unfolded days on one side of today',
    [[], { expanded: [6, 8] }],
    'emptyDay 6, emptyDay 7, todayEmpty 8, gap 9-10',
  ],
  [
    'a single empty day that was unfolded',
    [[on('a', '7 10:00', '7 11:00')], { expanded: [6] }],
    'gap 6-6, day 7, a, todayEmpty 8, gap 9-10',
  ],
  [
    'one over and one to come',
    [[on('next', '8 13:00', '8 14:00'), on('over', '8 09:00', '8 10:00')]],
    'gap 6-7, day 8, over, now 8, next, gap 9-10',
  ],
  ['one that is running', [[on('runs', '8 11:00', '8 13:00')]], 'gap 6-7, day 8, now 8, runs, gap 9-10'],
  [
    'one that runs since before another',
    [[on('runs', '8 08:00', '8 18:00'), on('over', '8 09:00', '8 10:00'), on('next', '8 13:00', '8 14:00')]],
    'gap 6-7, day 8, runs, over, now 8, next, gap 9-10',
  ],
  ['all over', [[on('over', '8 10:00', '8 11:00')]], 'gap 6-7, day 8, over, now 8, gap 9-10'],
  [
    'only whole days',
    [[on('short', '8', '9'), on('long', '8', '10')], { dayCount: 3 }],
    'gap 6-7, day 8, long+short, now 8',
  ],
  [
    'an event that began before and one that ends at midnight',
    [[on('fair', '1', '8'), on('late', '9 22:00', '10 00:00')]],
    'day 6, fair, day 7, fair, todayEmpty 8, day 9, late, gap 10-10',
  ],
])('the agenda with %s', (_, input, expected) => {
  expect(
    build(...input)
      .items.map(describeItem)
      .join(', '),
  ).toBe(expected)
})

test("an event across midnight is listed on both days, each time with that day's part", () => {
  const night = exampleEvent({ startTime: '2024-05-06T22:00:00+02:00', endTime: '2024-05-07T01:00:00+02:00' })
  const { items, eventCount } = build([night, night], { tz: 'Europe/Berlin', dayCount: 2 })
  // Midnight in Berlin, which is two hours ahead of UTC in May. The first day's part ends here and
  // the second day's part begins.
  const midnight = Date.parse('2024-05-06T22:00Z')
  const days = { ev: night, dayCount: 2 }
  // Each copy of the event has a row on both days, and the rows are grouped by day: 0 and 1 belong
  // to 6 May, 2 and 3 to 7 May.
  const entries = items.flatMap(item => (item.kind === 'row' ? item.entry : []))
  const startMs = Date.parse(night.startTime)
  const endMs = Date.parse(night.endTime)
  expect(entries[0]).toMatchObject({ ...days, dayIndex: 1, startMs, sortMs: startMs, dayEndMs: midnight })
  expect(entries[0]).not.toHaveProperty('endMs')
  expect(entries[2]).toMatchObject({ ...days, dayIndex: 2, endMs, sortMs: midnight, dayEndMs: endMs })
  expect(entries[2]).not.toHaveProperty('startMs')
  // Some calendars list an event twice.
  expect([eventCount, new Set(items.map(({ key }) => key)).size]).toEqual([1, items.length])
})

test('unfolded days stay unfolded when more days are loaded', () => {
  const events = [on('a', '8 10:00', '8 11:00')]
  const { items } = build(events, { expanded: [9], dayCount: 7 })
  // Seven days reach to 12 May, so the gap from 9 May now covers four days. The gap from 6 to 7
  // May is still folded and adds none.
  expect(items.filter(({ kind }) => kind === 'emptyDay')).toHaveLength(4)
})

test.each([
  [6, 'day 8'],
  [7, 'now 8'],
])('with %i rows before the current time, the agenda opens at "%s"', (rows, expected) => {
  // Today's heading is one of the rows, hence one event fewer. All of them are over at noon, so
  // the line follows them. Six rows are still within the limit, seven exceed it.
  const events = Array.from({ length: rows - 1 }, (_, index) => on(`${index}`, '8 10:00', '8 11:00'))
  const { items, todayIndex } = build(events)
  const { index = -1 } = agendaInitialScrollTarget(items, todayIndex) ?? {}
  expect(items.slice(index, index + 1).map(describeItem)).toEqual([expected])
})

// The keys for days go to the first entry of the nearest day that has any: from "f" on 9 May, the
// way back leads to "a" on 6 May, not to "c". Where undefined is expected, the target is -1, and
// no id has that index.
test.each<[string, AgendaArrow, string | undefined]>([
  ['a', 'up', undefined],
  ['a', 'prevDay', undefined],
  ['a', 'down', 'b'],
  ['b', 'nextDay', 'd'],
  ['c', 'down', 'd'],
  ['f', 'prevDay', 'a'],
  ['f', 'nextDay', undefined],
  ['f', 'down', undefined],
  ['gone', 'up', 'a'],
])('from "%s", the arrow key "%s" moves to %s', (from, arrow, expected) => {
  const events = [
    ...[on('a', '6', '7'), on('b', '6 10:00', '6 11:00'), on('c', '6 11:00', '6 12:00')],
    ...[on('d', '9', '10'), on('e', '9 10:00', '9 11:00'), on('f', '9 11:00', '9 12:00')],
  ]
  const { items } = build(events)
  const list = agendaFocusables(items)
  const idOf = ({ key }: { key: string }) =>
    events.find(event => key.startsWith(`${calendarEventKey(event)}@`))?.id
  const ids = list.map(idOf)
  expect(ids).toEqual(['a', 'b', 'c', 'd', 'e', 'f'])
  // An id that is not in the list gives -1, just like an entry that has disappeared while it had
  // the focus.
  expect(ids[agendaArrowTarget(list, ids.indexOf(from), arrow)]).toBe(expected)
})
