/*
 * Confirms calendar cards through the handler that the page calls, and checks both its answer and
 * the requests that reach a local backend. A confirmation passes through `dispatch` and a real
 * `CalendarService` before it becomes a request. Each test builds this chain with `openCard`.
 * Tests that change, forward or delete create an event first, because they need the id that the
 * backend has given it.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import type { Endpoint } from '#local-backend/router.ts'
import { nativeAgentHandlers } from '#main/app/bridge/agent/native-agent-handlers.ts'
import { CalendarService } from '#main/calendar/calendar-service.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import type { QorcalConfirmPayload } from '#shared/types/calendar-confirm.ts'
import { openCalendarApi } from '#tests/support/open-calendar-api.ts'
import { calendarActionOperations } from './calendar-actions.ts'
import type { NativeAgentService } from './turns/turn-service.ts'

const CREATE: Endpoint = 'POST /api/ai-calendar/events'
const UPDATE: Endpoint = 'PUT /api/ai-calendar/events/{id}'
const FORWARD: Endpoint = 'POST /api/ai-calendar/events/{id}/forward'

const NEW_EVENT: QorcalConfirmPayload = {
  action: 'create',
  platform: 'Google',
  title: 'Lunch',
  location: 'Garden',
  startTime: '2024-05-06T12:00:00',
  endTime: '2024-05-06T13:00:00',
  timezone: 'Asia/Tokyo',
  addOnlineMeeting: true,
  colorId: '3',
  draftId: 'qorcal-1',
}

/** Opens the page's connection to the local backend. No events are stored on the device. */
const openCard = async () => {
  const { api, backend } = await openCalendarApi()
  // An object and not a plain boolean: `userInfo` reads it again at each forward, so a test can
  // switch the feature after the handlers exist.
  const gate = { isInPlace: true }
  const calendarActions = {
    calendarService: new CalendarService({
      api,
      getCache: () => null,
      waitForMailbox: async () => {},
      sendToAllWindows() {},
    }),
    userInfo: { isCalendarForwardInPlaceEnabled: () => gate.isInPlace },
  }
  const handlers = nativeAgentHandlers({
    nativeAgentService: {} as NativeAgentService,
    nativeAgentHomeService: calendarActionOperations({ calendarActions }),
    auth: { getSession: () => null },
  })
  const confirm = (request: QorcalConfirmPayload) => handlers.calendarConfirm({} as PlatformWindow, request)
  // For steps that must succeed. A refusal is thrown with its message, so the test stops there and
  // not at a missing `eventId` later. Tests that expect a refusal use `confirm`.
  const confirmed = async (request: QorcalConfirmPayload) => {
    const answer = await confirm(request)
    if (!answer.success) throw new Error(answer.error.message)
    return answer.data
  }
  return { backend, confirm, confirmed, gate }
}

test('an event whose answer was lost is created only once when the user confirms it again', async () => {
  const { backend, confirm, confirmed } = await openCard()
  // The backend carries out the creation and loses only the answer. The first confirmation
  // therefore fails although the event exists.
  backend.faults.plan(CREATE, { drop: 'after-effect' })
  expect(await confirm(NEW_EVENT)).toMatchObject({ success: false })
  const { eventId } = await confirmed(NEW_EVENT)
  expect(await confirmed(NEW_EVENT)).toMatchObject({ eventId, event: { title: 'Lunch' } })
  // Only `draftId` differs here, and a second event appears. So the draft is what makes a
  // confirmation a repetition, not an equal title or time.
  expect((await confirmed({ ...NEW_EVENT, draftId: 'qorcal-2' })).eventId).not.toBe(eventId)
})

test('a change keeps fields that it does not name, and clears those that are empty', async () => {
  const { backend, confirmed } = await openCard()
  const { eventId, event } = await confirmed(NEW_EVENT)
  const change = { action: 'modify', platform: 'google', eventId, title: undefined } as const
  // Takes the last request, because the earlier changes of the same test are recorded too.
  const bodyOf = async (fields: Partial<QorcalConfirmPayload>) => {
    await confirmed({ ...change, ...fields })
    return backend.requests.to(UPDATE).at(-1)?.json()
  }
  expect(await bodyOf({ title: 'Late lunch', etag: event?.etag ?? null })).toEqual({
    title: 'Late lunch',
    etag: event?.etag,
  })
  // Each of these values is falsy, yet all four must arrive. Dropping falsy values instead of
  // undefined ones would turn clearing a field into keeping it.
  const cleared = { location: '', colorId: '', addOnlineMeeting: false, recurrence: null }
  expect(await bodyOf(cleared)).toEqual({
    location: '',
    color_id: '',
    add_online_meeting: false,
    recurrence: null,
  })
})

test('the window learns why the calendar has refused a change', async () => {
  const { backend, confirm, confirmed } = await openCard()
  const { eventId } = await confirmed(NEW_EVENT)
  const change = { action: 'modify', platform: 'google', eventId, title: 'Late' } as const
  // The event has another etag by now, so the backend refuses. The window needs the code to tell
  // this case from other failures.
  expect(await confirm({ ...change, etag: 'old' })).toMatchObject({
    error: { code: 'conflict', status: 1 },
  })
  // The 409 stands in the body and is not passed as an HTTP status. The more precise `error_code`
  // must reach the window.
  backend.faults.plan(UPDATE, { answer: json({ status: 409, error_code: 'guest_permission_conflict' }) })
  expect(await confirm(change)).toMatchObject({ error: { code: 'guest_permission_conflict' } })
})

test('guests are added to the event itself only while that feature is on', async () => {
  const { backend, confirmed, gate } = await openCard()
  const { eventId } = await confirmed(NEW_EVENT)
  const forward = {
    action: 'forward',
    platform: 'google',
    eventId,
    attendees: ['ann@example.com', { email: 'ben@example.com', optional: true }],
    forwardInPlace: true,
    scope: 'all',
  } as const
  expect(await confirmed(forward)).toMatchObject({ forwardEffect: 'attendees_added' })
  // The same request is sent again. Without the feature, its scope is left out and the guests are
  // simply forwarded the event, as the second body below shows.
  gate.isInPlace = false
  await confirmed(forward)
  const recipients = [{ email: 'ann@example.com' }, { email: 'ben@example.com' }]
  expect(backend.requests.to(FORWARD).map(request => request.json())).toEqual([
    { recipients, scope: 'all' },
    { recipients },
  ])
})

test('the answer names the deleted event', async () => {
  const { confirmed } = await openCard()
  const { eventId } = await confirmed(NEW_EVENT)
  const deletion = { action: 'delete', platform: 'google', eventId, deleteMode: 'personal' } as const
  expect(await confirmed(deletion)).toEqual({ eventId, htmlLink: '' })
})

test('an action that no calendar supports is refused before anything is sent', async () => {
  const { backend, confirm } = await openCard()
  const event = { eventId: 'e1', platform: 'google' }
  // The fourth request is refused only because the feature is on in a new card: an ordinary
  // forward does not look at the scope.
  for (const request of [
    { ...event, action: 'modify', platform: 'ics' },
    { ...event, action: 'destroy' },
    { ...event, action: 'respond', scope: 'following' },
    { ...event, action: 'forward', scope: 'following', forwardInPlace: true },
    { ...event, action: 'forward', platform: 'caldav' },
  ])
    expect(await confirm(request as QorcalConfirmPayload)).toMatchObject({ success: false })
  expect(backend.requests.all).toEqual([])
})
