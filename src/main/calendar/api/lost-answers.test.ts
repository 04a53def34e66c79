/*
 * Checks what the calendar calls make of a request whose answer never arrives. The local backend
 * can drop a request before it takes effect or drop the answer afterwards, and the client cannot
 * tell these two cases apart by itself. Each test plans such a fault just before the call it is
 * meant for, then looks at the outcome, at the number of requests and partly at the reads used to
 * find out what happened. Most of the setup goes through the same API, so ids and etags are those
 * the backend has given out.
 */
import { expect, test } from 'vitest'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import type { Endpoint } from '#local-backend/router.ts'
import { SAMPLE_FEED } from '#local-backend/sample/calendars/sources.ts'
import type { UpdateEventParams } from '#shared/types/calendar-event.ts'
import { openCalendarApi } from '#tests/support/open-calendar-api.ts'

const API = '/api/ai-calendar'

// Creates one item of each kind that can be deleted, then deletes each of them with a lost answer.
test('a deleted event is gone, even if the answer was lost and the request was sent again', async () => {
  const { api, backend } = await openCalendarApi()
  const accountEmail = backend.store.of(mailboxes).of('gmail').owner.address
  const meeting = { startTime: '2031-03-04T09:00:00Z', endTime: '2031-03-04T10:00:00Z', timezone: 'UTC' }
  const { permission } = await api.shareCalendar({ email: 'ada@x.example', role: 'read', accountEmail })
  const { eventId = '' } = await api.createEvent({ ...meeting, platform: 'google', title: 'Call' })
  const { sourceId } = await api.connectCalendarSource({
    kind: 'ics',
    url: `https://${SAMPLE_FEED.host}${SAMPLE_FEED.path}`,
    displayName: null,
    username: null,
    password: null,
    providerId: null,
  })
  const link = await api.createSchedulingEventType({ name: 'Tea' })
  const schedule = await api.createSchedulingSchedule({ name: 'Summer' })

  const share = { permissionId: permission.id, accountEmail }
  // Pairs each endpoint with the call that uses it, so that the fault and the count of requests
  // below apply to the right deletion.
  const deletions: [Endpoint, () => Promise<unknown>][] = [
    [`DELETE ${API}/sharing/permissions/{id}`, () => api.revokeSharingPermission(share)],
    [`DELETE ${API}/events/{id}`, () => api.deleteEvent({ eventId, platform: 'google' })],
    [`DELETE ${API}/sources/{id}`, () => api.deleteCalendarSource(sourceId)],
    [`DELETE ${API}/scheduling/event-types/{id}`, () => api.deleteSchedulingEventType(link.id)],
    [`DELETE ${API}/scheduling/schedules/{id}`, () => api.deleteSchedulingSchedule(schedule.id)],
  ]
  for (const [endpoint, remove] of deletions) {
    // The backend deletes the item, but the client sees a failed connection and sends the request
    // again.
    backend.faults.plan(endpoint, { drop: 'after-effect' })
    await remove()
    // The second request finds nothing left to delete. The call has to take that as success,
    // because its own first request did the work.
    expect(backend.requests.to(endpoint)).toHaveLength(2)
    // A new request no longer finds it.
    await expect(remove()).rejects.toMatchObject({ code: expect.stringMatching(/not_found$/) })
  }
})

// A cancellation is not repeated. Instead, the client reads the event afterwards: if it is
// cancelled, the call succeeds, and if it still takes place, the call fails.
test.for(['before-effect', 'after-effect'] as const)(
  'the cancellation of a meeting is sent once, and the event shows whether a lost one has worked (%s)',
  async drop => {
    const { api, backend } = await openCalendarApi()
    const times = { startTime: '2031-03-04T09:00:00Z', endTime: '2031-03-04T10:00:00Z', timezone: 'UTC' }
    const attendees = ['ada@x.example']
    const { eventId = '' } = await api.createEvent({ ...times, platform: 'google', title: 'Call', attendees })
    const cancel = `POST ${API}/events/{id}/cancel` as const
    backend.faults.plan(cancel, { drop })
    const meeting = { eventId, platform: 'google', calendarId: 'primary' }
    const cancelling = api.deleteEvent({ ...meeting, deleteMode: 'cancel-for-all' })
    // Exactly one of the two cases may succeed. With 'before-effect' the meeting still stands, and
    // a success would mislead the user.
    if (drop === 'after-effect') await cancelling
    else await expect(cancelling).rejects.toThrow()
    expect(backend.requests.to(cancel)).toHaveLength(1)
    // The server's own copy can lack a meeting that still takes place.
    expect(backend.requests.to(`GET ${API}/events/{id}`).map(({ query }) => String(query))).toEqual([
      'platform=google&refresh_provider=true&calendar_id=primary',
    ])
  },
)

// Both modes leave the event with the status 'cancelled' in these cases, but that status does not
// always prove that this request caused it. The third value says whether the call may count it as
// its own success.
test.for([
  ['google', 'cancel-for-all', true],
  ['outlook', 'cancel-for-all', true],
  ['google', 'remove-from-mine', true],
  // The organiser may have cancelled it before.
  ['outlook', 'remove-from-mine', false],
] as const)(
  'a meeting that %s returns as cancelled after a lost answer to "%s" counts as removed: %s',
  async ([platform, deleteMode, isRemoved]) => {
    const { api, backend, answerNext } = await openCalendarApi()
    const times = { start_time: '2031-03-04T09:00:00Z', end_time: '2031-03-04T10:00:00Z' }
    const path = deleteMode === 'cancel-for-all' ? 'cancel' : 'remove-from-my-calendar'
    // The request never takes effect, so the planted read below is all the client has to judge by.
    backend.faults.plan(`POST ${API}/events/{id}/${path}`, { drop: 'before-effect' })
    const data = { id: 'call', title: 'Call', status: 'cancelled', ...times }
    // The backend has no event 'call'. This answer stands for the state that the client finds when
    // it checks.
    answerNext(`GET ${API}/events/{id}`, { status: 0, data })
    const deletion = api.deleteEvent({ eventId: 'call', platform, deleteMode })
    // If the cancelled status proves nothing, the network error of the lost request is what the
    // caller gets.
    if (isRemoved) await deletion
    else await expect(deletion).rejects.toMatchObject({ code: 'ENETWORK' })
  },
)

// Goes through several changes of one event in a row, so each step builds on the state and the
// etag left by the one before.
test('a change whose answer was lost has worked, unless somebody else has changed the event', async () => {
  const { api, backend } = await openCalendarApi()
  const change = `PUT ${API}/events/{id}` as const
  const times = { startTime: '2031-03-04T09:00:00Z', endTime: '2031-03-04T10:00:00Z', timezone: 'UTC' }
  const created = await api.createEvent({ ...times, platform: 'google', title: 'Call' })
  const event = { eventId: created.eventId ?? '', platform: 'google' }
  const later = { ...times, startTime: '2031-03-04T09:30:00Z' }

  backend.faults.plan(change, { drop: 'after-effect' })
  // The etag is that of the event before the move. The first request already changes the event, so
  // the repeated one arrives with an outdated etag and must still count as a success.
  const moved = await api.updateEvent({ ...event, ...later, etag: created.event?.etag })
  expect(moved.event?.startTime).toBe('2031-03-04T09:30:00.000Z')
  // One request whose answer was lost, and one repetition.
  expect(backend.requests.to(change)).toHaveLength(2)

  const guests = `PATCH ${API}/events/{id}` as const
  // Changes of guests go by PATCH and are sent once. The first attempt is lost before it takes
  // effect and fails; the second takes effect and is confirmed by a read.
  const attendeeChanges = { add: ['ada@x.example'], remove: [] }
  backend.faults.plan(guests, { drop: 'before-effect' })
  await expect(api.updateEvent({ ...event, attendeeChanges })).rejects.toThrow()
  backend.faults.plan(guests, { drop: 'after-effect' })
  const invited = await api.updateEvent({ ...event, attendeeChanges })
  expect(invited.event?.attendees).toMatchObject([{ email: 'ada@x.example' }])
  // Two calls made two requests, so neither of them was repeated.
  expect(backend.requests.to(guests)).toHaveLength(2)
  // The server's own copy can be older than the change.
  const reads = backend.requests.to(`GET ${API}/events/{id}`)
  // One read belongs to the move and one to each of the two changes of guests.
  expect(reads.map(({ query }) => query.get('refresh_provider'))).toEqual(['true', 'true', 'true'])

  // An online meeting is first added and then removed. A check that looked just for the presence
  // of a meeting would fail in the second round.
  for (const addOnlineMeeting of [true, false]) {
    backend.faults.plan(change, { drop: 'after-effect' })
    // The earlier changes have outdated the etag, so each round fetches the current one.
    const present = await api.getEvent({ eventId: event.eventId, platform: 'google' })
    const { event: changed } = await api.updateEvent({ ...event, etag: present?.etag, addOnlineMeeting })
    expect(changed?.meetingInfo !== undefined).toBe(addOnlineMeeting)
  }

  // Stands for a change by somebody else: it is saved without the etag that the next call still
  // holds.
  await api.updateEvent({ ...event, title: 'Their call' })
  backend.faults.plan(change, { drop: 'before-effect' })
  const stale = { ...event, etag: moved.event?.etag }
  // The first request never arrives, and the repeated one meets a newer event. Its title is 'Their
  // call' and not 'Our call', so the change cannot have worked and the conflict is real.
  await expect(api.updateEvent({ ...stale, title: 'Our call' })).rejects.toMatchObject({ code: 'conflict' })
})

// The series covers 4, 5 and 6 March, and the change starts from the second date. As the dates get
// new ids, the client cannot confirm the move by simply reading the old id again.
test.for(['following', 'all'] as const)(
  'a move of %s dates of a series whose answer was lost has worked, although they have other ids now',
  async editScope => {
    const { api, backend } = await openCalendarApi()
    const times = { startTime: '2031-03-04T09:00:00Z', endTime: '2031-03-04T10:00:00Z', timezone: 'UTC' }
    const recurrence = { frequency: 'daily', interval: 1, count: 3 } as const
    await api.createEvent({ ...times, platform: 'google', title: 'Call', recurrence })
    const window = { start: '2031-03-04T00:00:00Z', end: '2031-03-08T00:00:00Z', timezone: 'UTC' }
    // Cuts the day and the time out of the start, so '2031-03-04T09:00:00.000Z' becomes
    // '04T09:00'.
    const listTimes = async () =>
      (await api.listEvents(window)).events.map(event => event.startTime.slice(8, 16))
    const second = (await api.listEvents(window)).events[1]
    const event = { eventId: second?.id ?? '', etag: second?.etag, platform: 'google', editScope }

    backend.faults.plan(`PUT ${API}/events/{id}`, { drop: 'after-effect' })
    await api.updateEvent({
      ...event,
      startTime: '2031-03-05T12:00:00Z',
      endTime: '2031-03-05T13:00:00Z',
      timezone: 'UTC',
    })
    // With 'following' the first date keeps 09:00. With 'all' it moves to 12:00 too, but stays on
    // its own day.
    expect(await listTimes()).toEqual([editScope === 'all' ? '04T12:00' : '04T09:00', '05T12:00', '06T12:00'])
  },
)

// The two kinds of request recover in different ways, so the same outcome is checked for both.
test.for([
  ['PUT', { title: 'Talk' }],
  // This request is sent only once.
  ['PATCH', { attendeeChanges: { add: ['ada@x.example'], remove: [] } }],
] as const)(
  'another change of the following dates of a series has also worked if its answer was lost (%s)',
  async ([method, change]) => {
    const { api, backend } = await openCalendarApi()
    const times = { startTime: '2031-03-04T09:00:00Z', endTime: '2031-03-04T10:00:00Z', timezone: 'UTC' }
    const recurrence = { frequency: 'daily', interval: 1, count: 3 } as const
    await api.createEvent({ ...times, platform: 'google', title: 'Call', recurrence })
    const window = { start: '2031-03-04T00:00:00Z', end: '2031-03-08T00:00:00Z', timezone: 'UTC' }
    // Takes the second date. If there is none, the default value makes the test fail here and not
    // later with an unclear error.
    const [, second = expect.unreachable()] = (await api.listEvents(window)).events
    const event = {
      eventId: second.id,
      etag: second.etag,
      platform: 'google',
      editScope: 'following',
    } as const

    backend.faults.plan(`${method} ${API}/events/{id}`, { drop: 'after-effect' })
    await api.updateEvent({ ...event, ...change })
    const { events } = await api.listEvents(window)
    // One check serves both rows of the table: a date counts as changed if it has the new title or
    // a guest.
    const isChanged = events.map(({ title, attendees = [] }) => title === 'Talk' || attendees.length > 0)
    // The first date lies before the chosen one and must stay as it was.
    expect(isChanged).toEqual([false, true, true])
  },
)

// Each row is a change that the client must recognise in the event after its answer was lost. They
// include a removed colour, a switch to whole days, a new recurrence, formatted text and two
// fields at once.
test.for<Partial<UpdateEventParams>>([
  { colorId: '3' },
  { colorId: '' },
  { guestPermissions: { guestsCanModify: true } },
  { isAllDay: true, startTime: '2031-03-04', endTime: '2031-03-05', timezone: 'Europe/Berlin' },
  { recurrence: { frequency: 'daily', interval: 1, count: 3 } },
  { description: '<p>Hello</p>', descriptionContentType: 'html' },
  { title: 'Talk', reminder: { mode: 'custom', minutesBefore: 30 } },
])('a change whose answer was lost is no conflict with itself: %j', async change => {
  const { api, backend } = await openCalendarApi()
  const times = { startTime: '2031-03-04T09:00:00Z', endTime: '2031-03-04T10:00:00Z', timezone: 'UTC' }
  // The event starts with the colour '5', so both '3' and the empty colour are real changes.
  const call = { ...times, platform: 'google', title: 'Call', colorId: '5' }
  const { eventId = '', event } = await api.createEvent(call)
  const put = `PUT ${API}/events/{id}` as const
  backend.faults.plan(put, { drop: 'after-effect' })
  // The repeated request carries the etag from before the change. The call would reject with a
  // conflict if the client did not recognise its own change.
  await api.updateEvent({ eventId, platform: 'google', etag: event?.etag, ...change })
  expect(backend.requests.to(put)).toHaveLength(2)
})

test('a change that arrived before the network was lost does not conflict with itself when the user saves again', async () => {
  const { api, backend } = await openCalendarApi()
  const times = { startTime: '2031-03-04T09:00:00Z', endTime: '2031-03-04T10:00:00Z', timezone: 'UTC' }
  const { eventId = '', event } = await api.createEvent({ ...times, platform: 'google', title: 'Call' })
  // Both later attempts use the etag from the creation, like a form that has stayed open.
  const save = (title: string) => api.updateEvent({ eventId, platform: 'google', etag: event?.etag, title })
  // The faults are used in this order: the first request changes the event but its answer is lost,
  // and the repeated one does not arrive.
  backend.faults.plan(`PUT ${API}/events/{id}`, { drop: 'after-effect' })
  backend.faults.plan(`PUT ${API}/events/{id}`, { drop: 'before-effect' })
  // The reads are lost as well, so the client cannot find out whether the change has worked and
  // reports the network error.
  backend.faults.plan(`GET ${API}/events/{id}`, { drop: 'before-effect' }, 2)
  await expect(save('Talk')).rejects.toMatchObject({ code: 'ENETWORK' })
  // The event already has the title 'Talk', so the outdated etag is no reason to refuse the second
  // attempt.
  expect((await save('Talk')).event?.title).toBe('Talk')
  // With the same outdated etag, 'Tea' differs from the title that the event has now, so this is a
  // conflict.
  await expect(save('Tea')).rejects.toMatchObject({ code: 'conflict' })
})

// The second date gets the title 'Talk' on its own, which outdates its etag. The same change for
// all dates then meets a conflict, and the matching title of this one date must not hide it, as
// the others are still called 'Call'.
test('a change of all dates does not count as saved because one of them already has it', async () => {
  const { api } = await openCalendarApi()
  const times = { startTime: '2031-03-04T09:00:00Z', endTime: '2031-03-04T10:00:00Z', timezone: 'UTC' }
  const recurrence = { frequency: 'daily', interval: 1, count: 3 } as const
  await api.createEvent({ ...times, platform: 'google', title: 'Call', recurrence })
  const window = { start: '2031-03-04T00:00:00Z', end: '2031-03-08T00:00:00Z', timezone: 'UTC' }
  const [, second = expect.unreachable()] = (await api.listEvents(window)).events
  const change = { eventId: second.id, etag: second.etag, platform: 'google', title: 'Talk' }
  await api.updateEvent(change)
  await expect(api.updateEvent({ ...change, editScope: 'all' })).rejects.toMatchObject({ code: 'conflict' })
})
