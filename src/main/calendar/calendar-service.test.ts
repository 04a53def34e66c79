/*
 * Drives the calendar service with scripted server answers, then reads the device's copy back to
 * see what each answer, change or sign-out did to it. `openWeek` opens a service and fills the
 * copy through an ordinary foreground refresh, so the starting rows take the same path as later
 * ones. Answers have to be queued before the call that requests them. A held answer leaves room to
 * delete an event or change the user while a request is under way. Rows are written in the
 * server's snake_case form, whereas results come back in camelCase.
 */
import type { DatabaseSync } from 'node:sqlite'
import { expect, test, vi } from 'vitest'
import { createCalendarStorageProxy } from '#main/mail/database/store-proxies.ts'
import type { CalendarEventListParams, CalendarReadIssue } from '#shared/types/calendar-event.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { trackDatabaseThreads } from '#tests/support/mailbox/open-sync.ts'
import { openCalendarService } from '#tests/support/open-calendar-service.ts'
import { waitFor } from '#tests/support/wait-for.ts'

const EVENTS = 'GET /api/ai-calendar/events'
const CALENDARS = 'GET /api/ai-calendar/calendars'
/**
 * Has no method, because the tests put DELETE, PUT or POST in front of it, and `/rsvp` behind it
 * for a response.
 */
const EVENT = '/api/ai-calendar/events/{id}'

const WEEK = { start: '2024-05-05T00:00:00.000Z', end: '2024-05-12T00:00:00.000Z', timezone: 'UTC' }

/**
 * The default times lie inside `WEEK`, on its second day. `more` is spread last, so it can move a
 * row to another account, calendar or time.
 */
const row = (id: string, more: object = {}) => ({
  id,
  title: `Walk ${id}`,
  account_id: 'gmail-a',
  calendar_id: 'team',
  start_time: '2024-05-06T09:00:00Z',
  end_time: '2024-05-06T10:00:00Z',
  ...more,
})

/**
 * The refresh in here already sends one request to `EVENTS`. Tests that count requests have to
 * include it or slice it off.
 */
const openWeek = async (...rows: readonly object[]) => {
  const opened = await openCalendarService()
  const { answerNext, backend, service } = opened
  // `more` adds fields beside `events` in the answer, such as `read_coverage`. `request` can
  // narrow the refresh to certain calendars.
  const refresh = (events: readonly object[], request: Partial<CalendarEventListParams> = {}, more = {}) => {
    answerNext(EVENTS, { events, ...more })
    return service.refreshAndCache({ ...WEEK, ...request })
  }
  await refresh(rows)
  // Sorted, so that expectations do not depend on the order in which the copy returns events. An
  // id that is stored twice is also listed twice.
  const cachedIds = async (window = WEEK) =>
    (await service.listCached(window)).events.map(({ id }) => id).sort()
  /** Holds the next answer until it is released. */
  const holdNext = (events: readonly object[]) => {
    const released = Promise.withResolvers<void>()
    // Counted before the fetch begins, so `asked` resolves with the next request and not with an
    // earlier one. `holdNext` therefore has to be called before the fetch that it should hold.
    const answered = backend.requests.to(EVENTS).length
    const headers = { 'content-type': 'application/json' }
    backend.faults.plan(EVENTS, {
      heldUntil: released.promise,
      answer: { status: 200, headers, body: JSON.stringify({ events }) },
    })
    return { asked: () => backend.requests.waitFor(EVENTS, answered + 1), release: released.resolve }
  }
  return { ...opened, refresh, cachedIds, holdNext }
}

const issue = (more: Partial<CalendarReadIssue>) => ({
  provider: 'google',
  reason: 'provider_read_failed',
  account_id: more.accountId,
  calendar_id: more.calendarId,
})

// The columns are the name, the issue, the ids that the caller gets, the ids stored afterwards and
// the narrowed request. The two lists differ when an issue names nothing: the caller gets only
// `new`, but nothing is deleted from the device. An issue with `primary` protects all events of
// that account, since any of its calendars could be the main one. With `cached_projection` the
// calendar counts as read, so its old events go. In the last case `b team` stays stored because it
// lies outside the requested scope.
test.each<[string, object, string[], string[], Partial<CalendarEventListParams>?]>([
  ['everything was read', {}, ['new'], ['new']],
  [
    'one calendar was not',
    issue({ accountId: 'gmail-a', calendarId: 'team' }),
    ['a team', 'new'],
    ['a team', 'new'],
  ],
  [
    'one of any account was not',
    issue({ calendarId: 'team' }),
    ['a team', 'b team', 'new'],
    ['a team', 'b team', 'new'],
  ],
  [
    'the main calendar was not, whose id is not told',
    issue({ accountId: 'gmail-a', calendarId: 'primary' }),
    ['a own', 'a team', 'new'],
    ['a own', 'a team', 'new'],
  ],
  ['nobody knows what was not', issue({}), ['new'], ['a own', 'a team', 'b team', 'new']],
  [
    'it was read from a copy',
    { ...issue({ accountId: 'gmail-a' }), reason: 'cached_projection' },
    ['new'],
    ['new'],
  ],
  [
    'only one calendar was asked for',
    issue({ accountId: 'gmail-a', calendarId: 'primary' }),
    ['a team', 'new'],
    ['a own', 'a team', 'b team', 'new'],
    { calendarIds: ['team'], calendarScopes: [{ accountId: 'gmail-a', calendarId: 'team' }] },
  ],
])('when %s, the others keep their events', async (_, problem, answered, cached, request) => {
  const { refresh, cachedIds } = await openWeek(
    row('a team'),
    row('a own', { calendar_id: 'ada@example.com' }),
    row('b team', { account_id: 'gmail-b' }),
  )
  // An empty object stands for an answer without issues, which is then marked as complete.
  const issues = Object.keys(problem).length > 0 ? [problem] : []
  const coverage = { read_coverage: { complete: issues.length === 0, issues } }
  const { events } = await refresh([row('new')], request, coverage)
  expect(events.map(({ id }) => id).sort()).toEqual(answered)
  expect(await cachedIds()).toEqual(cached)
})

test('a deleted event does not return with an answer that was under way, and a refused deletion changes nothing', async () => {
  const { answerNext, holdNext, cachedIds, changes, service } = await openWeek(row('kept'), row('gone'))
  // The service asks the server before it touches the copy, so the 403 ends the call before
  // anything is removed or announced.
  answerNext(`DELETE ${EVENT}`, { status: 3, message: 'not yours' }, 403)
  const refused = service.deleteEvent({ eventId: 'kept', platform: 'google' })
  await expect(refused).rejects.toMatchObject({ name: 'CalendarApiError', message: 'not yours' })
  expect([changes, await cachedIds()]).toEqual([[], ['gone', 'kept']])

  // A background refresh reads the list of calendars before it requests events, so this answer is
  // needed first.
  answerNext(CALENDARS, { calendars: [] })
  const { asked, release } = holdNext([row('kept', { title: 'New' }), row('gone')])
  const late = service.refreshWindowBackground(WEEK)
  // The deletion must come after the request has left. Otherwise the fetch would not be older than
  // the deletion, which is the case tested here.
  await asked()
  answerNext(`DELETE ${EVENT}`, { status: 0 })
  await service.deleteEvent({ eventId: 'gone', platform: 'google', accountEmail: 'ada@example.com' })
  release()
  await late
  expect(await cachedIds()).toEqual(['kept'])
  // The new title proves that the late answer was written and not dropped as a whole; only the
  // deleted event was left out of it.
  expect((await service.listCached(WEEK)).events[0]?.title).toBe('New')
  expect(changes).toEqual([
    { action: 'delete', platform: 'google', accountEmail: 'ada@example.com', eventId: 'gone' },
  ])
})

test.each([
  ['single', ['first', 'other', 'wed']],
  ['following', ['first', 'other']],
  ['all', ['other']],
] as const)(
  'a series that is deleted with scope %s is removed from the device to the same extent',
  async (deleteScope, left) => {
    // `first` is the series' own id and has no `recurring_event_id`. Deleting from `tue` (the 7th)
    // with `following` also takes `wed` (the 8th) but leaves `first` (the 6th). `other` is on the
    // 9th and stays, so a later date alone does not make an event part of the series.
    const occurrence = (id: string, day: number) =>
      row(id, { recurring_event_id: 'first', start_time: `2024-05-0${day}T09:00:00Z` })
    const { answerNext, cachedIds, service } = await openWeek(
      row('first'),
      occurrence('tue', 7),
      occurrence('wed', 8),
      row('other', { start_time: '2024-05-09T09:00:00Z' }),
    )
    answerNext(`DELETE ${EVENT}`, { status: 0 })
    await service.deleteEvent({ eventId: 'tue', platform: 'google', deleteScope })
    expect(await cachedIds()).toEqual(left)
  },
)

test.each([
  [{ applied_scope: 'all' }, ['declined', 'declined', undefined]],
  [{ applied_scope: 'all', exceptions_complete: false }, ['declined', undefined, undefined]],
  [{ applied_scope: 'single' }, ['declined', undefined, undefined]],
])(
  'an answer that was applied as %j changes the same part of a series on the device',
  async (data, responses) => {
    const { answerNext, service } = await openWeek(
      row('mon', { recurring_event_id: 'series' }),
      row('tue', { recurring_event_id: 'series' }),
      row('wed'),
    )
    answerNext(`POST ${EVENT}/rsvp`, { data })
    // The request has scope `all` in each case, so the difference comes from what the server says
    // it applied. With `exceptions_complete: false` only the answered event is changed, as some
    // occurrences may not have taken the response.
    await service.respondEvent({ eventId: 'mon', platform: 'google', response: 'declined', scope: 'all' })
    const { events } = await service.listCached(WEEK)
    const byId = events.toSorted((one, other) => one.id.localeCompare(other.id))
    // Turns null into undefined, so that both count as no response. The order by id is mon, tue,
    // wed.
    expect(byId.map(({ myResponseStatus }) => myResponseStatus ?? undefined)).toEqual(responses)
  },
)

test('a change of one event is on the device at once, and a change of several is announced to the windows', async () => {
  const { answerNext, cachedIds, changes, service } = await openWeek(row('moved'))
  const moved = row('moved', { start_time: '2024-05-20T09:00:00Z', end_time: '2024-05-20T10:00:00Z' })
  const later = { ...WEEK, start: '2024-05-19T00:00:00.000Z', end: '2024-05-26T00:00:00.000Z' }
  answerNext(`PUT ${EVENT}`, { data: { event_id: 'moved', event: moved } })
  // Without an `editScope` this is a change of one event. The service stores the event from the
  // answer, which takes it out of the first week and into the later one, and tells no window.
  await service.updateEvent({ eventId: 'moved', platform: 'google', startTime: '2024-05-20T09:00:00Z' })
  expect([await cachedIds(), await cachedIds(later), changes]).toEqual([[], ['moved'], []])

  answerNext(`POST ${EVENT}/rsvp`, { data: {} })
  await service.respondEvent({ eventId: 'moved', platform: 'google', response: 'declined' })
  expect((await service.listCached(later)).events[0]?.myResponseStatus).toBe('declined')

  // A change of the whole series can affect events that the answer does not contain, so the
  // windows are told to fetch again. Creating an event does both: it is stored and announced.
  answerNext(`PUT ${EVENT}`, { data: { event_id: 'moved', event: moved } })
  await service.updateEvent({ eventId: 'moved', platform: 'google', editScope: 'all', title: 'Run' })
  answerNext('POST /api/ai-calendar/events', { data: { event_id: 'new', event: row('new') } })
  await service.createEvent({ platform: 'google', title: 'New' })
  expect(await cachedIds()).toEqual(['new'])
  expect(changes.map(({ action }) => action)).toEqual(['update', 'create'])
})

test.each(['resetSessionState', 'invalidateRosterSnapshot'] as const)(
  'events that were fetched before %s are never shown or written to the database that is open then',
  async change => {
    const { answerNext, holdNext, cachedIds, database, service, state } = await openWeek()
    for (const fetch of [() => service.refreshAndCache(WEEK), () => service.refreshWindowBackground(WEEK)]) {
      answerNext(CALENDARS, { calendars: [] })
      const { asked, release } = holdNext([row("ada's")])
      const fetched = fetch()
      // The expectation is attached before the session changes. `resetSessionState` rejects the
      // fetch at once, and without a handler by then the rejection would count as unhandled.
      const refused = expect(fetched).rejects.toMatchObject({ name: 'ImapCalendarSessionChangedError' })
      await asked()
      // `resetSessionState` ends the fetch in the queue, whereas `invalidateRosterSnapshot` lets
      // it finish and the service then refuses the answer because the epoch has increased.
      service[change]()
      await database.store.open('bea')
      // From here on a late write would land in the database of the next user, which is what the
      // last expectation rules out.
      state.cache = createCalendarStorageProxy(database.client)
      release()
      await refused
      expect(await cachedIds()).toEqual([])
    }
  },
)

test('a fetch that hangs when the user signs out does not delay the next user', async () => {
  const { answerNext, backend, holdNext, cachedIds, service } = await openWeek()
  answerNext(CALENDARS, { calendars: [] })
  // Never released, and the timeout below is an hour, so only the sign-out can end this fetch.
  const { asked } = holdNext([])
  const later = { ...WEEK, start: WEEK.end, end: '2024-05-19T00:00:00.000Z' }
  const fetch = (window: typeof WEEK) =>
    expect(service.refreshWindowBackground(window, { timeoutMs: 3_600_000 })).rejects.toThrow(
      'session changed',
    )
  const onTheWire = fetch(WEEK)
  await asked()
  const waiting = fetch(later)
  // Gives the second fetch time to read the remembered calendars and join the queue, so that it is
  // waiting there when the session ends.
  await new Promise(setImmediate)
  service.resetSessionState()
  await Promise.all([onTheWire, waiting])

  answerNext(CALENDARS, { calendars: [] })
  answerNext(EVENTS, { events: [row("bea's")] })
  await service.refreshWindowBackground(WEEK)
  expect(await cachedIds()).toEqual(["bea's"])
  // The three are the one from `openWeek`, the one that hangs and the next user's. The fetch that
  // was waiting never reached the server.
  expect(backend.requests.to(EVENTS)).toHaveLength(3)
})

test('a user who has only subscribed to calendars counts as having one', async () => {
  const { answerNext, service } = await openWeek()
  // Sources are requested only when no account is connected, so both accounts are answered with
  // false.
  const isConnected = (sources: readonly object[]) => {
    answerNext('GET /api/ai-calendar/connection-status', { google: false, outlook: false })
    answerNext('GET /api/ai-calendar/sources', { sources })
    return service.isCalendarConnected()
  }
  expect(await isConnected([])).toBe(false)
  expect(await isConnected([{ source_id: 'club', kind: 'caldav' }])).toBe(true)
})

test('the background requests each account’s first calendars, including the main one, and remembers them', async () => {
  // Only `Date` is replaced. Real timers keep running, which the requests and waits depend on.
  vi.useFakeTimers({ toFake: ['Date'] })
  afterUse(() => vi.useRealTimers())
  const { answerNext, backend, service } = await openWeek()
  // The main calendar is the last of 17, so it would be cut off if the list were simply shortened.
  const entries = Array.from({ length: 17 }, (_, index) => ({
    id: `team ${index}`,
    account_id: 'gmail-a',
    is_primary: index === 16,
  }))
  answerNext(CALENDARS, { calendars: [...entries, { id: 'team 0', account_id: 'outlook-b' }] })
  for (const _ of ['first', 'second']) {
    answerNext(EVENTS, { events: [] })
    await service.refreshWindowBackground(WEEK)
  }
  const queries = backend.requests
    .to(EVENTS)
    .slice(-2)
    .map(({ query }) => query.get('calendar_ids')?.split(','))
  // Fifteen ids: the main calendar first, then `team 0` to `team 13`. `team 0` exists in two
  // accounts but is sent once.
  const asked = ['team 16', ...entries.slice(0, 14).map(({ id }) => id)]
  expect(queries).toEqual([asked, asked])
  expect(backend.requests.to(CALENDARS)).toHaveLength(1)

  // The system's clock is set back.
  vi.setSystemTime(Date.now() - 3_600_000)
  // The remembered list now has an age of minus one hour. It is fetched again and not kept until
  // the clock has caught up.
  answerNext(CALENDARS, { calendars: [] })
  answerNext(EVENTS, { events: [] })
  await service.refreshWindowBackground(WEEK)
  expect(backend.requests.to(CALENDARS)).toHaveLength(2)
})

test('the events of a calendar that its provider no longer lists are removed from the device', async () => {
  const { answerNext, cachedIds, service } = await openWeek(
    row('kept'),
    row('gone', { calendar_id: 'deleted' }),
    row('kept in another', { calendar_id: 'deleted' }),
    row('kept in another'),
    row('of the main calendar', { calendar_id: 'primary' }),
    row('not listed now', { account_id: 'outlook-b' }),
    row('of another id', { account_id: 'gmail-c', calendar_id: 'ada@example.com' }),
  )
  // Only a list that came from the provider proves that a calendar is gone. The account with
  // `stored` keeps its event although its calendar is missing from the list.
  const listed = { id: 'team', account_id: 'gmail-a', enumeration_status: 'provider' }
  const remembered = { id: 'main', account_id: 'outlook-b', enumeration_status: 'stored' }
  // The account lists its main calendar only as `primary`, so an event stored under another
  // calendar id may belong to it and has to stay.
  const alias = { ...listed, id: 'primary', account_id: 'gmail-c' }
  answerNext(CALENDARS, { calendars: [listed, remembered, alias] })
  answerNext(EVENTS, { events: [] })
  // A window in June, so the answer itself cannot remove anything in May. What disappears there
  // was removed because of the list of calendars.
  const later = { start: '2024-06-02T00:00:00.000Z', end: '2024-06-09T00:00:00.000Z' }
  await service.refreshWindowBackground(later)
  expect([...new Set(await cachedIds())]).toEqual([
    'kept',
    'kept in another',
    'not listed now',
    'of another id',
    'of the main calendar',
  ])
})

test('the events of a subscription that has ended on another device are removed here too', async () => {
  const subscribed = { platform: 'ics', calendar_id: 'club' }
  const { answerNext, cachedIds, service } = await openWeek(
    row('club', subscribed),
    row('ended', { ...subscribed, calendar_id: 'league' }),
    row('imap-caldav:WyJhIl0', { platform: 'caldav', calendar_id: 'home' }),
    row('of a mailbox'),
  )
  const listWith = (...calendars: readonly object[]) => {
    answerNext('GET /api/ai-calendar/sources', { sources: [{ source_id: 'feed', kind: 'ics', calendars }] })
    return service.listSources()
  }
  // A subscription without calendars may not have been read yet, so nothing is removed on the
  // strength of this list.
  await listWith()
  expect(await cachedIds()).toEqual(['club', 'ended', 'imap-caldav:WyJhIl0', 'of a mailbox'])
  await listWith({ calendar_id: 'club' })
  // `home` is not among the subscribed calendars either, but its event has the prefix of an IMAP
  // account's calendar and stays, as does the mailbox's event.
  expect(await cachedIds()).toEqual(['club', 'imap-caldav:WyJhIl0', 'of a mailbox'])
})

test('the device keeps both copies of a meeting in two accounts, each until its own calendar lacks it', async () => {
  const inMailbox = (account: string, more: object = {}) =>
    row('meeting', { account_id: account, account_email: `${account}@example.com`, ...more })
  const { answerNext, refresh, service } = await openWeek(inMailbox('gmail-a'), inMailbox('gmail-b'))
  // Limits what a refresh may delete to the `team` calendar of one account.
  const only = (accountId: string) => ({
    calendarIds: ['team'],
    calendarScopes: [{ accountId, calendarId: 'team' }],
  })
  const cached = async () =>
    (await service.listCached(WEEK)).events.map(({ accountId, title, myResponseStatus }) =>
      [accountId, title, myResponseStatus].filter(Boolean).join(' '),
    )
  expect(await cached()).toEqual(['gmail-a Walk meeting', 'gmail-b Walk meeting'])

  await refresh([inMailbox('gmail-b', { title: 'Run' })], only('gmail-b'))
  answerNext(`POST ${EVENT}/rsvp`, { data: {} })
  // Both copies have the same event id, so the address decides which one gets the response.
  const event = { eventId: 'meeting', platform: 'google', accountEmail: 'gmail-a@example.com' }
  await service.respondEvent({ ...event, response: 'accepted' })
  expect(await cached()).toEqual(['gmail-b Run', 'gmail-a Walk meeting accepted'])

  await refresh([], only('gmail-b'))
  expect(await cached()).toEqual(['gmail-a Walk meeting accepted'])
  // This copy starts at 08:00, not 09:00, and the one of `gmail-a` goes too, although only
  // `gmail-b` was requested. The last step shows that it was removed and not just hidden.
  await refresh([inMailbox('gmail-b', { start_time: '2024-05-06T08:00:00Z' })], only('gmail-b'))
  expect(await cached()).toEqual(['gmail-b Walk meeting'])
  await refresh([], only('gmail-b'))
  expect(await cached()).toEqual([])
})

test('a database thread that dies while it writes a week leaves that unchanged, and searches fail until the next one runs', async () => {
  // Has to come before the service is opened, so that its database thread is tracked.
  const threads = trackDatabaseThreads()
  const { cachedIds, database, service, refresh, state } = await openWeek(row('walk'))
  const scopes = [{ accountId: 'gmail-a', calendarId: 'team' }]
  const search = () => service.searchCached({ ...WEEK, query: 'WALK', scopes })
  const { events } = await search()
  expect(events).toHaveLength(1)

  // Each event takes about a millisecond now, so that the thread is still writing when it is ended.
  database.withFile('ada', connection => connection.exec(SLOW_DOWN_EVENTS))
  // At about a millisecond each, 20,000 events keep the thread busy for some 20 seconds.
  const many = Array.from({ length: 20_000 }, (_, index) => exampleEvent({ id: `new ${index}` }))
  // Calls the cache directly, because the service only logs a failed write and would hide the
  // error.
  const writing = expect(state.cache?.upsertAndDiff(WEEK, many)).rejects.toThrow('db-worker exited')
  await waitFor('the write', () => database.withFile('ada', isBeingWritten))
  await threads.at(-1)?.terminate()
  await writing
  // Empty because `listCached` turns a failed read into an empty list, not because the week was
  // lost. `searchCached` throws in the same state.
  expect(await cachedIds()).toEqual([])
  await expect(search()).rejects.toThrow('db-worker is terminated')
  // The caller still gets the server's events when the copy cannot be written.
  expect((await refresh([row('walk')])).events).toHaveLength(1)

  await waitFor('the next thread', async () => (await cachedIds()).length > 0)
  // None of the `new` events is there, so the interrupted write left no part of itself behind.
  expect(await cachedIds()).toEqual(['walk'])
  expect((await search()).events).toEqual(events)
})

/**
 * Counts to 10,000 before each inserted event. The trigger is stored in the database file, so it
 * also applies to the thread's own connection.
 */
const SLOW_DOWN_EVENTS = `
  CREATE TRIGGER slow BEFORE INSERT ON calendar_events BEGIN
    SELECT (WITH RECURSIVE numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 10000)
      SELECT count(*) FROM numbers);
  END`

/**
 * `BEGIN IMMEDIATE` needs the write lock and fails while another connection holds it. With a
 * timeout of 0 it fails at once, and the rollback gives the lock back so that the probe does not
 * block the writer.
 */
const isBeingWritten = (connection: DatabaseSync): boolean => {
  try {
    connection.exec('PRAGMA busy_timeout = 0; BEGIN IMMEDIATE; ROLLBACK')
    return false
  } catch {
    return true
  }
}
