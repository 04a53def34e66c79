/*
 * Checks the requests that the calendar API sends for creating, changing, deleting and forwarding
 * events, and how it reads the answers. A test sets the backend's next answer for an endpoint,
 * calls the API, and compares the recorded query and body, or the result or error. Most cases are
 * table rows that hold just the difference from a common base. The last table calls the two
 * recurrence helpers directly, without a request.
 */
import { expect, test } from 'vitest'
import type { Endpoint } from '#local-backend/router.ts'
import type {
  CreateEventParams,
  DeleteEventParams,
  RecurrenceRule,
  UpdateEventParams,
} from '#shared/types/calendar-event.ts'
import { openCalendarApi } from '#tests/support/open-calendar-api.ts'
import { _recurrenceBody, _recurrenceLogValue } from './event-wire-form.ts'

const CREATE = 'POST /api/ai-calendar/events'
const EVENT = '/api/ai-calendar/events/{id}'

/**
 * One API and one backend serve all tests in the file, so recorded requests pile up. A test
 * therefore has to set its answer before its own call and look at the latest request.
 */
const opened = await openCalendarApi()
const { api, answerNext, backend } = opened

/** Returns the query and the body of the request. Neither of them can contain undefined. */
const sent = async (endpoint: Endpoint, request: () => Promise<unknown>, answer: object = { status: 0 }) => {
  answerNext(endpoint, answer)
  await request()
  // Earlier rows may have used the same endpoint, so the last request is the one that belongs to
  // this call.
  const last = backend.requests.to(endpoint).at(-1)
  // An empty body is reported as undefined, which keeps a request without a body apart from one
  // that sends {}. If nothing reached the endpoint, the query is {} and the body undefined.
  return { query: Object.fromEntries(last?.query ?? []), body: last?.body.length ? last.json() : undefined }
}

/**
 * The body of a new event for which nothing but the platform is given. The nulls, the empty list
 * and the false values are really sent, so removing one from the request breaks every row of the
 * next table.
 */
const LEAST = {
  calendar_id: 'primary',
  platform: 'google',
  title: '',
  description: null,
  location: null,
  start_time: null,
  end_time: null,
  timezone: 'UTC',
  is_all_day: false,
  attendees: [],
  account_email: null,
  recurrence: null,
  add_online_meeting: false,
  draft_id: null,
}

// Each row holds the parameters and the fields that differ from LEAST. One optional guest turns
// the whole list into objects, while a list without any stays plain addresses. In the last row the
// out-of-office settings vanish, because the event type is not out_of_office.
test.each<[Omit<CreateEventParams, 'platform'>, object]>([
  [{ colorId: '', onlineMeetingProvider: '' }, {}],
  [
    { description: '', notifyAttendees: false, colorId: '3', guestPermissions: { guestsCanModify: false } },
    { description: '', send_updates: 'none', color_id: '3', guests_can_modify: false },
  ],
  [{ attendees: ['a@x', { email: 'b@x', optional: false }] }, { attendees: ['a@x', 'b@x'] }],
  [
    { attendees: ['a@x', { email: 'b@x', optional: true }] },
    {
      attendees: [
        { email: 'a@x', optional: false },
        { email: 'b@x', optional: true },
      ],
    },
  ],
  [
    { eventType: 'out_of_office', oooDeclineMessage: ' Away ', oooAllDay: true },
    { event_type: 'out_of_office', all_day: true, ooo_auto_decline: 'none', ooo_decline_message: 'Away' },
  ],
  [{ oooAutoDecline: 'all', oooDeclineMessage: 'Away', recurrence: 'weekly' }, { recurrence: 'weekly' }],
])('a new event with %j', async (params, body) => {
  const { body: given } = await sent(CREATE, () => api.createEvent({ platform: 'google', ...params }))
  // The strict comparison also fails on an additional field, which is what proves that empty
  // values such as colorId '' are left out.
  expect(given).toStrictEqual({ ...LEAST, ...body })
})

// A row gives the expected method, the change, the body and any query fields beyond the defaults.
// Empty text is sent, whereas a null description is not. The casts let values through that the
// types forbid: 7 minutes falls back to the default reminder, and 'maybe' is dropped, which leaves
// no out-of-office field and therefore PUT.
test.each<[method: 'PUT' | 'PATCH', Partial<UpdateEventParams>, body: object, query?: object]>([
  ['PUT', { reminder: { mode: 'none' } }, { reminder: { mode: 'none' } }],
  ['PUT', { reminder: { mode: 'custom', minutesBefore: 7 as 5 } }, { reminder: { mode: 'default' } }],
  [
    'PUT',
    { title: '', description: '', location: '', attendees: [], colorId: null, recurrence: null },
    { title: '', description: '', location: '', attendees: [], color_id: '', recurrence: null },
  ],
  [
    'PUT',
    {
      description: null,
      location: undefined,
      isAllDay: null,
      attendeeChanges: undefined,
      recurrence: undefined,
    },
    {},
  ],
  [
    'PUT',
    { notifyAttendees: false, editScope: 'all', addOnlineMeeting: false, descriptionContentType: 'html' },
    { add_online_meeting: false },
    { edit_scope: 'all', send_updates: 'none' },
  ],
  [
    'PATCH',
    { attendeeChanges: { add: [{ email: 'b@x', optional: true }], remove: ['a@x'] } },
    { attendee_changes: { add: [{ email: 'b@x', optional: true }], remove: ['a@x'] } },
  ],
  ['PATCH', { oooDeclineMessage: '  ' }, { ooo_decline_message: null }],
  ['PATCH', { oooAllDay: false }, { all_day: false }],
  ['PUT', { oooAutoDecline: 'maybe' as 'all' }, {}],
] as const)('a change goes out by %s with only what it holds: %j', async (method, change, body, query) => {
  const update = () => api.updateEvent({ eventId: 'e', platform: 'google', ...change } as UpdateEventParams)
  // The method is part of the endpoint, so a change sent by the other method is not found here and
  // the comparison fails.
  expect(await sent(`${method} ${EVENT}`, update)).toStrictEqual({
    query: { platform: 'google', edit_scope: 'single', ...query },
    body,
  })
})

test('a refused change fails before its answer is read, and an unreadable event does not make it fail', async () => {
  const guests = { eventId: 'e', platform: 'google', attendeeChanges: { add: [], remove: ['a@x'] } }
  // The body says conflict in both rounds, yet the expected code follows from the HTTP status
  // alone: 405 for a change of guests is unsupported, and 409 is a general provider error.
  for (const [status, code] of [
    [405, 'attendee_changes_unsupported'],
    [409, 'provider_error'],
  ] as const) {
    answerNext(`PATCH ${EVENT}`, { status: 7, error_code: 'conflict' }, status)
    const message = `Calendar update failed (HTTP ${status})`
    await expect(api.updateEvent(guests)).rejects.toMatchObject({ message, status, code })
  }
  const move = { eventId: 'e', platform: 'google', title: 'New' }
  // No error status is set here, so the refusal is found in the body, and its own status 7 and
  // code reach the caller.
  answerNext(`PUT ${EVENT}`, { status: 7, error_code: 'conflict', message: 'Changed meanwhile' })
  await expect(api.updateEvent(move)).rejects.toMatchObject({ status: 7, code: 'conflict' })
  // The event has nothing but an id and cannot be parsed, so the result has no event key. The
  // missing event_id becomes '', and the empty html_link gives way to web_link.
  answerNext(`PUT ${EVENT}`, {
    status: 0,
    data: { event: { id: 'e' }, html_link: '', web_link: 'https://w' },
  })
  expect(await api.updateEvent(move)).toStrictEqual({ eventId: '', htmlLink: 'https://w' })
})

/**
 * Fills the optional fields together, so that the rows below show which of them each way of
 * deleting passes on and which it leaves out.
 */
const whole = {
  calendarId: 'team',
  etag: 'v1',
  accountEmail: 'a@x',
  comment: ' Sorry ',
  notifyAttendees: true,
}

// The etag travels in the query of a plain DELETE, but in the body of the other two requests, and
// there for caldav alone. The comment and the mail setting appear only when a meeting is cancelled
// for all. Removing from one's own calendar sends a scope for caldav only.
test.each<[Endpoint, Partial<DeleteEventParams>, query: object, body?: object]>([
  [`DELETE ${EVENT}`, {}, { platform: 'google', delete_scope: 'single' }],
  [
    `DELETE ${EVENT}`,
    { ...whole, deleteScope: 'all' },
    { platform: 'google', delete_scope: 'all', calendar_id: 'team', account_email: 'a@x', etag: 'v1' },
  ],
  [`POST ${EVENT}/cancel`, { deleteMode: 'cancel-for-all' }, { platform: 'google' }, { scope: 'single' }],
  [
    `POST ${EVENT}/cancel`,
    { ...whole, deleteMode: 'cancel-for-all' },
    { platform: 'google' },
    { scope: 'single', calendar_id: 'team', account_email: 'a@x', send_updates: 'all', comment: 'Sorry' },
  ],
  [
    `POST ${EVENT}/cancel`,
    { platform: 'caldav', deleteMode: 'cancel-for-all', etag: 'v1' },
    { platform: 'caldav' },
    { scope: 'single', etag: 'v1' },
  ],
  [
    `POST ${EVENT}/remove-from-my-calendar`,
    { ...whole, deleteMode: 'remove-from-mine' },
    { platform: 'google' },
    { platform: 'google', calendar_id: 'team', account_email: 'a@x' },
  ],
  [
    `POST ${EVENT}/remove-from-my-calendar`,
    { platform: 'caldav', deleteMode: 'remove-from-mine', deleteScope: 'following', etag: 'v1' },
    { platform: 'caldav' },
    { platform: 'caldav', scope: 'following', etag: 'v1' },
  ],
])('%s for %j', async (endpoint, params, query, body) => {
  const remove = () => api.deleteEvent({ eventId: 'e', platform: 'google', ...params })
  // A DELETE carries everything in its query, so its rows have no fourth entry and the body must
  // be undefined.
  expect(await sent(endpoint, remove)).toStrictEqual({ query, body })
})

test('a refused deletion is a failure, whatever form the refusal has', async () => {
  // The first refusal has a status and an error in the body, the second only a detail text. Both
  // must reject, or a deletion that did not happen would pass as done.
  for (const [answer, status] of [
    [{ status: 1, error: 'not_organizer' }, 403],
    [{ detail: 'Not yours' }, 403],
  ] as const) {
    answerNext(`DELETE ${EVENT}`, answer, status)
    await expect(api.deleteEvent({ eventId: 'e', platform: 'google' })).rejects.toThrow('deleteEvent failed')
  }
})

test('forwarding returns its result', async () => {
  const FORWARD = `POST ${EVENT}/forward` as const
  const forward = (inPlace?: { scope: 'all'; calendarId: null }) =>
    api.forwardEvent({
      eventId: 'e',
      platform: 'google',
      recipients: ['a@x'],
      accountEmail: 'me@x',
      ...(inPlace && { inPlace }),
    })
  const { body } = await sent(FORWARD, () => forward({ scope: 'all', calendarId: null }))
  // The null calendarId is left out, and the address of the sender goes out as from_account.
  expect(body).toStrictEqual({ recipients: [{ email: 'a@x' }], from_account: 'me@x', scope: 'all' })
  answerNext(FORWARD, { data: { event_id: 'copy', effect: 'attendees_added' } })
  expect(await forward()).toStrictEqual({ eventId: 'copy', htmlLink: '', forwardEffect: 'attendees_added' })
  // A refusal without message, status or code gets the fallbacks: the name of the action, -1 and
  // provider_error.
  answerNext(FORWARD, { success: false })
  await expect(forward()).rejects.toMatchObject({
    message: 'forwardEvent failed',
    status: -1,
    code: 'provider_error',
  })
})

const rule = (fields: Partial<RecurrenceRule>): RecurrenceRule => ({
  frequency: 'weekly',
  interval: 1,
  ...fields,
})

test.each<[RecurrenceRule, object, logged: string]>([
  [rule({ interval: 0, weekdays: [] }), {}, 'weekly/0'],
  [
    rule({ weekdays: ['MO', 'WE'], until: '2024-09-01' }),
    { weekdays: ['MO', 'WE'], until: '2024-09-01' },
    'weekly/1/MO,WE/until',
  ],
  [rule({ frequency: 'monthly', weekdays: ['MO', 'WE'], index: 'first' }), {}, 'monthly/1/MO,WE'],
  [
    rule({ frequency: 'yearly', weekdays: ['FR'], index: 'last' }),
    { weekdays: ['FR'], index: 'last' },
    'yearly/1/FR',
  ],
  [rule({ count: 2.7, until: '2024-09-01' }), { count: 2 }, 'weekly/1/until'],
  [rule({ count: 0, until: '2024-09-01' }), { until: '2024-09-01' }, 'weekly/1/until'],
])('the rule %j', (given, body, logged) => {
  expect(_recurrenceBody(given)).toStrictEqual({ frequency: given.frequency, interval: 1, ...body })
  expect(_recurrenceLogValue(given)).toBe(logged)
})
