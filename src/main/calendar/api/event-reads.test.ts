/*
 * These tests drive the calendar API against a local backend whose next answers are set in
 * advance, and check both what the caller gets and which requests were sent. They cover the three
 * ways to read events: the list of a week, the search and the single event. The events of IMAP
 * accounts come from a replaceable function, so that each test can let them succeed or fail
 * independently of the server. The three reads treat failures differently: a list rejects, a
 * search reports them in its coverage, and a single event gives null unless asked to report.
 */
import { expect, test } from 'vitest'
import type { Answer } from '#local-backend/answers.ts'
import type { CalendarEvent, CalendarSearchParams } from '#shared/types/calendar-event.ts'
import { captureLog } from '#tests/support/captured-log.ts'
import { openCalendarApi } from '#tests/support/open-calendar-api.ts'
import { ImapCalendarSessionChangedError } from './errors.ts'
import { parseCalendarEvent } from './event-parser.ts'
import type { ImapCalendars } from './imap-calendars.ts'

const EVENTS = 'GET /api/ai-calendar/events'
const SEARCH = 'POST /api/ai-calendar/events/search'
const EVENT = 'GET /api/ai-calendar/events/{id}'

/**
 * All rows made below fall on days 5 to 9 of May, inside this week.
 */
const window = { start: '2024-05-05T00:00:00Z', end: '2024-05-12T00:00:00Z', timezone: 'UTC' }
/**
 * The day is put behind a fixed zero, so it has to be a single digit.
 */
const row = (id: string, day = 6) => ({
  id,
  title: `Walk ${id}`,
  account_id: 'gmail-a',
  calendar_id: 'team',
  start_time: `2024-05-0${day}T09:00:00Z`,
  end_time: `2024-05-0${day}T10:00:00Z`,
})
/**
 * It goes through the real parser to have the shape of any other event, and then gets the account
 * id that calendarsThat reports as connected.
 */
const imapEvent = {
  ...parseCalendarEvent({ ...row('mailbox', 7), platform: 'caldav' }),
  accountId: 'imap-b',
} as CalendarEvent

/**
 * Both accounts count as connected, though only imap-b has an event. This shows later that a
 * failure names all of them.
 */
const calendarsThat = (events: ImapCalendars['events']): ImapCalendars => ({
  connectedAccountIds: () => ['imap-b', 'imap-c'],
  accounts: async () => [],
  cachedAccounts: () => [],
  events,
})

const html: Answer = { status: 500, headers: { 'content-type': 'text/html' }, body: '<h1>Broken</h1>' }

test('everything but a success fails, and no answer is read as an empty week', async () => {
  const { api, answerNext, backend } = await openCalendarApi()
  // Each case holds the answer, the HTTP status and the expected error. A body status other than 0
  // wins over HTTP: 3 with HTTP 500 gives 3. A body status of 0 does not hide HTTP 410. The code
  // comes from error_code before error, so "a" beats "b".
  const cases: [object, number, object][] = [
    [html, 0, { message: 'listEvents: server returned non-object', status: -1 }],
    [[], 200, { message: 'listEvents: server returned non-object', status: -1 }],
    [{ detail: [{ msg: 'field required' }] }, 422, { message: 'listEvents failed', status: 422 }],
    [{ status: 0, events: [], error: 'gone' }, 410, { status: 410, code: 'gone' }],
    [{ status: -2, message: 'Event not found' }, 200, { message: 'Event not found', status: -2 }],
    [{ status: 3, error: 'b', error_code: 'a' }, 500, { message: 'listEvents failed', status: 3, code: 'a' }],
  ]
  for (const [answer, status, error] of cases) {
    answerNext(EVENTS, answer, status)
    await expect(api.listEvents(window), JSON.stringify(answer)).rejects.toMatchObject({
      name: 'CalendarApiError',
      ...error,
    })
  }
  // The promise never settles, so the two requests that follow can end only by the time limit or
  // by the caller.
  backend.faults.plan(EVENTS, { heldUntil: new Promise(() => {}) }, 2)
  await expect(api.listEvents(window, { timeoutMs: 50 })).rejects.toMatchObject({
    name: 'CalendarApiError',
    code: 'ETIMEDOUT',
    status: -1,
  })
  const ended = new AbortController()
  const held = api.listEvents(window, { signal: ended.signal })
  ended.abort()
  // An abort by the caller keeps its own name and is not turned into a CalendarApiError, so it can
  // be told from a failure.
  await expect(held).rejects.toMatchObject({ name: 'AbortError' })
})

test('missing, empty and filled lists of calendars are three different requests', async () => {
  const { api, answerNext, backend } = await openCalendarApi()
  // Each calendar id has 146 characters, so 60 of them make 8760 before the commas. The plus
  // signs, slashes and equals signs would be damaged by a query that is not encoded.
  const many = Array.from({ length: 60 }, (_, index) => ({
    accountId: `outlook-somebody.with.a.long.name.${index}@department.example`,
    calendarId: `AAMk${String(index).padStart(2, '0')}${'Zg+/='.repeat(28)}`,
  }))
  const calendarIds = many.map(({ calendarId }) => calendarId)
  const questions = [{}, { calendarIds: [], calendarScopes: [] }, { calendarIds, calendarScopes: many }]
  for (const question of questions) {
    answerNext(EVENTS, { status: 0, events: [] })
    await api.listEvents({ ...window, ...question })
  }
  const [plain, empty, filled] = backend.requests.to(EVENTS).map(({ query }) => Object.fromEntries(query))
  const { start, end } = window
  // The zone of the window is not sent with a list. The search further down does send it.
  expect(plain).toEqual({ start, end })
  // An empty list of scopes is sent as "[]", which asks for no calendars, while leaving it out
  // sets no limit. The empty calendarIds adds no parameter.
  expect(empty).toEqual({ start, end, calendar_scopes: '[]' })
  expect(filled?.calendar_ids).toBe(calendarIds.join(','))
  expect(JSON.parse(filled?.calendar_scopes ?? '')).toEqual(
    many.map(({ accountId, calendarId }) => ({ account_id: accountId, calendar_id: calendarId })),
  )
})

test('events are found wherever the server puts them, and unreadable ones are left out', async () => {
  const { api, answerNext } = await openCalendarApi()
  // The middle entry has no times, so the parser gives null for it.
  const events = [row('a'), { id: 'without times' }, row('b')]
  const read_coverage = { complete: false, issues: [{ provider: 'google', reason: 'event_limit' }] }
  const answers = [
    { events },
    { data: { events } },
    { data: { items: events, read_coverage } },
    { data: events },
  ]
  for (const answer of answers) {
    answerNext(EVENTS, { status: 0, sync_token: 'next', ...answer })
    const list = await api.listEvents(window)
    expect(list).toMatchObject({ events: [{ id: 'a' }, { id: 'b' }], syncToken: 'next' })
    // Only the answer with "items" has a coverage. For the others it has to be undefined, as a
    // list does not invent a statement about completeness.
    expect(list.readCoverage?.complete).toBe('items' in (answer.data ?? {}) ? false : undefined)
  }
})

test('the log says why a week is empty and why a search has failed, without names', async () => {
  const { api, answerNext } = await openCalendarApi()
  const readLog = captureLog()
  // The name is placed in an account id here and in an error message below, the two ways in which
  // it could get into the log.
  const issues = [{ provider: 'outlook', account_id: 'outlook-mara@x.example', reason: 'reauth_required' }]
  answerNext(EVENTS, { status: 0, data: { events: [], read_coverage: { complete: false, issues } } })
  await api.listEvents(window)
  answerNext(SEARCH, { status: -2, error_code: 'forbidden', message: 'Not yours: Talk with Mara' })
  // The search resolves although the server refuses it, unlike listEvents. The log is then the
  // place that shows the status and the code.
  await api.searchEvents({ ...window, query: 'talk', scopes: [{ accountId: 'a', calendarId: 'c' }] })
  const text = await readLog()
  expect(text).toMatch(/empty hint:check_calendar_oauth .*reauth_required/)
  expect(text).toContain('searchEvents server read failed status:-2 code:forbidden')
  expect(text).not.toMatch(/mara/i)
})

test('calendars of IMAP accounts are added, and their failure removes nothing', async () => {
  // The variable is replaced during the test. The arrow function passed below looks it up at each
  // call, so the API sees the new version without being opened again.
  let read: ImapCalendars['events'] = async () => [imapEvent]
  const { api, answerNext } = await openCalendarApi({
    imapCalendars: calendarsThat((...asked) => read(...asked)),
  })
  const list = (signal?: AbortSignal) => {
    answerNext(EVENTS, { status: 0, events: [row('a')] })
    return api.listEvents(window, signal && { signal })
  }
  // The exact comparison also shows that no list of unavailable accounts is added when everything
  // has worked.
  expect(await list()).toEqual({ events: [expect.objectContaining({ id: 'a' }), imapEvent] })
  read = () => Promise.reject(new Error('server is down'))
  // The server's event stays, and both connected accounts are named, so the caller can tell a
  // failure from an empty calendar.
  expect(await list()).toMatchObject({
    events: [{ id: 'a' }],
    unavailableImapAccountIds: ['imap-b', 'imap-c'],
  })
  // A changed session is the exception to that rule: the events might belong to someone else, so
  // the whole call has to fail.
  read = () => Promise.reject(new ImapCalendarSessionChangedError())
  await expect(list()).rejects.toBeInstanceOf(ImapCalendarSessionChangedError)
  const ended = new AbortController()
  // The signal is aborted while the IMAP read is running. The error must then reach the caller and
  // not be recorded as an account that is unavailable.
  read = () => {
    ended.abort()
    return Promise.reject(new Error('ended'))
  }
  await expect(list(ended.signal)).rejects.toThrow('ended')
})

/**
 * One scope belongs to the server and one to a connected IMAP account, so a search with this has
 * to split them.
 */
const search: CalendarSearchParams = {
  ...window,
  query: 'walk',
  scopes: [
    { accountId: 'gmail-a', calendarId: 'team' },
    { accountId: 'imap-b', calendarId: 'team' },
  ],
}

test('a search combines the server’s results with those of IMAP accounts, and says what it has missed', async () => {
  // The second event has the title "Run" and does not match "walk". IMAP events are therefore
  // filtered by the query on this side.
  let read: ImapCalendars['events'] = async () => [imapEvent, { ...imapEvent, id: 'other', title: 'Run' }]
  const { api, answerNext, backend } = await openCalendarApi({
    imapCalendars: calendarsThat((...asked) => read(...asked)),
  })
  const served = {
    provider: 'caldav',
    accountId: 'imap-b',
    calendarId: 'team',
    reason: 'cached_projection',
  }
  const failed = { provider: 'cloud', reason: 'provider_read_failed' }

  answerNext(SEARCH, { status: 0, data: { events: [row('late', 8), { id: 'x' }, row('early')] } })
  const result = await api.searchEvents(search)
  expect(result).toMatchObject({ totalCount: 3, range: window })
  // The server sends day 8 before day 6, and the IMAP event is on day 7. The order shows that the
  // combined list is sorted by start.
  expect(result.events.map(({ id }) => id)).toEqual(['early', 'mailbox', 'late'])
  // The first issue arises because the answer has no coverage, the second because entry "x" has no
  // times, and the third marks the IMAP results as cached.
  const issues = [
    { provider: 'cloud', reason: 'coverage_unavailable' },
    { provider: 'cloud', reason: 'event_date_unreadable' },
    served,
  ]
  expect(result.readCoverage).toEqual({ complete: false, issues })
  // Only the server's own scope is sent; the IMAP account does not appear in the request.
  expect(backend.requests.to(SEARCH)[0]?.json()).toEqual({
    ...window,
    query: 'walk',
    scopes: [{ account_id: 'gmail-a', calendar_id: 'team' }],
  })

  // None of these answers is a success, and each gives the same single issue for the server while
  // the IMAP part goes on.
  for (const answer of [{ status: 0, data: {} }, { detail: 'no' }, html]) {
    answerNext(SEARCH, answer, 422)
    expect((await api.searchEvents(search)).readCoverage.issues).toEqual([failed, served])
  }
  read = () => Promise.reject(new Error('server is down'))
  // Without the first scope there is nothing left to ask the server, so the issues have no entry
  // for it.
  const onlyMailboxes = { ...search, scopes: search.scopes.slice(1) }
  expect(await api.searchEvents(onlyMailboxes)).toMatchObject({
    events: [],
    readCoverage: {
      issues: [served, { provider: 'caldav', accountId: 'imap-b', reason: 'provider_read_failed' }],
    },
  })
  // One search with results and three failed ones make four. The search in mailboxes alone has
  // sent nothing.
  expect(backend.requests.to(SEARCH)).toHaveLength(4)
})

test('a search returns nothing after its user has signed out', async () => {
  const { api, backend, signOut } = await openCalendarApi()
  // The answer is held until after the sign-out, so it arrives for a session that no longer
  // exists.
  const { promise, resolve } = Promise.withResolvers<void>()
  backend.faults.plan(SEARCH, { heldUntil: promise, answer: { status: 200, body: '{}' } })
  const found = api.searchEvents(search)
  signOut()
  resolve()
  await expect(found).rejects.toBeInstanceOf(ImapCalendarSessionChangedError)
})

test('a single event is null if it does not exist, and a failure is reported on request', async () => {
  const { api, answerNext, backend } = await openCalendarApi()
  // The slash and the space check that the id is encoded as one part of the path and not split in
  // two.
  const event = { eventId: 'a/b c', platform: 'google', calendarId: 'team' }
  const missing = { status: -2, message: 'Event not found', error_code: 'event_not_found' }

  // The event may be under "data" or beside the status, as in the next answer; both have to be
  // read.
  answerNext(EVENT, { status: 0, data: row('a') })
  expect(await api.getEvent(event)).toMatchObject({ id: 'a' })
  answerNext(EVENT, { status: 0, ...row('a') })
  expect(await api.getEvent({ ...event, refreshProvider: true })).toMatchObject({ id: 'a' })
  // The calendar id is sent only when a refresh from the provider is requested.
  expect(backend.requests.to(EVENT).map(({ path, query }) => `${path}?${query}`)).toEqual([
    '/api/ai-calendar/events/a%2Fb%20c?platform=google',
    '/api/ai-calendar/events/a%2Fb%20c?platform=google&refresh_provider=true&calendar_id=team',
  ])

  answerNext(EVENT, missing)
  expect(await api.getEvent(event)).toBeNull()
  answerNext(EVENT, missing)
  // The same answer now rejects. Without the option a caller cannot tell a deleted event from a
  // failed request.
  const reported = { ...event, reportFailure: true }
  await expect(api.getEvent(reported)).rejects.toMatchObject({ status: -2, code: 'event_not_found' })
  answerNext(EVENT, missing, 404)
  // The HTTP status replaces the one in the body here, but the code is still taken from the body.
  await expect(api.getEvent(reported)).rejects.toMatchObject({
    message: 'getEvent: HTTP 404',
    status: 404,
    code: 'event_not_found',
  })

  // An id of an IMAP event is not known to the server, so the result is null without a request,
  // even though failures are to be reported. The count before and after proves it.
  const asked = backend.requests.all.length
  expect(await api.getEvent({ ...reported, eventId: 'imap-caldav:WyJhIl0' })).toBeNull()
  expect(backend.requests.all).toHaveLength(asked)
})
