/*
 * Checks the event search from the request to the sorted hits. Most cases change one event or one
 * field of the shared week-long search and ask whether the filter still finds the event. The rest
 * cover the order of hits, the limits of a request, and the keys and comparisons by which events
 * and calendars are told apart.
 */
import { expect, test } from 'vitest'
import type { CalendarEvent, CalendarSearchParams } from '#shared/types/calendar-event.ts'
import { exampleEvent as event } from '#tests/support/example-event.ts'
import { calendarEventKey, calendarPrefKey, sameCalendarEvent } from './event-identity.ts'
import {
  filterCalendarSearchEvents,
  isValidCalendarSearchParams,
  sortCalendarSearchEvents,
} from './event-search.ts'
import { UNTITLED } from './event-title.ts'

/** A week in Berlin, from Sunday to Sunday. */
const search: CalendarSearchParams = {
  query: 'garden',
  start: '2024-05-04T22:00:00Z',
  end: '2024-05-11T22:00:00Z',
  timezone: 'Europe/Berlin',
  scopes: [{ accountId: 'gmail-a', calendarId: 'team' }],
}

const allDay = (startTime: string, endTime: string) => ({ allDay: true, startTime, endTime })
/**
 * Without a second argument the event ends when it starts, which the filter treats as a moment.
 */
const at = (startTime: string, endTime = startTime) => ({ startTime, endTime })

// The range is half open: its start belongs to it and its end does not. In Berlin it runs from
// midnight of May 5 to midnight of May 12. A clock time without an offset is read in the search's
// zone, so 23:30 on May 11 is 21:30 UTC and still inside; read as UTC it would fall outside. One
// millisecond more at the end makes May 12 a day of the range.
test.each<[string, boolean, Partial<CalendarEvent>, Partial<CalendarSearchParams>?]>([
  [
    'every word, in any field and case',
    true,
    { organizerName: 'Ann  Lee', location: 'Hut' },
    { query: ' HUT\tann ' },
  ],
  ['a title without its accents', true, { title: 'Lekcja śpiewu u Łucji' }, { query: 'spiewu lucji' }],
  ['a title with its accents', true, { title: 'Lekcja śpiewu' }, { query: 'śpiewu' }],
  ['a title with the other letter', true, { title: 'Обед, Алена' }, { query: 'алёна' }],
  ['no title at all', false, { title: UNTITLED }, { query: 'title' }],
  ['a guest’s address', true, { attendees: [{ email: 'Bo@x.example', optional: false }] }, { query: 'bo@x' }],
  ['not all of the words', false, {}, { query: 'garden party' }],
  ['a cancelled event', false, { status: 'cancelled' }],
  ['another calendar of the account', false, { calendarId: 'private' }],
  ['the same calendar id in another account', false, { accountId: 'gmail-b' }],
  [
    'the main calendar by its alias',
    true,
    { calendarId: 'primary' },
    { scopes: [{ accountId: 'gmail-a', calendarId: 'a@x', isPrimary: true, platform: 'google' }] },
  ],
  [
    'the alias, when another calendar is searched',
    false,
    { calendarId: 'primary' },
    { scopes: [{ accountId: 'gmail-a', calendarId: 'a@x', isPrimary: false, platform: 'google' }] },
  ],
  ['an event that ends when the range starts', false, at('2024-05-04T21:00:00Z', search.start)],
  ['an event that runs into the range', true, at('2024-05-04T21:00:00Z', '2024-05-04T22:00:01Z')],
  ['a moment at the start', true, at(search.start)],
  ['a moment at the end', false, at(search.end)],
  ['an end before the start', false, at('2024-05-07T10:00:00Z', '2024-05-07T09:00:00Z')],
  ['a clock time that is still within the zone’s week', true, at('2024-05-11T23:30:00')],
  ['the day before', false, allDay('2024-05-04T00:00:00', '2024-05-05T00:00:00')],
  [
    'the day after a range that ends at midnight',
    false,
    allDay('2024-05-12T00:00:00', '2024-05-13T00:00:00'),
  ],
  [
    'the last day of a range that ends within it',
    true,
    allDay('2024-05-12T00:00:00', '2024-05-13T00:00:00'),
    { end: '2024-05-11T22:00:00.001Z' },
  ],
  ['whole days without an end', false, allDay('2024-05-06T00:00:00', '2024-05-06T00:00:00')],
])('searching for %s finds the event: %s', (_case, isFound, fields, changed) => {
  expect(filterCalendarSearchEvents([event(fields)], { ...search, ...changed })).toHaveLength(Number(isFound))
})

// Midnight of May 6 in Berlin is 22:00 UTC on May 5, so the event at 21:59 UTC comes one minute
// before "a" and "b". Those two start at the same instant, one as a whole day and one by the
// clock, and their keys decide.
test('sorts hits by start in the reference zone, then by identity, with unreadable times last', () => {
  const events = [
    event({ id: 'unreadable', startTime: 'soon' }),
    event({ id: 'late' }),
    event({ id: 'b', startTime: '2024-05-06T00:00:00' }),
    event({ id: 'a', ...allDay('2024-05-06T00:00:00', '2024-05-07T00:00:00') }),
    event({ id: 'first', startTime: '2024-05-05T21:59:00Z' }),
  ]
  const ids = sortCalendarSearchEvents(events, 'Europe/Berlin').map(({ id }) => id)
  expect(ids).toEqual(['first', 'a', 'b', 'late', 'unreadable'])
})

test('accepts only a search that can be answered', () => {
  const scope = search.scopes[0]
  // Exactly 366 days after the start, since the leap day of 2024 is already past. This is the
  // longest range allowed, and one millisecond more is refused below.
  const yearAndADay = '2025-05-05T22:00:00Z'
  expect(
    [search, { ...search, end: yearAndADay, query: 'x'.repeat(256) }].map(isValidCalendarSearchParams),
  ).toEqual([true, true])
  // Each entry breaks one rule and keeps the rest valid, so that no other check can hide a missing
  // one. The small "z" counts as a missing offset.
  const refused = [
    null,
    { ...search, query: '  ' },
    { ...search, query: 'x'.repeat(257) },
    { ...search, timezone: 'Mars/Olympus' },
    { ...search, timezone: undefined },
    { ...search, start: '2024-05-04T22:00:00z' },
    { ...search, start: search.end },
    { ...search, end: '2025-05-05T22:00:00.001Z' },
    { ...search, scopes: Array.from({ length: 101 }, () => scope) },
    { ...search, scopes: [{ accountId: 'gmail-a', calendarId: '' }] },
  ]
  expect(refused.filter(isValidCalendarSearchParams)).toEqual([])
})

test('finds an event under the alias of its main calendar', () => {
  const byAlias = event({ calendarId: 'primary' })
  const byId = event({ calendarId: 'a@x' })
  // Keys do not resolve aliases. Code that looks events up by key therefore sees two events where
  // `sameCalendarEvent`, given the real id, sees one.
  expect(calendarEventKey(byAlias)).not.toBe(calendarEventKey(byId))
  expect(sameCalendarEvent(byAlias, byId, 'a@x')).toBe(true)
  expect(sameCalendarEvent(byId, byAlias, 'a@x')).toBe(true)
  expect(sameCalendarEvent(byAlias, byId)).toBe(false)
  expect(sameCalendarEvent(byAlias, byId, 'b@x')).toBe(false)
  const outlookAlias = event({ calendarId: 'outlook_primary' })
  // The example event comes from Google, and the alias of another provider does not name its main
  // calendar.
  expect(sameCalendarEvent(outlookAlias, byId, 'a@x')).toBe(false)
  expect(sameCalendarEvent(event({ accountId: 'gmail-b' }), event({}))).toBe(false)
})

test('no two calendars share a key, whatever their ids contain', () => {
  // Quotes and commas inside the ids would make the first two keys equal if the parts were merely
  // put between quotes. JSON escapes the inner quotes, so the border between account and calendar
  // stays visible.
  const keys = [calendarPrefKey('a","b', 'c'), calendarPrefKey('a', 'b","c'), calendarPrefKey('', 'a')]
  expect(new Set(keys).size).toBe(keys.length)
})
