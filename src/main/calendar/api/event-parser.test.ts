/*
 * These tests run raw server rows through parseCalendarEvent and compare the calendar records that
 * come out. Most cases add a few fields to one smallest row and, through detailsOf, look only at
 * what those fields have changed. The last groups cover the readers of other answers: read
 * coverage, declined meetings, proposals and Outlook categories. Input that cannot be read is
 * expected to give null, a default or a shorter list, and not an exception.
 */
import { expect, test } from 'vitest'
import {
  parseCalendarProposals,
  parseDeclinedMeetings,
  parseOutlookCategories,
  parseReadCoverage,
} from './answer-lists.ts'
import { parseCalendarEvent } from './event-parser.ts'

/**
 * This has just what an event cannot do without: an id and a start. The end is there so that cases
 * can replace or remove it.
 */
const row = { id: 'e', start_time: '2024-05-03T09:00:00Z', end_time: '2024-05-03T10:00:00Z' }

/** Returns the fields that the row adds to the smallest possible event. */
const detailsOf = (fields: object) => {
  // The plain row is parsed anew for each call, and its result is the baseline for the comparison
  // below.
  const least = parseCalendarEvent(row)
  const event = parseCalendarEvent({ ...row, ...fields })
  // A rejected row passes its null through. Values are compared by identity, so every newly built
  // list or record shows up, while a field that merely disappears does not.
  return (
    event &&
    Object.fromEntries(
      Object.entries(event).filter(([key, value]) => value !== least?.[key as keyof typeof least]),
    )
  )
}

test('the smallest possible event', () => {
  // The strict comparison also fails on keys whose value is undefined, so it proves that absent
  // fields are really left out and that only these twelve have a default.
  expect(parseCalendarEvent(row)).toStrictEqual({
    id: 'e',
    source: 'google',
    title: '(no title)',
    startTime: '2024-05-03T09:00:00.000Z',
    endTime: '2024-05-03T10:00:00.000Z',
    allDay: false,
    kind: 'personal',
    outOfOffice: null,
    recurring: false,
    recurrenceRule: null,
    isColleagueEvent: false,
    readOnly: false,
  })
})

// The clock times lie in May, when summer time matters. 09:00 in Berlin is 07:00 UTC, although the
// Outlook title says UTC+01:00, and 09:00 in Indiana is 13:00 UTC despite its UTC-05:00. The Etc
// names have their sign reversed, so GMT+2 becomes Etc/GMT-2. A detail of null means that the
// whole row is rejected, which happens for an unreadable end but not for an absent one.
test.each([
  ['an offset', { start_time: '2024-05-03T09:00:00+05:30' }, { startTime: '2024-05-03T03:30:00.000Z' }],
  ['no zone, and stays without', { start_time: '2024-05-03T08:00' }, { startTime: '2024-05-03T08:00:00' }],
  [
    'a clock time in a zone',
    { start_time: { dateTime: '2024-05-03T09:00:00.0000000', timeZone: 'Europe/Berlin' } },
    { startTime: '2024-05-03T07:00:00.000Z', timeZone: 'Europe/Berlin' },
  ],
  [
    'a clock time in a zone that only Outlook calls so',
    { start_time: { dateTime: '2024-05-03T09:00:00.0000000', timeZone: 'W. Europe Standard Time' } },
    { startTime: '2024-05-03T07:00:00.000Z', timeZone: 'Europe/Berlin' },
  ],
  [
    'a clock time in a zone that is an offset',
    { start_time: { dateTime: '2024-05-03T09:00:00', timeZone: 'GMT+2' } },
    { startTime: '2024-05-03T07:00:00.000Z', timeZone: 'Etc/GMT-2' },
  ],
  [
    'a clock time in a zone that is an offset with half an hour',
    { start_time: { dateTime: '2024-05-03T09:00:00', timeZone: 'GMT+05:30' } },
    { startTime: '2024-05-03T03:30:00.000Z', timeZone: 'Asia/Kolkata' },
  ],
  [
    'a clock time in a zone by its title in Outlook',
    {
      start_time: { dateTime: '2024-05-03T09:00:00', timeZone: '(UTC+01:00) Amsterdam, Berlin, Bern, Rom' },
    },
    { startTime: '2024-05-03T07:00:00.000Z', timeZone: 'Europe/Amsterdam' },
  ],
  [
    'a clock time in a zone whose title names a city that also lies elsewhere',
    { start_time: { dateTime: '2024-05-03T09:00:00', timeZone: '(UTC-07:00) La Paz, Mazatlan' } },
    { startTime: '2024-05-03T16:00:00.000Z', timeZone: 'America/Mazatlan' },
  ],
  [
    'a clock time of summer in a zone whose title names no city',
    { start_time: { dateTime: '2024-05-03T09:00:00', timeZone: '(UTC-05:00) Indiana (East)' } },
    { startTime: '2024-05-03T13:00:00.000Z', timeZone: 'America/Indiana/Indianapolis' },
  ],
  [
    'a clock time in a zone behind the path of a program',
    { start_time: { dateTime: '2024-05-03T09:00:00', timeZone: '/calendar.example/2021/Europe/Berlin' } },
    { startTime: '2024-05-03T07:00:00.000Z', timeZone: 'Europe/Berlin' },
  ],
  [
    'an instant beside a zone',
    { start_time: { datetime: '2024-05-03T08:00:00z', timezone: 'Europe/Berlin' } },
    { startTime: '2024-05-03T08:00:00.000Z', timeZone: 'Europe/Berlin' },
  ],
  [
    'a date at one end',
    { start: { date: '2024-05-03' }, start_time: null, end_time: { date: '2024-05-04' } },
    { startTime: '2024-05-03T00:00:00', endTime: '2024-05-04T00:00:00', allDay: true },
  ],
  ['no end', { end_time: null }, { endTime: '2024-05-03T09:00:00.000Z' }],
  [
    'whole days that end before they begin',
    { start_time: { date: '2024-05-31' }, end_time: { date: '2024-05-30' } },
    { startTime: '2024-05-31T00:00:00', endTime: '2024-06-01T00:00:00', allDay: true },
  ],
  [
    'a whole day and no end',
    { start_time: { date: '2024-05-31' }, end_time: undefined },
    { startTime: '2024-05-31T00:00:00', endTime: '2024-06-01T00:00:00', allDay: true },
  ],
  ['an unknown zone', { start_time: { dateTime: '2024-05-03T09:00:00', timeZone: 'Mars/Olympus' } }, null],
  ['a time that is none', { end_time: 'later' }, null],
  ['a date that is none', { end_time: { date: 'tomorrow' } }, null],
  ['no id', { id: '' }, null],
])('an event with %s', (_case, fields, details) => {
  expect(detailsOf(fields)).toEqual(details)
})

test('a missing answer of the server does not mean "no"', () => {
  // False has to survive as an answer of its own. The last key is in camel case on purpose, since
  // that permission is read under both spellings.
  expect(detailsOf({ is_organizer: false, guests_can_modify: true, guestsCanInviteOthers: false })).toEqual({
    isOrganizer: false,
    guestsCanModify: true,
    guestsCanInviteOthers: false,
  })
  // Texts such as "false" are not booleans and add nothing. The guest without an email is dropped
  // from the list, yet the kind becomes "meeting", because it depends on the number of raw
  // entries.
  expect(detailsOf({ is_organizer: 'false', read_only: 'true', capabilities: {}, attendees: [{}] })).toEqual({
    kind: 'meeting',
  })
})

test('the values of providers are converted to those of the calendar', () => {
  // The guests are taken out to be compared strictly further down. The fallback to an empty record
  // makes a rejected row fail in the comparison and not in this destructuring.
  const { attendees, ...details } =
    detailsOf({
      id: '',
      event_id: 'other',
      platform: 'Outlook',
      title: '',
      summary: 'Lunch',
      description_plain: '',
      description: 'Bring <b>boots</b>',
      status: 'canceled',
      event_type: 'outOfOffice',
      effective_reminder: { mode: 'custom', minutes_before: 7 },
      reminder: { mode: 'none' },
      meeting_info: { is_online_meeting: true, meeting_type: 'Jitsi', meeting_url: 'https://meet.example/1' },
      recurring_event_id: 'series',
      out_of_office: { auto_decline: 'all', declined_count: 3.7 },
      my_response_status: 'notResponded',
      attachments: [{ title: ' plan.pdf ', size: -1 }, { filename: ' ' }],
      attendees: [
        { email: 'a@x.example', response_status: 'tentativelyAccepted', proposed_start_time: 'only one' },
        { address: 'b@x.example', status: 'organizer', is_optional: true, comment: ' ' },
        { email: 'c@x.example', response_status: 'none', status: 'accepted' },
        'd@x.example',
      ],
    }) ?? {}
  // Empty id, title and description_plain give way to the next key. The custom reminder of 7
  // minutes is not an option, so the plain reminder is used. The kind is "recurring" although
  // there are guests, because the series is checked first, and a declined count of 3.7 is cut to
  // 3.
  expect(details).toEqual({
    id: 'other',
    source: 'outlook',
    title: 'Lunch',
    description: 'Bring boots',
    status: 'cancelled',
    eventType: 'out_of_office',
    reminder: { mode: 'none' },
    meetingInfo: { isOnlineMeeting: true, meetingType: 'other', meetingUrl: 'https://meet.example/1' },
    recurring: true,
    recurringEventId: 'series',
    kind: 'recurring',
    outOfOffice: {
      autoDecline: 'all',
      declineMessage: null,
      allDay: false,
      declineHandledBy: null,
      declinedCount: 3,
      baselineComplete: false,
    },
    myResponseStatus: 'needsAction',
    attachments: [{ filename: 'plan.pdf' }],
  })
  // The first guest has no proposedStart, as its counterpart is absent. The third has no response,
  // because "none" is present and so hides the status beside it. The bare address at the end is
  // not a record and is left out.
  expect(attendees).toStrictEqual([
    { email: 'a@x.example', responseStatus: 'tentative', optional: false },
    { email: 'b@x.example', responseStatus: 'accepted', optional: true },
    { email: 'c@x.example', optional: false },
  ])
})

// Each pair holds the capabilities as sent and as read. The case with "edit" appears in two fields
// of the result, since both scope readers use the same value. The guest permissions come out in
// the calendar's own order and not in the order sent.
test.each([
  [{ supported_scopes: { rsvp: [], cancel: ['some'] } }, { supportedScopes: { rsvp: [] } }],
  [
    { supported_scopes: { edit: ['all', 'single', 'all', 'some'] } },
    { supportedEditScopes: ['all', 'single'], supportedScopes: { edit: ['all', 'single'] } },
  ],
  [
    { supported_guest_permissions: ['guests_can_see_other_guests', 'guests_can_modify', 'x'] },
    { supportedGuestPermissions: ['guestsCanModify', 'guestsCanSeeOtherGuests'] },
  ],
  [{ supported_guest_permissions: [] }, { supportedGuestPermissions: [] }],
  [
    { can_edit: 'yes', canEdit: false, can_rsvp: true, role: 'Invitee', read_only_reason: 'moon' },
    { canEdit: false, canRsvp: true, role: 'invitee' },
  ],
])('the permissions %j', (capabilities, read) => {
  expect(detailsOf({ capabilities })).toEqual({ capabilities: read })
})

// In the second case interval 0 becomes 1 and the index stays, as there is one weekday. In the
// third, XX is dropped, two weekdays remain and the index goes with them; a count of 0 disappears.
test.each([
  [{ frequency: 'hourly' }, null],
  [
    { frequency: 'monthly', interval: 0, weekdays: ['TU'], index: 'second', until: '2024-09-01T00:00:00Z' },
    { frequency: 'monthly', interval: 1, weekdays: ['TU'], index: 'second', until: '2024-09-01' },
  ],
  [
    { frequency: 'monthly', interval: 2.5, weekdays: ['TU', 'XX', 'MO'], index: 'second', count: 0 },
    { frequency: 'monthly', interval: 2, weekdays: ['TU', 'MO'] },
  ],
])('the rule %j', (rule, read) => {
  // The rule is read from the event itself, because detailsOf would filter out a null that equals
  // the one in the smallest event.
  expect(parseCalendarEvent({ ...row, recurrence_rule: rule })?.recurrenceRule).toEqual(read)
})

// An out_of_office record decides the type, even if it is empty and the row says "default". A null
// there leaves the decision to event_type.
test.each([
  [{ event_type: 'outOfOffice' }, 'out_of_office'],
  [{ event_type: 'default', out_of_office: {} }, 'out_of_office'],
  [{ event_type: 'focus_time', out_of_office: null }, 'focus_time'],
  [{ event_type: 'birthday' }, undefined],
])('the type of %j', (fields, type) => {
  expect(parseCalendarEvent({ ...row, ...fields })?.eventType).toBe(type)
})

test('how much of an answer could be read', () => {
  // An issue without a reason is still reported, under this general reason, so that an incomplete
  // answer does not lose its warning.
  const unavailable = { complete: false, issues: [{ provider: 'cloud', reason: 'coverage_unavailable' }] }
  expect(parseReadCoverage({ complete: false, issues: [{}] })).toEqual(unavailable)
  // A listed issue outweighs the claim that the answer is complete. An issue without a provider is
  // marked "unknown".
  expect(parseReadCoverage({ complete: true, issues: [{ reason: 'event_limit', account_id: 'a' }] })).toEqual(
    {
      complete: false,
      issues: [{ provider: 'unknown', reason: 'event_limit', accountId: 'a' }],
    },
  )
  // Complete without issues stays complete, while a list in place of a record gives null, which is
  // no statement about the coverage.
  expect([parseReadCoverage({ complete: true }), parseReadCoverage([])]).toEqual([
    { complete: true, issues: [] },
    null,
  ])
})

test('lists leave out entries that cannot be shown', () => {
  const meeting = { id: 'm', start: 's', end: 'e' }
  // The same meeting is listed twice and a third has no times. No count is sent, so the expected 2
  // has to come from the readable entries, with the repeated one counted twice.
  const declined = { decline_handled_by: 'paused', meetings: [meeting, meeting, { id: 'x' }] }
  const result = parseDeclinedMeetings({ data: declined }, 'asked')
  // Here "paused" is read as null, although parseOutOfOffice accepts the same word. The id comes
  // from the second argument, as the answer has none.
  expect(result).toMatchObject({ oooEventId: 'asked', declineHandledBy: null, declinedCount: 2 })
  expect(parseDeclinedMeetings({ declined_count: -1, truncated: true }, 'asked')).toMatchObject({
    declinedCount: 0,
    truncated: true,
  })
  const proposal = { id: 'p', proposed_start: 's', proposed_end: 'e', status: 'Pending' }
  // A proposal without a platform is taken as one from Google, and its status is lowered. The
  // entry "q" has no times and is left out.
  expect(parseCalendarProposals({ proposals: [proposal, { id: 'q' }] })).toMatchObject([
    { platform: 'google', eventId: '', status: 'pending', message: null },
  ])
  // A category without a colour is dropped, so "Blue" does not appear.
  expect(
    parseOutlookCategories({ data: { categories: [{ name: 'Red', hex: '#f00' }, { name: 'Blue' }] } }),
  ).toEqual([{ name: 'Red', hex: '#f00' }])
})

test('a proposed time without a zone is in UTC', () => {
  const times = { start: '2024-05-03T09:00:00.0000000', end: '2024-05-03T10:00:00+01:00' }
  // The start gets a Z and loses its extra digits, but an end that has an offset stays exactly as
  // it was sent. This differs from the event's own start, which keeps a time without a zone as
  // local time.
  const proposed = { proposedStart: '2024-05-03T09:00:00.000Z', proposedEnd: times.end }
  const guest = { email: 'a@x.example', proposed_start_time: times.start, proposed_end_time: times.end }
  // Guests and proposals are read by different functions, so both are held to the same rule here.
  expect(parseCalendarEvent({ ...row, attendees: [guest] })?.attendees).toMatchObject([proposed])
  const proposal = { id: 'p', proposed_start: times.start, proposed_end: times.end }
  expect(parseCalendarProposals({ proposals: [proposal] })).toMatchObject([proposed])
})
