/*
 * Runs the calendar handlers with their real services against a local backend, and checks what the
 * page, the other windows, the browser and the tracker receive. openHandlers collects pushes and
 * opened addresses in arrays, and its answerNext plans the next reply of an endpoint, so a test
 * must plan before it calls. The status tests hold a reply back, to change the user or to let a
 * newer reply overtake it while the request is under way.
 */
import { expect, test } from 'vitest'
import { missingPermissions } from '#local-backend/mail/accounts.ts'
import type { Endpoint } from '#local-backend/router.ts'
import { createCalendarApiService } from '#main/calendar/api/calendar-api.ts'
import { CalendarConnectionCacheStore } from '#main/calendar/cache/connection-cache.ts'
import { CalendarService } from '#main/calendar/calendar-service.ts'
import { flushDeferredJsonWritesSync } from '#main/foundation/deferred-json.ts'
import { setTracker } from '#main/foundation/tracking/facade.ts'
import type { Session } from '#main/session/auth-context.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import type { CalendarSearchParams, UpdateEventParams } from '#shared/types/calendar-event.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { answerConsent } from '#tests/support/bind-mailbox.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { calendarHandlers } from './calendar-handlers.ts'
import { createCalendarConnection } from './connection.ts'

const STATUS: Endpoint = 'GET /api/ai-calendar/connection-status'
const UPDATE: Endpoint = 'PUT /api/ai-calendar/events/{id}'
const RSVP: Endpoint = 'POST /api/ai-calendar/events/{id}/rsvp'

const window = {} as PlatformWindow
const google = { connected: true }

/** Opens the handlers with their real services. No mailbox is open, so no events are stored on the device. */
const openHandlers = async () => {
  const opened = await openMailApi()
  // Kept in an object so a test can change the session later; getSession reads it anew at each
  // call.
  const user: { session: Session | null } = { session: { email: 'ada@example.com' } as Session }
  const pushed: unknown[] = []
  const pages: URL[] = []
  const calendarApi = createCalendarApiService(opened)
  // Drops the first argument and keeps the rest, so an entry starts with the event name.
  const sendToAllWindows = (_: string, ...event: unknown[]) => void pushed.push(event)
  const auth = { ...opened.auth, getSession: () => user.session }
  const handlers = calendarHandlers({
    auth,
    calendarApi,
    calendarConnection: createCalendarConnection({
      auth,
      calendarApi,
      connectionCache: new CalendarConnectionCacheStore(temporaryFolder()),
      sendToAllWindows,
    }),
    calendarService: new CalendarService({
      api: calendarApi,
      getCache: () => null,
      waitForMailbox: async () => {},
      sendToAllWindows,
    }),
    emailApi: opened.api,
    environment: { ...opened.environment, deepLinkScheme: 'vedovud' },
    shell: { openAddress: async address => void pages.push(new URL(address)) },
  })
  const answerNext = (endpoint: Endpoint, answer: object, status = 200) =>
    opened.backend.faults.plan(endpoint, {
      answer: { status, headers: JSON_TYPE, body: JSON.stringify(answer) },
    })
  return { ...opened, answerNext, handlers, pages, pushed, user }
}
const JSON_TYPE = { 'content-type': 'application/json' }

test('the browser asks for a missing permission, and the account then has it', async () => {
  const { api, backend, handlers, mail, pages } = await openHandlers()
  const { accountId } = mail.of('outlook')
  // Both permissions are taken away first, so the last check can only pass through the consent.
  backend.store.of(missingPermissions).set(accountId, ['calendar', 'contacts'])
  const readPermissions = async () => {
    const account = (await api.listAccounts()).find(({ id }) => id === accountId)
    return [account?.hasCalendarScope, account?.hasContactsScope]
  }
  expect(await readPermissions()).toEqual([false, false])

  const start = (request: unknown) =>
    handlers.startConnect(window, request as Parameters<typeof handlers.startConnect>[1])
  for (const [request, scopes] of [
    ['google', 'gmail,calendar'],
    [{ platform: 'outlook', missingScopes: [] }, 'email,calendar'],
    [{ platform: 'outlook', scopes: 'email,contacts' }, 'email,contacts'],
  ] as const) {
    expect(await start(request)).toEqual({ success: true, data: true })
    expect(pages.at(-1)?.searchParams.get('scopes')).toBe(scopes)
  }
  for (const request of ['imap', { platform: 'imap' }])
    expect(await start(request)).toMatchObject({ error: { message: 'unknown platform:imap' } })
  expect(pages.map(({ pathname }) => pathname)).toEqual([
    '/api/oauth/google/incremental',
    '/api/oauth/microsoft/incremental',
    '/api/oauth/microsoft/incremental',
  ])

  // Answers the first of the two Outlook pages, which asked for the usual scopes.
  await answerConsent(String(pages[1]), 'Allow')
  expect(await readPermissions()).toEqual([true, true])
  expect(mail.all).toHaveLength(3)
})

test('the last known status is shown at once, the new one follows, and nothing reaches the next user', async () => {
  const { answerNext, backend, handlers, pushed, user } = await openHandlers()
  const read = (force?: boolean) => handlers.connectionStatus(window, { force })
  const connected = { google, anyConnected: true }

  answerNext(STATUS, { status: 0, google })
  // Nothing is known yet, so the first read gives null and the status arrives as a push.
  expect(await read()).toEqual({ success: true, data: null })
  await waitFor('the fresh status', () => pushed[0])
  expect(pushed).toMatchObject([['onConnectionUpdated', connected]])
  flushDeferredJsonWritesSync()
  answerNext(STATUS, {}, 500)
  // A forced read waits for the service and therefore shows its failure.
  expect(await read(true)).toMatchObject({ success: false, error: { status: 500 } })
  answerNext(STATUS, {}, 500)
  // The same failure stays hidden in an ordinary read, which answers with the last known status
  // and probes behind it.
  expect(await read()).toMatchObject({ data: connected })
  // Index 2 is the third request, after the first read and the forced one. Waiting for it makes
  // sure that it has used up the planned 500 before the next reply is planned.
  await waitFor('the probe', () => backend.requests.to(STATUS)[2])

  const held = Promise.withResolvers<void>()
  backend.faults.plan(STATUS, {
    heldUntil: held.promise,
    answer: { status: 200, headers: JSON_TYPE, body: '{}' },
  })
  const late = read(true)
  await waitFor('the next probe', () => backend.requests.to(STATUS)[3])
  // The user changes while the reply is held. The late read must then fail, and the count of
  // pushes stays at one.
  user.session = { email: 'grace@example.com' } as Session
  held.resolve()
  expect(await late).toMatchObject({ success: false })
  expect(pushed).toHaveLength(1)

  // Having no session is allowed: the forced read succeeds and brings the second push.
  user.session = null
  answerNext(STATUS, { status: 0, google })
  expect(await read(true)).toMatchObject({ data: connected })
  expect(pushed).toHaveLength(2)
})

test('a late status never replaces a newer one', async () => {
  const { answerNext, backend, handlers, pushed } = await openHandlers()
  const held = Promise.withResolvers<void>()
  // A valid reply that names no connection, so it would show as not connected if it won.
  const answer = { status: 200, headers: JSON_TYPE, body: '{"status":0}' }
  backend.faults.plan(STATUS, { heldUntil: held.promise, answer })
  const late = handlers.connectionStatus(window, { force: true })
  // The first request must have arrived, and so taken the held reply, before the next one is
  // planned.
  await backend.requests.waitFor(STATUS, 1)
  answerNext(STATUS, { status: 0, google })
  await handlers.connectionStatus(window, { force: true })
  held.resolve()
  const newest = { data: { anyConnected: true } }
  // The overtaken read answers with the newer status too, and an ordinary read afterwards still
  // finds it. Only one push was sent, for the newer reply.
  expect([await late, await handlers.connectionStatus(window, {})]).toMatchObject([newest, newest])
  expect(pushed).toMatchObject([['onConnectionUpdated', newest.data]])
})

test('changes and answers are tracked without their content, and a refusal keeps its status', async () => {
  const { answerNext, backend, handlers } = await openHandlers()
  const tracked: unknown[] = []
  setTracker({ track: (name, properties) => void tracked.push([name, properties]) })
  // The tracker is global and must be removed, or later tests would report to this one.
  afterUse(() => setTracker(undefined))

  // The title here and the comment below must not turn up in the tracked properties; the exact
  // comparison would show them.
  const change = { eventId: 'e1', platform: 'google', title: 'Secret' } as const
  answerNext(UPDATE, { status: 0, data: { event_id: 'e1' } })
  expect(await handlers.updateEvent(window, change)).toMatchObject({ success: true, data: { eventId: 'e1' } })
  // Sent with HTTP 200, this is a refusal by its body alone. Its -2 becomes the status for the
  // page and the tracked reason.
  answerNext(UPDATE, { status: -2, error_code: 'etag_conflict', message: 'Changed meanwhile' })
  expect(await handlers.updateEvent(window, { ...change, editScope: 'all' })).toEqual({
    success: false,
    error: { message: 'Changed meanwhile', code: 'etag_conflict', status: -2 },
  })
  // One failed exception is listed, which gives the count 1. The number answered is not given, so
  // -1 and unknown are tracked.
  answerNext(RSVP, { status: 0, data: { applied_scope: 'all', exceptions_failed: [{ id: 'x', start: '' }] } })
  const answer = { eventId: 'e1', platform: 'outlook', response: 'declined', comment: 'On leave' } as const
  expect(await handlers.respondEvent(window, answer)).toMatchObject({ data: { appliedScope: 'all' } })
  expect(tracked).toEqual([
    [
      'calendar_event_modify_succeeded',
      { platform: 'google', scope: 'single', online_meeting: 'omit', has_meeting_url: false },
    ],
    ['calendar_event_modify_failed', { platform: 'google', reason: '-2' }],
    [
      'calendar_event_rsvp_succeeded',
      {
        platform: 'outlook',
        response: 'declined',
        has_note: true,
        requested_scope: 'default',
        applied_scope: 'all',
        exceptions_answered: -1,
        exceptions_failed: 1,
        exceptions_complete: 'unknown',
      },
    ],
  ])

  // Counted before the wrong calls, so the comparison afterwards shows that none of them reached
  // the service.
  const asked = backend.requests.to(UPDATE).length
  for (const wrong of [{ ...change, platform: 'ics' }, { platform: 'google' }, undefined])
    expect(await handlers.updateEvent(window, wrong as UpdateEventParams)).toEqual({
      success: false,
      error: { message: 'calendarUpdateEvent: eventId/platform required' },
    })
  expect(backend.requests.to(UPDATE)).toHaveLength(asked)
  // A query of one space counts as empty in both searches.
  for (const search of [handlers.searchEvents, handlers.searchEventsLocal])
    expect(await search(window, { query: ' ' } as CalendarSearchParams)).toEqual({
      success: false,
      error: { message: 'invalid_args' },
    })
})
