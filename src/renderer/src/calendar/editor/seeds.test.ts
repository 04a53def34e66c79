/*
 * Checks the seeds from which the event card starts: for opening, duplicating, forwarding and
 * creating events, and for adding guests. The tests call plain functions with example events and
 * compare only the fields that matter. Many use Tokyo, nine hours ahead of UTC, so that a missing
 * or doubled zone conversion shows up as a wrong hour or day. The last two cover the colleagues
 * invited to a new event and the calendars that can hold one.
 */
import { expect, test } from 'vitest'
import { UNTITLED } from '#shared/calendar/event-title.ts'
import type { CalendarSubscription } from '#shared/types/calendar-accounts.ts'
import type { CalendarAttendee, CalendarEvent } from '#shared/types/calendar-event.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import type { ColleagueOverlay } from '../store/state.ts'
import { writableCalDavCalendars } from './caldav-calendars.ts'
import { openAddGuests, openForward, resolveForwardRoute } from './forward-routes.ts'
import {
  calendarEventToQorcal,
  checkedColleagueAttendees,
  emptyQorcalEventForCreate,
  seedForDuplicate,
  seedForSlot,
} from './seeds.ts'

const TOKYO = 'Asia/Tokyo'
const ANN = 'Ann@example.com'
const BEN = 'ben@example.com'

const guest = (email: string, fields: Partial<CalendarAttendee> = {}): CalendarAttendee => ({
  email,
  optional: false,
  ...fields,
})

test('an event opens with times in the given zone, while all-day dates stay the same', () => {
  // The start is an instant: 20:00 UTC is 05:00 on the next day in Tokyo. The end has no offset,
  // so it counts as a clock time and stays 06:00.
  const timed = exampleEvent({ startTime: '2024-05-06T20:00:00Z', endTime: '2024-05-07T06:00:00' })
  expect(calendarEventToQorcal(timed, 'modify', TOKYO)).toMatchObject({
    startTime: '2024-05-07T05:00:00',
    endTime: '2024-05-07T06:00:00',
    timeZone: TOKYO,
  })
  // Midnight in New York is 13:00 in Tokyo. Converting these dates like instants would give the
  // all-day event a time of day.
  const days = { startTime: '2024-06-04T00:00:00', endTime: '2024-06-05T00:00:00' }
  const wholeDay = exampleEvent({ ...days, allDay: true, timeZone: 'America/New_York' })
  for (const seed of [calendarEventToQorcal(wholeDay, 'modify', TOKYO), seedForDuplicate(wholeDay, TOKYO)])
    expect(seed).toMatchObject({ ...days, allDay: true })
})

test('an all-day absence keeps its dates when the calendar shows another zone', () => {
  // In summer Berlin is two hours ahead of UTC, so 22:00 UTC is midnight there and the absence
  // covers 4 and 5 June in full.
  const absence = {
    startTime: '2024-06-03T22:00:00Z',
    endTime: '2024-06-05T22:00:00Z',
    timeZone: 'Europe/Berlin',
    eventType: 'out_of_office',
    outOfOffice: {
      autoDecline: 'all',
      declineMessage: null,
      allDay: true,
      declineHandledBy: null,
      declinedCount: 0,
      baselineComplete: true,
    },
  } as const
  const open = (fields: Partial<CalendarEvent> = {}, zone = TOKYO) =>
    calendarEventToQorcal(exampleEvent({ ...absence, ...fields }), 'modify', zone)
  // The seed keeps the event's zone, since the days are whole only there. In Tokyo the same start
  // would be 07:00.
  expect(open()).toMatchObject({
    startTime: '2024-06-04T00:00:00',
    endTime: '2024-06-06T00:00:00',
    timeZone: 'Europe/Berlin',
  })
  // Outlook can name another zone than the one in which the days are whole.
  expect(open({ timeZone: 'UTC' })).toMatchObject({ startTime: '2024-06-04T07:00:00', timeZone: TOKYO })
  // In winter London's offset equals UTC, but an end in summer would be an hour late.
  const inWinter = { startTime: '2024-12-20T00:00:00Z', endTime: '2025-01-07T00:00:00Z', timeZone: 'UTC' }
  // Both ends are midnight in UTC and in London, so either zone would fit. The zone of the
  // calendar has to win.
  expect(open(inWinter, 'Europe/London')).toMatchObject({ timeZone: 'Europe/London' })
})

test.each([
  [UNTITLED, ''],
  ['Review\nof March', 'Review of March'],
])('the title %j is shown as %j in its field, also in a copy', (title, shown) => {
  // The placeholder title becomes an empty field, and a line break becomes a space.
  const event = exampleEvent({ title })
  for (const seed of [calendarEventToQorcal(event, 'modify', TOKYO), seedForDuplicate(event, TOKYO)])
    expect(seed.summary).toBe(shown)
})

test("an event opens with the user's permissions and the guests' answers", () => {
  const proposal = { proposedStart: '2024-05-06T12:00:00Z', proposedEnd: '2024-05-06T13:00:00Z' }
  const present = { proposedStart: '2024-05-06T10:00:00Z', proposedEnd: '2024-05-06T11:00:00Z' }
  // The user is Ben here. His own proposal must not be offered to him, and his answer comes from
  // `myResponseStatus`, although his entry among the guests says that he accepted. A meeting found
  // only by matching text does not count as an online meeting.
  const event = exampleEvent({
    accountEmail: BEN,
    organizerEmail: ANN.toLowerCase(),
    sourceEmailAccountId: 'gmail-mail',
    myResponseStatus: 'needsAction',
    meetingInfo: { isOnlineMeeting: true, meetingInfoSource: 'text_match' },
    capabilities: { canRemoveFromMyCalendar: true, supportedScopes: { remove_from_my_calendar: ['all'] } },
    attendees: [
      guest(ANN),
      guest(BEN, { responseStatus: 'accepted', ...proposal }),
      guest('cy@example.com', { optional: true, ...proposal }),
      guest('dee@example.com', present),
    ],
  })
  // Addresses are compared in lower case, which is how Ann is recognised as the organizer. Cy is
  // the only one with an open proposal: Dee's times must not count as one. Without a name, the
  // address stands in for it.
  expect(calendarEventToQorcal(event, 'delete', TOKYO)).toMatchObject({
    account: 'gmail-mail',
    response: null,
    onlineMeeting: false,
    deleteMode: 'remove-from-mine',
    supportedActionScopes: ['all'],
    optionalAttendees: ['cy@example.com'],
    attendeeResponses: new Map([
      ['ann@example.com', 'organizer'],
      [BEN, 'accepted'],
      ['cy@example.com', 'invited'],
      ['dee@example.com', 'invited'],
    ]),
    attendeeProposals: [{ email: 'cy@example.com', name: 'cy@example.com', ...proposal }],
  })
  // For a CalDAV event the mail account in `sourceEmailAccountId` is not used.
  expect(calendarEventToQorcal({ ...event, source: 'caldav' }, 'modify', TOKYO).account).toBe('gmail-a')
})

test.each([
  ['2024-05-06T22:00', 60, '2024-05-06T22:00', '2024-05-06T23:00'],
  ['2024-05-06T23:45', 30, '2024-05-07T00:00', '2024-05-07T00:30'],
])('a slot at %s for %i minutes stays within one day', (start, minutes, from, to) => {
  // From 23:45, 30 minutes would end at 00:15 on the next day. The slot therefore moves to
  // midnight as a whole and keeps its length.
  expect(seedForSlot(start, minutes, TOKYO)).toMatchObject({ startTime: `${from}:00`, endTime: `${to}:00` })
})

test('a new event without a time starts at the next full hour', () => {
  // It is 10:20 in Tokyo at this moment, so the next full hour is 11:00. Passing the time in keeps
  // the test independent of the clock.
  const now = new Date('2024-05-06T01:20:00Z')
  expect(emptyQorcalEventForCreate(TOKYO, null, [BEN], now)).toMatchObject({
    startTime: '2024-05-06T11:00:00',
    endTime: '2024-05-06T11:30:00',
    attendees: [BEN],
  })
})

const INVITED = { role: 'invitee' } as const

test.each<[what: string, fields: Partial<CalendarEvent>, route: string | null, addGuests: string]>([
  ["the user's own", {}, 'edit-add-guests', 'modify'],
  ["somebody else's", INVITED, 'forward-invite', 'seed'],
  ['one whose guests may not invite', { ...INVITED, guestsCanInviteOthers: false }, 'forward-disabled', ''],
  ['one of a subscribed calendar', { source: 'ics' }, 'copy', ''],
  ['a cancelled one', { status: 'cancelled' }, null, ''],
  ['a holiday', { isHolidayEvent: true }, null, ''],
  [
    'one of a calendar that can only be read',
    { capabilities: { readOnlyReason: 'read_only_calendar' } },
    null,
    '',
  ],
])('an event reaches more people: %s', (_, fields, route, addGuests) => {
  // Each row gives the fields that differ from the example event, the route for forwarding, and
  // what adding guests opens: the event itself, a seed, or nothing, written as an empty string. A
  // subscribed event can still be copied although nobody can be added to it.
  const event = exampleEvent(fields)
  expect(resolveForwardRoute(event, { inPlaceEnabled: true })).toBe(route)
  expect(openAddGuests(event, { inPlaceEnabled: true })?.kind ?? '').toBe(addGuests)
})

test('if guests cannot be added in place, forwarding creates a copy and adding guests sends the invitation', () => {
  // Both actions start from the same invitation. The copy is a new event without an id, in the
  // account chosen for it, while the seed for adding guests still points to the original event.
  const event = exampleEvent(INVITED)
  expect(openForward(event, { inPlaceEnabled: false, copyAccountId: 'gmail-b' })).toMatchObject({
    seed: { action: 'create', eventId: null, account: 'gmail-b', forwardRoute: 'copy', forwardCopy: true },
  })
  expect(openAddGuests(event, { inPlaceEnabled: false })).toMatchObject({
    seed: { action: 'forward', eventId: 'event', attendeeForward: true, forwardInPlace: false },
  })
})

test('a forwarded copy has no guests, and a duplicate has the same ones', () => {
  // A CalDAV event is copied even though adding guests in place is enabled.
  const event = exampleEvent({ source: 'caldav', attendees: [guest(ANN), guest(BEN, { optional: true })] })
  const copy = { attendees: [], optionalAttendees: [] }
  expect(openForward(event, { inPlaceEnabled: true })).toMatchObject({ seed: copy })
  const duplicate = { attendees: [ANN, BEN], optionalAttendees: [BEN] }
  expect(seedForDuplicate(event)).toMatchObject(duplicate)
})

test('a forwarded copy leads new guests to the same online meeting', () => {
  const meetingUrl = 'https://meet.google.com/abc-defg-hij'
  // The link is added after the room, separated by a comma. If the location already is the link,
  // it must not appear twice.
  const event = exampleEvent({
    ...INVITED,
    location: 'Room 4',
    meetingInfo: { isOnlineMeeting: true, meetingUrl },
  })
  const forward = (fields: Partial<CalendarEvent>) =>
    openForward({ ...event, ...fields }, { inPlaceEnabled: false })
  expect(forward({})).toMatchObject({ seed: { location: `Room 4, ${meetingUrl}` } })
  expect(forward({ location: meetingUrl })).toMatchObject({ seed: { location: meetingUrl } })
})

test('colleagues whose calendars are shown are invited once, but never the user', () => {
  const overlay = (email: string, fields: Partial<ColleagueOverlay> = {}): ColleagueOverlay => ({
    email,
    visible: true,
    viewType: 'full',
    events: [],
    isLoading: false,
    errorCode: null,
    color: '',
    preview: false,
    name: null,
    ...fields,
  })
  // Only the first entry should be invited. The second is the same address with a space and
  // capitals, Ben is the user, Dee's calendar is hidden and Eve's could not be loaded.
  const overlays = [
    overlay('cy@example.com'),
    overlay(' CY@example.com'),
    overlay(BEN),
    overlay('dee@example.com', { visible: false }),
    overlay('eve@example.com', { errorCode: 'forbidden' }),
  ]
  expect(checkedColleagueAttendees(overlays, [BEN.toUpperCase()])).toEqual(['cy@example.com'])
})

test('new events can go to subscribed calendars that allow creating events', () => {
  const rights = { canEdit: true, canCreate: true, canDelete: true, canInvite: false, canReply: false }
  const calendar = { calendarId: 'work', name: 'Work', supportsEvents: true, enabled: true, ...rights }
  // Of its three calendars only the first qualifies: the second does not allow creating events,
  // and the third holds no events.
  const source: CalendarSubscription = {
    ...rights,
    sourceId: 's1',
    kind: 'caldav',
    displayName: 'Club',
    displayUrl: '',
    host: 'dav.example.com',
    authKind: 'basic',
    username: BEN,
    isProviderSubscription: false,
    pollIntervalS: 60,
    status: 'active',
    lastErrorCode: null,
    lastSuccessAt: null,
    consecutiveFailures: 0,
    calendars: [calendar, { ...calendar, canCreate: false }, { ...calendar, supportsEvents: false }],
  }
  // The first three sources differ from the last in one field each, and each of these fields alone
  // must rule the source out.
  const sources: readonly CalendarSubscription[] = [
    { ...source, status: 'disabled' },
    { ...source, kind: 'ics' },
    { ...source, isProviderSubscription: true },
    source,
  ]
  // The label joins the names of source and calendar, and the owner is the user name of the
  // source.
  expect(writableCalDavCalendars(sources)).toEqual([
    { ...calendar, sourceId: 's1', host: 'dav.example.com', label: 'Club · Work', owner: BEN },
  ])
})
