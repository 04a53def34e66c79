/*
 * Drives the tracking service with fake timers, a temporary spool file and a `send` that records
 * each request and returns what `answer` gives. `answer`, `sessionId` and `lastActiveAt` are read
 * at the time of each call, so a test can change them while a service is running. `start` makes a
 * new service on the same folder, which stands for a restart; an earlier service stays alive with
 * its timers unless the test stops it. Results are read from the recorded requests and from the
 * file, which lags behind the buffer until `persistNow` or the throttled write.
 */
import fs, { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { MAX_BUFFER_SIZE, type TrackingEvent } from './event-buffer.ts'
import { TrackingService } from './service.ts'
import type { UploadAnswer } from './upload.ts'

type Request = Readonly<{ names: string[]; ids: unknown[]; sessionId: string | undefined }>

let folder: string
let requests: Request[]
let answer: (events: readonly TrackingEvent[]) => UploadAnswer | Promise<UploadAnswer>
let sessionId: string | null
let lastActiveAt: string | null

beforeEach(() => {
  folder = temporaryFolder()
  // Must come before `start`, because the constructor keeps a reference to `Date.now`. Microtasks
  // stay real, so promises still settle.
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] })
  requests = []
  answer = () => ({ status: 200, body: null })
  sessionId = 'session'
  lastActiveAt = null
})
afterEach(() => {
  vi.useRealTimers()
})

const spoolPath = () => join(folder, 'tracking-spool.json')
/**
 * A missing file stands for no events, since the service deletes it when its buffer is empty.
 */
const spooled = (): TrackingEvent[] =>
  existsSync(spoolPath()) ? JSON.parse(readFileSync(spoolPath(), 'utf8')) : []

const start = (): TrackingService => {
  const service = new TrackingService({
    spoolPath,
    send: async (events, options) => {
      const names = events.map(event => event.event_name)
      requests.push({
        names,
        ids: events.map(event => event.properties.event_id),
        sessionId: options.sessionId,
      })
      return answer(events)
    },
    deviceProperties: () => ({ cuid: 'c', client_id: 'i' }),
    lastActive: {
      get: () => lastActiveAt,
      set: at => {
        lastActiveAt = at
      },
    },
    log: { debug() {}, info() {}, warn() {}, error() {} },
  })
  service.initialize({ getSessionId: () => sessionId })
  return service
}

const trackMany = (service: TrackingService, count: number, name = 'mail_opened'): void => {
  for (let n = 0; n < count; n++) service.track(name, { n })
}

/**
 * One flush interval. The async variant also lets the promises of an upload settle.
 */
const nextFlush = () => vi.advanceTimersByTimeAsync(10_000)

test('events are kept after the end of the process, and delivered once with the same ids', async () => {
  const first = start()
  // Without a session the flush that the 20th event starts finds nothing it may send.
  sessionId = null
  trackMany(first, 30)
  first.persistNow()
  const ids = spooled().map(event => event.properties.event_id)
  expect(new Set(ids).size).toBe(30)

  // The first service still holds its 30 events, and its interval would send each id a second
  // time.
  vi.clearAllTimers()
  sessionId = 'session'
  start()
  await nextFlush()
  expect(requests.flatMap(request => request.ids)).toEqual(ids)
  // The delivered events leave the file only with the throttled write, a second after the flush.
  await vi.advanceTimersByTimeAsync(1_000)
  expect(existsSync(spoolPath())).toBe(false)
})

test('nothing waits for a slow disk while somebody is working, unless the caller needs that', async () => {
  const waits = vi.spyOn(fs, 'fsyncSync')
  // Named imports of a built-in module see the spy only after this call, and the original only
  // after the same call in the cleanup.
  syncBuiltinESMExports()
  afterUse(() => {
    waits.mockRestore()
    syncBuiltinESMExports()
  })
  const service = start()
  service.track('mail_opened')
  await vi.advanceTimersByTimeAsync(1_000)
  expect(spooled()).toHaveLength(1)
  expect(waits).not.toHaveBeenCalled()
  service.persistNow()
  expect(waits).toHaveBeenCalled()
})

test('a failing server is asked again after a while, and not with each event', async () => {
  const service = start()
  answer = () => ({ status: 503, body: null })
  // The 20th event reaches the threshold and starts the one upload.
  trackMany(service, 20)
  for (let n = 0; n < 5; n++) {
    // Lets the failed upload finish, so that it is the wait for the timer, and not a running
    // flush, that holds back the next event.
    await vi.advanceTimersByTimeAsync(0)
    service.track('mail_opened')
  }
  expect(requests).toHaveLength(1)

  answer = () => ({ status: 200, body: null })
  await nextFlush()
  expect(requests).toHaveLength(2)
  trackMany(service, 20)
  // Needs no waiting: from `track` to `send` everything runs synchronously.
  expect(requests).toHaveLength(3)
})

test("the server's answer decides which events are kept", async () => {
  const cases: [name: string, answer: UploadAnswer, remaining: number][] = [
    ['taken', { status: 200, body: '{"accepted":3,"dropped":0}' }, 0],
    ['taken without counts', { status: 204, body: 'odd' }, 0],
    ['a few dropped', { status: 200, body: { accepted: 2, dropped: 1 } }, 0],
    ['all dropped', { status: 200, body: { accepted: 0, dropped: 3 } }, 3],
    ['taken as from nobody', { status: 200, body: { accepted: 1, dropped: 2 } }, 2],
    ['signed out', { status: 401, body: null }, 3],
    ['refused for good', { status: 400, body: null }, 0],
    ['too slow', { status: 408, body: null }, 3],
    ['too many', { status: 429, body: null }, 3],
    ['server down', { status: 503, body: null }, 3],
  ]
  for (const [name, given, remaining] of cases) {
    // Otherwise the new service would recover what the previous case left.
    rmSync(spoolPath(), { force: true })
    answer = () => given
    const service = start()
    service.track(name === 'taken as from nobody' ? 'app_installed' : 'mail_opened')
    trackMany(service, 2)
    await nextFlush()
    service.persistNow()
    expect(spooled().length, name).toBe(remaining)
    // Status 400 discards the rest, so the shutdown leaves this service empty and without an
    // interval that could disturb the next case.
    answer = () => ({ status: 400, body: null })
    await service.shutdown()
  }
})

test('a batch that is too large is halved until only the event that is too large remains', async () => {
  // Keeps the threshold from sending the first 20 events before all 50 are there.
  sessionId = null
  const service = start()
  trackMany(service, 49)
  service.track('mail_huge')
  sessionId = 'session'
  answer = events => ({
    status: events.some(event => event.event_name === 'mail_huge') ? 413 : 200,
    body: null,
  })
  // The batches have 50, 25, 25, 12, 13, 6, 7, 3, 4, 2, 2, 1 and 1 events: each refusal halves the
  // size, and each success sets it back to 50, limited by what is left.
  await nextFlush()
  expect(requests.slice(0, 2).map(request => request.names.length)).toEqual([50, 25])
  expect(requests.at(-1)?.names).toEqual(['mail_huge'])
  service.persistNow()
  expect(spooled()).toEqual([])
})

test('repeated failures are one event with a counter, and a new one while the first is being sent', async () => {
  const service = start()
  const fail = () => service.track('error_http_status', { url_path: '/a', status: 500, method: 'GET' })
  // All merge into one event, so the buffer stays at size 1, far below the threshold.
  for (let n = 0; n < 10_000; n++) fail()
  const blocked = Promise.withResolvers<UploadAnswer>()
  answer = () => blocked.promise
  await nextFlush()
  // The first event is being sent and no longer counts, so this starts a second one with count 1.
  // After the failure the second one goes on counting and reaches 2.
  fail()
  blocked.resolve({ status: 503, body: null })
  await vi.advanceTimersByTimeAsync(0)
  fail()
  service.persistNow()
  expect(spooled().map(event => event.properties.count)).toEqual([10_000, 2])
})

test('if there are too many events, repeated errors are dropped first, and then the oldest', () => {
  sessionId = null
  const service = start()
  service.track('mail_first')
  trackMany(service, MAX_BUFFER_SIZE - 1)
  // This is event 1,001, and it is dropped itself as a repeated error. The next one overflows
  // again and pushes out `mail_first`; all times are equal here, so the stable sort keeps the
  // order of arrival.
  service.track('error_http_status')
  service.track('mail_last')
  service.persistNow()
  const names = spooled().map(event => event.event_name)
  expect([names.length, names.includes('error_http_status'), names[0], names.at(-1)]).toEqual([
    MAX_BUFFER_SIZE,
    false,
    'mail_opened',
    'mail_last',
  ])
})

test('an error that was dropped while it was being sent is reported when it happens again', async () => {
  const service = start()
  service.track('error_http_status')
  const blocked = Promise.withResolvers<UploadAnswer>()
  answer = () => blocked.promise
  await nextFlush()
  // With the error that is being sent these are 1,001 events, so the error is dropped during its
  // upload. If it counted again after the failure, the later one would be merged into an event
  // that is no longer in the buffer.
  trackMany(service, MAX_BUFFER_SIZE)
  blocked.resolve({ status: 503, body: null })
  await vi.advanceTimersByTimeAsync(0)

  answer = () => ({ status: 200, body: null })
  await nextFlush()
  service.track('error_http_status')
  service.persistNow()
  expect(spooled()).toMatchObject([{ event_name: 'error_http_status', properties: { count: 1 } }])
})

test('without a sign-in only events that need no session are sent, and a refusal delays them by a minute', async () => {
  sessionId = null
  const service = start()
  service.track('mail_opened')
  service.track('app_installed')
  answer = () => ({ status: 401, body: null })
  await nextFlush()
  // The refusal after 10 seconds blocks sessionless uploads until second 70, so this flush sends
  // nothing. The one at second 70 is allowed again.
  await nextFlush()
  expect(requests).toMatchObject([{ names: ['app_installed'], sessionId: undefined }])
  answer = () => ({ status: 200, body: null })
  await vi.advanceTimersByTimeAsync(60_000)
  service.persistNow()
  expect(spooled().map(event => event.event_name)).toEqual(['mail_opened'])
})

test('a batch that keeps failing is moved behind the others', async () => {
  sessionId = null
  const service = start()
  trackMany(service, 50, 'mail_stuck')
  trackMany(service, 10, 'mail_fine')
  sessionId = 'session'
  answer = events => ({ status: events[0]?.event_name === 'mail_stuck' ? 500 : 200, body: null })
  // The fifth failure moves the 50 stuck events to the end. Round six sends 10 fine and 40 stuck
  // ones with success, and then the last 10 stuck ones, which fail; hence the second to last
  // request below.
  for (let round = 0; round < 6; round++) await nextFlush()
  expect(requests.at(-2)?.names.slice(0, 11)).toEqual([...Array(10).fill('mail_fine'), 'mail_stuck'])
})

test('the end of the application does not wait for an unresponsive server longer than its limit', async () => {
  const service = start()
  trackMany(service, 3)
  answer = () => new Promise(() => {})
  const ended = vi.fn()
  const ending = service.shutdown().then(ended)
  await vi.advanceTimersByTimeAsync(2_999)
  expect(ended).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  await ending
  // A batch stays in the buffer while it is being sent, so the unanswered one is written too.
  expect(spooled()).toHaveLength(3)
})

test('activity is reported once an hour, also across restarts', () => {
  const pingsAfterStart = () => {
    // Removes the earlier ping, which would be recovered and counted again. `lastActiveAt` stays
    // and carries the hour across the restart.
    rmSync(spoolPath(), { force: true })
    const service = start()
    service.markAppActive('click')
    service.markAppActive('key')
    service.persistNow()
    return spooled().map(event => event.event_name)
  }
  expect(pingsAfterStart()).toEqual(['app_active_ping'])
  expect(pingsAfterStart()).toEqual([])
  vi.advanceTimersByTime(3_600_000)
  expect(pingsAfterStart()).toEqual(['app_active_ping'])
  // The second time was noted before the system's clock was set back.
  for (const stored of ['odd', new Date(Date.now() + 12 * 3_600_000).toISOString()]) {
    // Text that is no date is read as 0, and a time 12 hours ahead does not count as recent, so
    // neither suppresses the ping.
    lastActiveAt = stored
    expect(pingsAfterStart()).toEqual(['app_active_ping'])
  }
})

test('a damaged file of stored events is replaced', () => {
  // An object instead of a list, a list without valid events, and JSON that is cut off: each
  // recovers nothing, and writing an empty buffer deletes the file.
  for (const content of ['{}', '[1, {"product": 1}]', '[{"pro']) {
    writeFileSync(spoolPath(), content)
    start().persistNow()
    expect(existsSync(spoolPath())).toBe(false)
  }
})
