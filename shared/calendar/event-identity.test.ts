/*
 * Checks when two events count as the same one. The table covers the comparison that knows the
 * alias of a main calendar, in both directions; the last test covers the two ways of dropping
 * copies, which differ in how much of the identity they compare.
 */
import { expect, test } from 'vitest'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { dedupeEventCopies, dedupeEventsBySourceId, sameCalendarEvent } from './event-identity.ts'

type Fields = Partial<Pick<CalendarEvent, 'id' | 'source' | 'accountId' | 'calendarId'>>

/**
 * A field given as `undefined` replaces the default, because the spread copies it. That is how the
 * table gets events without a calendar id.
 */
const ref = (fields: Fields = {}) =>
  ({ id: 'event', source: 'google', accountId: 'gmail-a', calendarId: 'team', ...fields }) as const

test.each<[same: boolean, one: Fields, other: Fields, primaryCalendarId?: string]>([
  [true, {}, {}],
  [true, { calendarId: undefined }, { calendarId: undefined }],
  [false, {}, { id: 'other' }],
  [false, {}, { source: 'outlook' }],
  [false, {}, { accountId: 'gmail-b' }],
  [false, {}, { calendarId: 'home' }, 'home'],
  [true, { calendarId: 'primary' }, { calendarId: 'home' }, 'home'],
  [true, { calendarId: 'home' }, { calendarId: 'primary' }, 'home'],
  [false, { calendarId: 'primary' }, { calendarId: 'home' }],
  [false, { calendarId: 'primary' }, { calendarId: 'team' }, 'home'],
  // The main calendar is known only by its alias.
  [false, { calendarId: 'primary' }, { calendarId: 'team' }, 'primary'],
  [false, { calendarId: 'outlook_primary' }, { calendarId: 'home' }, 'home'],
  [
    true,
    { source: 'outlook', calendarId: 'outlook_primary' },
    { source: 'outlook', calendarId: 'home' },
    'home',
  ],
])('%s: %j is %j, with the main calendar %s', (same, one, other, primaryCalendarId) => {
  expect(sameCalendarEvent(ref(one), ref(other), primaryCalendarId)).toBe(same)
})

test('shows a meeting once to each user, but keeps one copy for each calendar', () => {
  const meeting = exampleEvent({ accountId: 'gmail-a' })
  const events = [
    meeting,
    { ...meeting, source: 'outlook' as const },
    { ...meeting, accountId: 'gmail-b' },
    { ...meeting, calendarId: 'home' },
  ]
  // Only source and id count here, so the copies in the other account and the other calendar fall
  // to the first event. The full key below tells all four apart, and the doubled list shrinks back
  // to them in their first order.
  expect(dedupeEventsBySourceId(events)).toEqual(events.slice(0, 2))
  expect(dedupeEventCopies([...events, ...events])).toEqual(events)
})
