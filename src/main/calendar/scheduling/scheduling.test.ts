/*
 * Runs the calendar API's scheduling calls against a test backend and compares both the results
 * and the requests that arrive there. The first tests script single answers or lost connections,
 * to pin down how a failure becomes a code, message and status. The life-like ones follow whole
 * stories, in which a booking page, calendar events and hosts act on the same data, so their steps
 * depend on the order in which they run. The last one switches co-hosting off and plays the guest
 * directly on the server side.
 */
import { expect, test } from 'vitest'
import { openCalendar } from '#local-backend/calendar/calendar-route.ts'
import { cohostAccess } from '#local-backend/calendar/scheduling/cohost-access.ts'
import type { Endpoint } from '#local-backend/router.ts'
import { openCalendarApi } from '#tests/support/open-calendar-api.ts'

const API = '/api/ai-calendar/scheduling'
/**
 * Reading one link counts as an action about hosts in the transport, while listing links does not.
 * The two endpoints therefore stand for the two ways in which a failure is recoded.
 */
const ONE_LINK: Endpoint = `GET ${API}/event-types/{id}`
const LINKS: Endpoint = `GET ${API}/event-types`

const UNAVAILABLE = { code: 'scheduling_api_unavailable', message: 'Scheduling is temporarily unavailable' }
const FAILED = { code: 'scheduling_request_failed', message: 'Scheduling request failed' }
/**
 * The transport finds the code by comparing the whole message, so this text has to equal its key
 * there character by character.
 */
const NOT_PENDING = 'Invitation is no longer pending; ask the owner to invite you again'

test('each failure has a code that the screens know', async () => {
  const { api, answerNext, backend } = await openCalendarApi()
  // Each case contains the server's answer, its HTTP status, the error of a request about hosts, and the error of any
  // other request.
  const cases: [object, number, object, object][] = [
    [
      { status: 1, error_code: 'scheduling_conflict', message: 'Taken' },
      409,
      { code: 'scheduling_conflict', message: 'Scheduling request failed', status: 409 },
      { code: 'scheduling_conflict', message: 'Taken', status: 409 },
    ],
    [
      { status: 1, error: 'odd', message: 'Odd' },
      400,
      { ...FAILED, status: 400 },
      { code: 'scheduling_request_failed', message: 'Odd', status: 400 },
    ],
    [
      { status: 1, error: 'odd', message: 'Odd' },
      503,
      { ...UNAVAILABLE, status: 503 },
      { code: 'scheduling_request_failed', message: 'Odd', status: 503 },
    ],
    [
      { status: 1, message: NOT_PENDING },
      200,
      { code: 'scheduling_invite_not_pending', message: NOT_PENDING, status: 1 },
      { code: undefined, message: NOT_PENDING, status: 1 },
    ],
    [
      { status: 0, message: 'Busy' },
      409,
      { ...FAILED, status: 409 },
      { code: undefined, message: 'Busy', status: 409 },
    ],
    [{ detail: 'Not Found' }, 404, { ...UNAVAILABLE, status: 404 }, { code: undefined, status: 404 }],
  ]
  // The reported status is the HTTP status from 400 upwards, otherwise the one in the answer's
  // body: the case with HTTP 200 and body status 1 ends as 1. The same unknown code 'odd' gives a
  // host request FAILED at 400 but UNAVAILABLE at 503, while the other request keeps the word
  // 'Odd' both times.
  for (const [answer, status, ofHosts, ofOthers] of cases) {
    answerNext(ONE_LINK, answer, status)
    await expect(api.getSchedulingEventType('x')).rejects.toMatchObject(ofHosts)
    answerNext(LINKS, answer, status)
    await expect(api.listSchedulingEventTypes()).rejects.toMatchObject(ofOthers)
  }

  // The client repeats a GET once after a lost connection.
  const drop = (endpoint: Endpoint) =>
    [1, 2].map(() => backend.faults.plan(endpoint, { drop: 'before-effect' }))
  // Both attempts have to be dropped, because the repeated GET would otherwise get through. With
  // no answer the HTTP status stays 0, which a request about hosts reports as unavailable.
  drop(ONE_LINK)
  await expect(api.getSchedulingEventType('x')).rejects.toMatchObject(UNAVAILABLE)
  drop(LINKS)
  await expect(api.listSchedulingEventTypes()).rejects.toMatchObject({ code: 'scheduling_request_failed' })
  // The header tells the server which co-host features the client understands. Header names arrive
  // in lower case here, although the client writes them with capitals.
  expect(backend.requests.to(LINKS)[0]?.headers['x-scheduling-capabilities']).toBe('cohost-v2')
})

test('an answer that cannot be read is a failure', async () => {
  const { api, answerNext } = await openCalendarApi()
  const hosts: Endpoint = `PUT ${API}/event-types/{id}/hosts/{host}/schedule`
  const schedule = { eventTypeId: 'l', hostKey: 'k', ownerDorovId: 'o', scheduleId: null }
  // Null is a valid schedule id and has to come back as null. Only the missing field, tested
  // below, makes the answer unreadable.
  answerNext(hosts, { data: { availability_schedule_id: null } })
  expect(await api.setSchedulingCohostSchedule(schedule)).toEqual({ scheduleId: null })

  // These errors arise after the request itself has succeeded. They must not pass through the
  // recoding of failures, which does not know this code and would replace it with
  // 'scheduling_request_failed'.
  const invalid = (what: string) => ({
    code: 'scheduling_invalid_response',
    message: `Scheduling returned an invalid ${what}`,
    status: -1,
  })
  answerNext(hosts, { data: {} })
  await expect(api.setSchedulingCohostSchedule(schedule)).rejects.toMatchObject(invalid('schedule result'))
  answerNext(`GET ${API}/cohosting`, { data: {} })
  await expect(api.listSchedulingCohosting()).rejects.toMatchObject(invalid('co-hosting list'))
  answerNext(`DELETE ${API}/cohosting/owners/{owner}/share`, { data: { changed: true } })
  await expect(api.stopSchedulingSharing('o')).rejects.toMatchObject(invalid('stop sharing result'))
  // An id and a name are not enough for a link. This failure has no code and is worded differently
  // from the three above.
  answerNext(`PUT ${API}/event-types/{id}`, { data: { id: 'l', name: 'Call' } })
  await expect(api.updateSchedulingEventType('l', {})).rejects.toMatchObject({
    code: undefined,
    message: 'scheduling event type: invalid response',
  })
})

test('questions and reasons are sent only if there are any', async () => {
  const { api, answerNext, backend } = await openCalendarApi()
  const bookings: Endpoint = `GET ${API}/bookings`
  const one: Endpoint = `DELETE ${API}/bookings/{id}`
  await api.listSchedulingBookings()
  // An empty id counts as no filter and is left out, but a limit of 0 is a real value and must be
  // sent. A plain truthiness check would lose it.
  await api.listSchedulingBookings({ eventTypeId: '', limit: 0 })
  expect(backend.requests.to(bookings).map(({ query }) => String(query))).toEqual(['', 'limit=0'])

  // Reasons are trimmed first, so a single space leaves nothing to send and the parameter is
  // absent. The '&' has to be encoded, or the server would read only 'ill ' as the reason. The
  // slash in 'a/b' likewise has to stay inside one path segment for the request to match this
  // endpoint.
  for (const reason of [' ', ' ill & tired ']) {
    answerNext(one, { status: 0, data: { calendar_sync_failed: true } })
    expect(await api.cancelSchedulingBooking('a/b', reason)).toEqual({ calendarSyncFailed: true })
  }
  expect(backend.requests.to(one).map(({ query }) => query.get('reason'))).toEqual([null, 'ill & tired'])
})

test('a time that somebody books on the page becomes an event, until the booking is cancelled', async () => {
  const { api, backend } = await openCalendarApi({ isLifelike: true })
  // The time is taken, whichever of the user's calendars gets the event.
  const other = (await api.listCalendars()).find(({ isPrimary, canCreate }) => !isPrimary && canCreate)
  // Without such a calendar the id below would fall back to an empty string, and the later check
  // of the event's calendar would prove nothing.
  expect(other).toBeDefined()
  const input = { name: 'Tea & talk', minNoticeHours: 0, calendarId: other?.id ?? '' }
  const link = await api.createSchedulingEventType(input)
  const info = await api.getSchedulingLinkInfo()
  const address = info.links.find(({ eventTypeId }) => eventTypeId === link.id)?.publicUrl ?? ''
  expect(address).toBe(`${info.landingUrl}/tea-talk`)

  // Loads the page anew on each call, so that the checks after booking and after cancelling see
  // the current times.
  const readSlots = async () => {
    const page = await (await fetch(address)).text()
    return [...page.matchAll(/\?start=([^"]+)"/g)].map(([, start]) => start ?? '')
  }
  const start = (await readSlots()).at(-1) ?? ''
  const book = (email: string) =>
    fetch(address, {
      method: 'POST',
      body: new URLSearchParams({ start, name: '<Ada>', email, notes: 'Milk' }),
    })
  expect((await book('ada@example.org')).status).toBe(200)
  // Another guest asks for the same start, so the refusal comes from the time and not from a
  // repeated address.
  expect((await book('grace@example.org')).status).toBe(409)
  expect(await readSlots()).not.toContain(start)

  // Looks only at the minute after the booked start, so it finds the event only while it lies at
  // that time.
  const findEvent = async () => {
    const end = new Date(Date.parse(start) + 60_000).toISOString()
    const { events } = await api.listEvents({ start, end, timezone: 'UTC' })
    return events.find(({ title }) => title === 'Tea & talk: <Ada>')
  }
  const [booking] = await api.listSchedulingBookings({ eventTypeId: link.id, status: 'confirmed' })
  expect(booking).toMatchObject({ startTime: start, inviteeName: '<Ada>', inviteeNotes: 'Milk' })
  const event = await findEvent()
  expect(event).toMatchObject({ calendarId: other?.id })
  const moveTo = (startTime: string, endTime: string) =>
    api.updateEvent({ eventId: event?.id ?? '', platform: event?.source ?? '', startTime, endTime })
  // Moving the event in the calendar has to move the booking with it, which the list filtered by
  // the new day shows.
  await moveTo('2031-03-04T09:00:00Z', '2031-03-04T09:30:00Z')
  const moved = await api.listSchedulingBookings({ eventTypeId: link.id, startAfter: '2031-03-04T00:00:00Z' })
  expect(moved).toMatchObject([{ id: booking?.id, endTime: '2031-03-04T09:30:00.000Z' }])
  // The event goes back before the cancellation. Otherwise the two checks after it would pass even
  // if cancelling did nothing, because the original time would be free and without an event
  // anyway.
  await moveTo(booking?.startTime ?? '', booking?.endTime ?? '')

  expect(await api.cancelSchedulingBooking(booking?.id ?? '', 'Ill')).toEqual({ calendarSyncFailed: false })
  expect(await findEvent()).toBeUndefined()
  expect(await readSlots()).toContain(start)
  expect(await api.listSchedulingBookings({ eventTypeId: link.id })).toMatchObject([
    { status: 'cancelled', cancellationReason: 'Ill' },
  ])
  // Creating, booking, moving and cancelling cause no further request for the link info; the one
  // counted is the explicit call above.
  expect(backend.requests.to(`GET ${API}/link-info`)).toHaveLength(1)
})

test("hosts are added to a link, and the user joins, leaves and shares with other people's links", async () => {
  const { api } = await openCalendarApi({ isLifelike: true })
  const links = await api.listSchedulingEventTypes()
  expect(links.map(({ hosts = [] }) => hosts.map(({ cohost }) => cohost?.cohost_status))).toEqual([
    ['joined'],
    ['joined', 'joined', 'invited'],
    ['joined'],
    ['joined'],
  ])
  const bookings = await api.listSchedulingBookings()
  const isPast = (time: string): boolean => Date.parse(time) < Date.now()
  expect(bookings.map(({ status, startTime }) => [status, isPast(startTime)])).toEqual([
    ['cancelled', true],
    ['confirmed', true],
    ['confirmed', false],
    ['confirmed', false],
  ])
  const id = links[0]?.id ?? ''

  expect(await api.lookupSchedulingCohost(' Stranger@example.org')).toMatchObject({ result: 'other' })
  const row = await api.addSchedulingCohost(id, { email: 'stranger@example.org' })
  const key = row.cohost?.host_key ?? ''
  // The guest's availability cannot be checked until the guest has accepted. Opening the accept
  // address below plays that part.
  await expect(api.setSchedulingCohostCheck(id, key, true)).rejects.toMatchObject({
    code: 'scheduling_consent_not_ready',
  })
  const { url } = await api.getSchedulingCohostInviteLink(id, key)
  expect((await fetch(`${url}/accept`)).status).toBe(200)
  expect((await api.setSchedulingCohostCheck(id, key, false)).cohost).toMatchObject({
    cohost_status: 'joined',
    check_availability: false,
  })
  await expect(api.resendSchedulingCohostInvite(id, key)).rejects.toMatchObject({
    code: 'scheduling_invite_not_pending',
  })
  // This has to run while the added host is still on the link, since the hosts are what prevents
  // the change to a single one.
  await expect(api.updateSchedulingEventType(id, { assignmentMode: 'single' })).rejects.toMatchObject({
    code: 'scheduling_hosts_present',
  })
  expect(await api.removeSchedulingHost(id, key)).toMatchObject({ host_key: key, had_grant: true })

  const [invitation] = (await api.listSchedulingHostInvites()).filter(({ status }) => status === 'pending')
  await api.respondSchedulingHostInvite(invitation?.id ?? '', 'accepted')
  const ownerId = invitation?.owner_dorov_id ?? ''
  const readOwn = async () =>
    (await api.listSchedulingCohosting()).find(({ owner }) => owner.dorovId === ownerId)
  expect(await readOwn()).toMatchObject({ sharesAvailability: true })
  // Sharing ends but the membership stays, so the entry is still listed afterwards and sharing can
  // be resumed.
  expect(await api.stopSchedulingSharing(ownerId)).toEqual({ changed: true, rowsUpdated: 1 })
  expect(await readOwn()).toMatchObject({ sharesAvailability: false })
  expect(await api.reshareSchedulingAvailability(ownerId)).toEqual({ changed: true, rowsUpdated: 1 })

  const membership = { ownerDorovId: ownerId, eventTypeId: invitation?.event_type_id ?? '' }
  // Leaving names the invitation by its time. One that does not match is refused as a conflict,
  // and the membership remains for the next call to end.
  await expect(
    api.leaveSchedulingCohost({ ...membership, invitedAt: '2020-01-01T00:00:00Z' }),
  ).rejects.toMatchObject({ code: 'scheduling_conflict' })
  await api.leaveSchedulingCohost({ ...membership, invitedAt: invitation?.invited_at ?? '' })
  expect(await readOwn()).toBeUndefined()
})

test('without co-hosts, everybody who has to take part accepts before the link is published', async () => {
  const { api, backend } = await openCalendarApi()
  // Opens the server's calendar on the same store, so the test can answer as the invited guest,
  // for whom the user's API has no call here.
  const { scheduling } = await openCalendar(backend.store)
  backend.store.of(cohostAccess).isEnabled = false
  const { id } = await api.createSchedulingEventType({
    name: 'Panel',
    assignmentMode: 'collective',
    status: 'inactive',
  })
  const ada = { email: 'ada@guest.example', role: 'required' } as const
  const publish = () => api.updateSchedulingEventType(id, { status: 'active' })
  const readHosts = async () => (await api.getSchedulingEventType(id)).hosts

  const first = await api.inviteSchedulingHost(id, ada)
  expect(first).toMatchObject({ status: 'pending', responded_at: null })
  // The owner comes first and counts as accepted from the start; the guest follows, which is why
  // index 1 is read below.
  expect(await readHosts()).toMatchObject([{ role: 'required', status: 'accepted' }, { status: 'pending' }])
  await expect(publish()).rejects.toMatchObject({ code: 'scheduling_consent_not_ready' })
  // A pending invitation blocks a second one to the same address. After the guest declines, a new
  // one is allowed, and its own id has to be used to accept it.
  await expect(api.inviteSchedulingHost(id, ada)).rejects.toMatchObject({ code: 'scheduling_conflict' })

  scheduling.takeHostStep(first.id, 'decline')
  expect((await readHosts())?.[1]?.status).toBe('declined')
  const second = await api.inviteSchedulingHost(id, ada)
  scheduling.takeHostStep(second.id, 'accept')
  expect(await publish()).toMatchObject({ status: 'active' })

  // Two entries remain although the guest was invited twice, so the declined invitation does not
  // stay beside the accepted one.
  expect((await readHosts())?.map(({ cohost }) => cohost)).toEqual([undefined, undefined])
  const gone = { code: 'scheduling_cohost_v2_disabled' }
  await expect(api.listSchedulingCohosting()).rejects.toMatchObject(gone)
  await expect(api.addSchedulingCohost(id, { email: 'bo@guest.example' })).rejects.toMatchObject(gone)
})
