/*
 * Checks calendars that come from feeds and calendar servers: finding them by address, connecting,
 * refreshing, hiding and deleting them. Queued answers show how incomplete replies are read, while
 * the other tests run against the local backend with its sample servers. There, each step relies
 * on the state left by the one before. The tests also look at the recorded requests, to see what
 * was sent and how often, and at the log, to see what was kept out of it.
 */
import { expect, test } from 'vitest'
import { calendarServerPasswords } from '#local-backend/calendar/sources.ts'
import { SAMPLE_CALENDAR_SERVERS, SAMPLE_FEED } from '#local-backend/sample/calendars/sources.ts'
import type { SourceConnectParams } from '#shared/types/calendar-accounts.ts'
import { captureLog } from '#tests/support/captured-log.ts'
import { openCalendarApi } from '#tests/support/open-calendar-api.ts'
import { CalendarService } from '../calendar-service.ts'

const SOURCES = 'GET /api/ai-calendar/sources'
const CONNECT = 'POST /api/ai-calendar/sources'
const DISCOVER = 'POST /api/ai-calendar/sources/discover'
const CREDENTIALS = 'POST /api/ai-calendar/sources/{id}/credentials'

const feedUrl = `https://${SAMPLE_FEED.host}${SAMPLE_FEED.path}`
/**
 * The null fields do not appear in the request: its body has just the kind and the address.
 */
const feed: SourceConnectParams = {
  kind: 'ics',
  url: feedUrl,
  displayName: null,
  username: null,
  password: null,
  providerId: null,
}
const club = SAMPLE_CALENDAR_SERVERS[1]
// Stops the file at once if the sample changes, and lets the code below use `club` without further
// checks.
if (!club) throw new Error('The sample has no second server')
/**
 * The empty display name is left out of the request, just like null.
 */
const account: SourceConnectParams = {
  kind: 'caldav',
  url: `https://${club.host}/`,
  displayName: '',
  username: club.username,
  password: club.password,
  providerId: club.sourceId,
}

test('a right that the server does not name is missing', async () => {
  const { api, answerNext } = await openCalendarApi()
  // Only the third source survives: the first has an unknown kind and the second no id. Its
  // calendar without an id is dropped too, which leaves "c" and "d".
  const sources = [
    { source_id: 'a', kind: 'exchange' },
    { kind: 'ics' },
    {
      source_id: 'b',
      kind: 'ics',
      status: 'paused',
      calendars: [{ calendar_id: 'c' }, { name: 'No id' }, { calendar_id: 'd', enabled: false }],
    },
  ]
  answerNext(SOURCES, { status: 0, data: { sources } })
  const [source, ...others] = await api.listCalendarSources()
  expect(others).toEqual([])
  // None of these rights is in the answer, so each must be read as false, for the source and for
  // its calendars.
  const noRights = { canEdit: false, canCreate: false, canDelete: false, canInvite: false, canReply: false }
  expect(source).toEqual({
    ...noRights,
    sourceId: 'b',
    kind: 'ics',
    displayName: 'b',
    displayUrl: '',
    host: '',
    authKind: 'none',
    username: null,
    isProviderSubscription: false,
    pollIntervalS: 3600,
    status: 'active',
    lastErrorCode: null,
    lastSuccessAt: null,
    consecutiveFailures: 0,
    calendars: [
      { ...noRights, calendarId: 'c', name: 'c', supportsEvents: true, enabled: true },
      { ...noRights, calendarId: 'd', name: 'd', supportsEvents: true, enabled: false },
    ],
  })
  // The provider without a host is dropped. The other one gets its id as its name.
  answerNext('GET /api/ai-calendar/sources/providers', {
    providers: [{ provider_id: 'x' }, { provider_id: 'y', host: 'dav.y.example' }],
  })
  expect(await api.listCalendarSourceProviders()).toMatchObject([
    { providerId: 'y', displayName: 'y', credentialLabel: 'app_password', usernameHint: 'email' },
  ])
  // The server reports success with a kind that is not supported. The call still fails, and keeps
  // the status 0 that the server sent.
  answerNext(DISCOVER, { status: 0, data: { kind: 'exchange', url: 'https://x.example' } })
  await expect(api.discoverCalendarSource('x.example')).rejects.toMatchObject({
    message: 'discoverCalendarSource returned no usable endpoint',
    status: 0,
  })
  answerNext(CONNECT, { status: 0, data: { kind: 'ics' } })
  await expect(api.connectCalendarSource(feed)).rejects.toMatchObject({ status: 0 })
})

test('a feed and an account are found by their address, and their events are added to all others', async () => {
  const { api, backend } = await openCalendarApi()
  // The surrounding spaces and the webcal scheme must not prevent the feed from being found.
  const found = await api.discoverCalendarSource(`  ${feedUrl.replace('https', 'webcal')} `)
  expect(found).toMatchObject({ kind: 'ics', url: null, needsCredentials: false })
  expect(await api.discoverCalendarSource('coach@rowing-club.example')).toMatchObject({
    kind: 'caldav',
    url: account.url,
    needsCredentials: true,
    derivedFrom: 'email_domain',
  })

  const feedSource = await api.connectCalendarSource(feed)
  const clubSource = await api.connectCalendarSource(account)
  // Relies on the order of the two calls above: the feed was connected first, the account second.
  const [first, second] = backend.requests.to(CONNECT).map(({ body }) => JSON.parse(String(body)))
  expect(first).toEqual({ kind: 'ics', url: feedUrl })
  expect(second).toEqual({
    kind: 'caldav',
    url: account.url,
    username: club.username,
    password: club.password,
    provider_id: club.sourceId,
  })
  expect(feedSource.calendars).toMatchObject([{ canEdit: false }])
  // The first calendar of the club accepts new events and the second does not, so the first is
  // used for the event below.
  expect(clubSource.calendars).toMatchObject([{ canCreate: true }, { canCreate: false }])

  const week = { start: '2027-03-01T00:00:00Z', end: '2027-03-08T00:00:00Z', timezone: 'UTC' }
  // Asks the backend anew each time, so every change to the sources shows up in the next call.
  const titlesOf = async () => (await api.listEvents(week)).events.map(({ title }) => title)
  expect(await titlesOf()).toContain('Market on the quay')
  const [calendar] = clubSource.calendars
  const calendarId = calendar?.calendarId ?? ''
  // A real service with the real API. There is no cache, no waiting for a mailbox and no window to
  // inform, so the event can come only from the backend.
  const service = new CalendarService({
    api,
    getCache: () => null,
    waitForMailbox: async () => {},
    sendToAllWindows: () => {},
  })
  // No account is named. The calendar id has to be enough to reach the right source, which the
  // next expectation checks.
  const { event } = await service.createEvent({
    platform: 'caldav',
    calendarId,
    title: 'New oars',
    startTime: '2027-03-02T18:00:00',
    endTime: '2027-03-02T19:00:00',
    timezone: 'UTC',
  })
  expect(event).toMatchObject({ source: 'caldav', accountId: clubSource.sourceId, calendarId })
  expect(await titlesOf()).toContain('New oars')

  // Switching the calendar off hides its events while the source stays connected.
  const hidden = await api.updateCalendarSource(clubSource.sourceId, {
    calendarEnabled: { [calendarId]: false },
  })
  expect(hidden.calendars[0]?.enabled).toBe(false)
  expect(await titlesOf()).not.toContain('New oars')
  await api.deleteCalendarSource(feedSource.sourceId)
  expect(await titlesOf()).not.toContain('Market on the quay')
})

test('nobody is subscribed twice, and the log contains neither a password nor the address of a feed', async () => {
  const { api, answerNext, backend } = await openCalendarApi()
  const readLog = captureLog()
  // The server gets a password of the test's own, so that the log can be searched for it at the
  // end.
  const passwords = backend.store.of(calendarServerPasswords)
  const secret = 'oars under the pontoon'
  passwords.set(club.sourceId, secret)
  const login = { ...account, password: secret }
  // The server connects the source, but its answer is lost. The client sees a network error and
  // cannot know that it has worked.
  backend.faults.plan(CONNECT, { drop: 'after-effect' })
  await expect(api.connectCalendarSource(login)).rejects.toMatchObject({ code: 'ENETWORK' })
  await expect(api.connectCalendarSource({ ...login, password: 'guess' })).rejects.toThrow(
    'username or password',
  )
  // The same login again returns a source instead of a refusal, and the list below has just one
  // entry.
  const { sourceId } = await api.connectCalendarSource(login)
  // One request for each of the three calls: the one that was cut off has not been sent again
  // automatically.
  expect(backend.requests.to(CONNECT)).toHaveLength(3)

  // From here on the stored password is out of date. The refresh fails, and the list shows the
  // source with one failure.
  passwords.set(sourceId, 'changed there')
  await expect(api.refreshCalendarSource(sourceId)).rejects.toMatchObject({ code: 'auth_failed' })
  expect(await api.listCalendarSources()).toMatchObject([{ status: 'auth_failed', consecutiveFailures: 1 }])
  const reconnect = (password: string) => api.replaceCalendarSourceCredentials(sourceId, { password })
  await expect(reconnect('guess')).rejects.toMatchObject({ code: 'auth_failed' })
  expect(await reconnect('changed there')).toMatchObject({ status: 'active', username: club.username })
  // The refused password was sent once, and the correct one once.
  expect(backend.requests.to(CREDENTIALS)).toHaveLength(2)

  const notFound = { status: 1, error: 'not_found', message: `Nothing was found at ${feedUrl}` }
  // One answer is queued for each address, so the connection after the two failures reaches the
  // local backend again and works.
  for (const endpoint of [DISCOVER, CONNECT] as const) answerNext(endpoint, notFound, 404)
  // The caller may see the full address in the message. It is the log that must not contain it.
  await expect(api.discoverCalendarSource(feedUrl)).rejects.toThrow(feedUrl)
  await expect(api.connectCalendarSource(feed)).rejects.toThrow(feedUrl)
  await api.connectCalendarSource(feed)
  const lines = await readLog()
  // Makes sure that the log was captured. With an empty log, the checks below would pass without
  // showing anything.
  expect(lines).toContain('connectCalendarSource')
  for (const hidden of [secret, 'guess', 'changed there', SAMPLE_FEED.path])
    expect(lines).not.toContain(hidden)
})

// Each address makes the search fail in another way, and the message has to tell the user which
// one it was.
test.each([
  ['http://192.168.1.4/cal.ics', 'private network'],
  [`https://${SAMPLE_FEED.host}/`, 'did not return a calendar'],
  [`https://${SAMPLE_FEED.host}/old.ics`, 'not found'],
  [`https://${SAMPLE_FEED.host}/archive.ics`, 'too large'],
  [`https://${SAMPLE_FEED.host}/slow.ics`, 'did not respond'],
  ['https://somewhere.example/cal.ics', 'could not be reached'],
])('%s is refused with the words "%s"', async (address, words) => {
  const { api } = await openCalendarApi()
  await expect(api.discoverCalendarSource(address)).rejects.toThrow(words)
})
