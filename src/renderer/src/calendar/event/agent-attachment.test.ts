/*
 * Checks which events can be described for the assistant and how their fields are written.
 * `payloadOf` lays a few fields over the example event and supplies one Google account, so each
 * case names just what matters to it. The last case of the first test calls the builder directly,
 * because it needs an empty list of accounts.
 */
import { expect, test } from 'vitest'
import { UNTITLED } from '#shared/calendar/event-title.ts'
import type { CalendarAccount } from '#shared/types/calendar-accounts.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { buildAttachCalendarPayload } from './agent-attachment.ts'

const ANNA = 'anna@example.com'

const accounts: readonly CalendarAccount[] = [
  {
    id: 'gmail-a',
    platform: 'google',
    email: ANNA,
    displayName: 'Anna',
    isPrimary: true,
    calendars: [],
    outOfOffice: null,
  },
]

const payloadOf = (fields: Partial<CalendarEvent>) =>
  buildAttachCalendarPayload(exampleEvent(fields), accounts)

test('the assistant receives the event with the mailbox that its calendar belongs to', () => {
  // The event carries the group's address, but its account id leads to Anna's account, and that
  // address wins.
  const plain = payloadOf({ calendarId: 'team@group.example', accountEmail: 'team@group.example' })
  expect(plain).toEqual({
    event_id: 'event',
    source: 'google',
    account_email: ANNA,
    title: 'Planning the garden',
    start_time: '2024-05-06T10:00:00Z',
    end_time: '2024-05-06T11:00:00Z',
    account_id: 'gmail-a',
    calendar_id: 'team@group.example',
  })
  // `toEqual` ignores keys whose value is undefined, so the presence of the key needs its own
  // check.
  expect(Object.keys(plain ?? {})).toContain('etag')
  expect(payloadOf({ title: UNTITLED })?.title).toBe('')

  const people = [
    { email: 'ben@example.com', name: 'Ben', optional: false },
    { email: 'cy@example.com', optional: true },
  ]
  // Cy has no name, so the bare address is expected without angle brackets.
  const rich = { allDay: true, location: 'Shed', recurringEventId: 'series', attendees: people }
  expect(payloadOf({ ...rich, organizerName: 'Anna', organizerEmail: ANNA })).toMatchObject({
    all_day: true,
    location: 'Shed',
    recurring_event_id: 'series',
    attendees: ['Ben <ben@example.com>', 'cy@example.com'],
    organizer: `Anna <${ANNA}>`,
  })
  expect(payloadOf({ organizerName: 'Anna' })?.organizer).toBe('Anna')
  expect(payloadOf({ organizerEmail: ANNA })?.organizer).toBe(ANNA)
  // An event from elsewhere can name its mailbox only by the address.
  const bare = buildAttachCalendarPayload({ ...exampleEvent({ accountEmail: ANNA }), accountId: '' }, [])
  expect(bare?.account_email).toBe(ANNA)
})

test('an event of a subscribed calendar can be attached only if the assistant can reach that calendar', () => {
  const own = { source: 'caldav', accountId: 'source-1', accountEmail: ANNA } as const
  expect(payloadOf(own)).toBeNull()
  // The support flag is not enough: without a calendar id the assistant has nothing to address.
  expect(payloadOf({ ...own, supportsSourceAgent: true, calendarId: '' })).toBeNull()
  // The event does have an address here, but for a subscribed calendar the account id is given as
  // the source instead.
  expect(payloadOf({ ...own, supportsSourceAgent: true })).toMatchObject({
    account_email: '',
    source_id: 'source-1',
  })
})
