/*
 * Checks which of four loaded events a focus request finds, as a table of requests and expected
 * titles. Each request is laid over an empty id and start, and undefined stands for no match or
 * more than one. Three of the events start at nine, so a start alone is ambiguous there.
 */
import { expect, test } from 'vitest'
import type { EventFocus } from '#renderer/core/ports/calendar-entry-port.ts'
import type { CalendarAccount } from '#shared/types/calendar-accounts.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { resolveFocusEvent } from './focus-event.ts'

const NINE = '2027-03-10T09:00:00Z'
const ACCOUNTS = [
  { id: 'ada', platform: 'google', calendars: [{ id: 'ada@example.com', isPrimary: true }] },
] as unknown as readonly CalendarAccount[]

const own = { source: 'google', accountId: 'ada', calendarId: 'ada@example.com' } as const
/**
 * Two events share the id 'lunch' and differ in their calendar, so the id alone does not tell them
 * apart.
 */
const EVENTS = [
  exampleEvent({ ...own, id: 'review', title: 'Review', startTime: NINE }),
  exampleEvent({ ...own, id: 'lunch', title: 'Lunch', startTime: '2027-03-10T12:00:30Z' }),
  exampleEvent({ ...own, calendarId: 'family', id: 'lunch', title: 'Family lunch', startTime: NINE }),
  exampleEvent({ source: 'outlook', accountId: 'ben', id: 'call', title: ' Call ', startTime: NINE }),
]

// Starts match when they are less than 60 seconds apart. Lunch starts at 12:00:30, so 12:01:00
// finds it, 30 seconds away, but 12:01:30 is exactly 60 away and does not. 13:00 without a zone is
// read in Berlin, which is 12:00 UTC in early March.
test.each<[what: string, focus: Partial<EventFocus>, found: string | undefined]>([
  ['an id', { eventId: 'review' }, 'Review'],
  ['an id in another calendar', { eventId: 'lunch', calendarId: 'family' }, 'Family lunch'],
  [
    'an id in the main calendar by its alias',
    { eventId: 'lunch', accountId: 'ada', calendarId: 'primary' },
    'Lunch',
  ],
  ['the start of a single event', { eventId: 'gone', startTimeIso: '2027-03-10T12:01:00Z' }, 'Lunch'],
  ['a start a minute away', { startTimeIso: '2027-03-10T12:01:30Z' }, undefined],
  ['a start without a zone', { startTimeIso: '2027-03-10T13:00:00' }, 'Lunch'],
  ['the start of several', { startTimeIso: NINE }, undefined],
  ['the start and the title of one of them', { startTimeIso: NINE, title: 'CALL' }, ' Call '],
  ['their start in one account', { startTimeIso: NINE, source: 'outlook' }, ' Call '],
  [
    'details of an event that is not there',
    { eventId: 'gone', startTimeIso: NINE, openDetails: true },
    undefined,
  ],
  ['nothing that can be read', { eventId: 'gone', startTimeIso: 'soon' }, undefined],
])('a request with %s', (_what, focus, found) => {
  const request = { eventId: '', startTimeIso: '', ...focus }
  expect(resolveFocusEvent(request, EVENTS, ACCOUNTS, 'Europe/Berlin')?.title).toBe(found)
})
