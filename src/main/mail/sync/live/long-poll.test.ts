/*
 * Runs the stream's loop on fake timers against a server that the test plays. startStream opens a
 * stream with an in-memory cursor and, by default, returns while the first request is pending;
 * answer then settles the newest request and moves the clock until another one follows. What the
 * loop did is read from outside: the parameters and start times of the requests, the stored
 * cursor, and the results, health edges and usage names that the callbacks collected. Tests that
 * need a failing or hanging owner or database override the collaborators.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { abortedByCaller, VURaziError } from '#main/foundation/http/errors.ts'
import type { LongPollParams } from '#main/mail-api/changes/long-poll.ts'
import type { LongPollResult } from '#main/mail-api/changes/long-poll-answer.ts'
import { MailApiError } from '#main/mail-api/mail-api-error.ts'
import { type LongPollCollaborators, type LongPollOptions, LongPollService } from './long-poll.ts'
import type { WakeVerdict } from './stream-cursor.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const events = (nextStreamId: string | null): LongPollResult => ({ kind: 'events', events: [], nextStreamId })
const heartbeat = { kind: 'heartbeat', nextStreamId: null } as const
const reset = { kind: 'reset', reason: 'cursor_expired' } as const
const times = <Item>(count: number, item: Item): Item[] => Array.from({ length: count }, () => item)
/**
 * Throws synchronously when used as a callback or storage method, instead of returning a rejected
 * promise. The type never lets it stand in for a function of any result.
 */
const fail = (): never => {
  throw new Error('broken')
}

/** Starts a stream whose stored cursor is "1". The test answers its requests one by one. */
const startStream = async (more: Partial<LongPollCollaborators> = {}, options?: LongPollOptions) => {
  const requests: (LongPollParams & PromiseWithResolvers<LongPollResult> & { at: number })[] = []
  const stored: { cursor: string | null } = { cursor: '1' }
  const seen = { results: [] as unknown[], edges: [] as boolean[], usage: [] as string[] }
  const stream = new LongPollService(
    {
      api: {
        longPoll: params => {
          const request = { ...params, ...Promise.withResolvers<LongPollResult>(), at: Date.now() }
          // An aborted request has to settle, as the loop awaits it: otherwise stop(), which waits
          // for the loops, would never end.
          params.signal?.addEventListener('abort', () => request.reject(abortedByCaller()))
          requests.push(request)
          return request.promise
        },
      },
      storage: {
        getLongPollCursor: async () => (stored.cursor === null ? null : { cursor: stored.cursor }),
        saveLongPollCursor: async (_, cursor) => void Object.assign(stored, { cursor }),
        deleteLongPollCursor: async () => void Object.assign(stored, { cursor: null }),
      },
      logger: { debug() {}, info() {}, warn() {}, error() {} },
      onSignal: async () => undefined,
      onPollResult: result => seen.results.push(result),
      onHealthEdge: isHealthy => seen.edges.push(isHealthy),
      onTrack: name => seen.usage.push(name),
      ...more,
    },
    options,
  )
  stream.setActive(true)
  stream.start()
  // The loop reads the cursor asynchronously before it asks, so the first request appears only
  // after pending promises have run.
  await vi.advanceTimersByTimeAsync(0)

  /**
   * Answers one request after the other. In between, the clock runs until the next request, for two minutes at most.
   */
  const answer = async (...answers: readonly (LongPollResult | Error)[]) => {
    for (const next of answers) {
      const count = requests.length
      if (next instanceof Error) requests.at(-1)?.reject(next)
      else requests.at(-1)?.resolve(next)
      // 480 steps of 250 ms are two minutes, twice the longest back-off. When no request follows,
      // because the loop has ended or hangs in a wake, the steps simply run out.
      for (let step = 0; step < 480 && requests.length === count; step++)
        await vi.advanceTimersByTimeAsync(250)
    }
  }
  // slice(1) shifts the list by one, so the same index in requests gives the request before.
  const gapsMs = () => requests.slice(1).map(({ at }, index) => at - (requests[index]?.at ?? 0))
  return { stream, requests, stored, seen, answer, gapsMs }
}

const FORCED = ['sync_longpoll_cursor_forced']

// The columns are the owner's verdict, the answers, the cursor that the next request carries, and
// the usage names. The stored cursor starts at "1"; undefined means a request without one. A
// forced move begins the count anew, so after five wakes four more leave the cursor at "2", and a
// heartbeat also breaks the row. Without a next id nothing can be forced: the count stays past
// five, and the first wake with an id moves the cursor at once.
test.each<[string, WakeVerdict | 'throws', LongPollResult[], string | undefined, string[]]>([
  ['a consumed wake', 'consumed', [events('2')], '2', []],
  ['a consumed wake without a next id', 'consumed', [events(null)], '1', []],
  ['a consumed reset', 'consumed', [reset], undefined, []],
  ['a heartbeat', 'not_consumed', [{ ...heartbeat, nextStreamId: '2' }], '2', []],
  ['a wake for nobody', 'no_target', [events('2')], '2', ['sync_longpoll_no_target']],
  ['a failing handler', 'throws', [events('2'), reset], '1', []],
  ['four unconsumed wakes', 'not_consumed', times(4, events('2')), '1', []],
  ['five, and four more', 'not_consumed', [...times(5, events('2')), ...times(4, events('3'))], '2', FORCED],
  ['five unconsumed resets', 'not_consumed', times(5, reset), undefined, FORCED],
  [
    'five with a heartbeat between',
    'not_consumed',
    [...times(4, events('2')), heartbeat, events('2')],
    '1',
    [],
  ],
  [
    'six without a next id, then one with',
    'not_consumed',
    [...times(6, events(null)), events('2')],
    '2',
    FORCED,
  ],
])('the cursor after %s', async (_, verdict, answers, cursor, usage) => {
  const { answer, requests, seen } = await startStream({
    onSignal: async () => (verdict === 'throws' ? fail() : verdict),
  })
  await answer(...answers)
  expect(requests).toHaveLength(answers.length + 1)
  expect([requests.at(-1)?.lastStreamId, seen.usage]).toEqual([cursor, usage])
})

test('failures are told apart and back off up to a minute; one answer ends the back-off', async () => {
  vi.spyOn(Math, 'random').mockReturnValue(0.5)
  const { stream, answer, seen, gapsMs } = await startStream()
  // The two status fields disagree on purpose: httpStatus decides, so this is a refusal. Judged by
  // 600 it would be reported as http5xx.
  const refused = new MailApiError({ message: 'no', httpStatus: 403, status: 600 })
  await answer(
    new VURaziError('ConnectionTimeout', 'late', { code: 'ETIMEDOUT' }),
    new VURaziError('NetworkError', 'cut', { code: 'ECONNRESET' }),
    new MailApiError({ message: 'down', httpStatus: 503 }),
    ...times(5, refused),
  )
  expect(seen.results.slice(0, 4)).toEqual([
    { kind: 'timeout' },
    { kind: 'network' },
    { kind: 'http5xx', status: 503 },
    { kind: 'read_failed' },
  ])
  expect(stream.isBackingOff()).toBe(true)
  await answer(heartbeat)
  expect(stream.isBackingOff()).toBe(false)
  // With Math.random at 0.5 each delay is half of its limit: 500, 1000, 2000 and so on to 16,000
  // ms, then 30,000 because the limit stops at 60,000. The first gap is 1000 rather than 500, and
  // the last 1000 rather than 250, because starts lie at least a second apart.
  expect(gapsMs()).toEqual([1000, 1000, 2000, 4000, 8000, 16_000, 30_000, 30_000, 1000])
})

test('health needs two answers in a row, and ends with a failure, silence or three unconsumed wakes', async () => {
  const { stream, answer, seen } = await startStream({ onSignal: async () => 'not_consumed' })
  const healthAfter = async (...answers: readonly (LongPollResult | Error)[]) => {
    const judged: boolean[] = []
    for (const next of answers) {
      await answer(next)
      judged.push(stream.isHealthy())
    }
    return judged
  }
  expect(await healthAfter(heartbeat, heartbeat, new Error('cut'))).toEqual([false, true, false])
  expect(await healthAfter(heartbeat, heartbeat)).toEqual([false, true])
  // The third unconsumed wake in a row ends the health, though the server has answered throughout.
  // Afterwards it takes three heartbeats, not two, to win it back.
  expect(await healthAfter(...times(4, events('2')))).toEqual([true, true, false, false])
  expect(await healthAfter(...times(3, heartbeat))).toEqual([false, false, true])
  // While a request hangs the loop announces nothing, so the last edge can only come from the
  // watchdog, which looks every 30 s.
  await vi.advanceTimersByTimeAsync(90_000)
  expect(seen.edges).toEqual([true, false, true, false, true, false])
})

test('a server without the stream is asked again only by a fresh fiber; a foreign abort waits for a start', async () => {
  const { stream, answer, requests, seen } = await startStream()
  // The stream's own signal has not fired, so this takes the path for failures, which ends the
  // loop without a report or a back-off. The fiber stays, and start() can run it again.
  await answer(abortedByCaller())
  expect([requests.length, seen.results]).toEqual([1, []])
  stream.start()
  await vi.advanceTimersByTimeAsync(0)
  await answer({ kind: 'disabled', httpStatus: 404 })
  // The fiber still exists and is marked as disabled, so neither call sends a request. Switching
  // to inactive and back replaces it.
  stream.setActive(true)
  stream.start()
  await vi.advanceTimersByTimeAsync(5000)
  expect([requests.length, seen.results]).toEqual([2, [{ kind: 'read_failed' }]])
  stream.setActive(false)
  stream.setActive(true)
  await vi.advanceTimersByTimeAsync(0)
  expect(requests).toHaveLength(3)
  expect((await startStream({}, { enabled: false })).requests).toEqual([])
})

test('stopping ends the request at once, waits for the wake of a retired fiber, and leaves nothing behind', async () => {
  const wake = Promise.withResolvers<WakeVerdict>()
  const { stream, answer, requests, stored, seen } = await startStream({ onSignal: () => wake.promise })
  await answer(events('2'))
  // The first loop is still inside the owner's handler. Its fiber is retired, and a second one
  // sends its own request beside it.
  stream.setActive(false)
  stream.setActive(true)
  await vi.advanceTimersByTimeAsync(0)

  const onStopped = vi.fn()
  void stream.stop().then(onStopped)
  await vi.advanceTimersByTimeAsync(0)
  expect(requests.at(-1)?.signal?.aborted).toBe(true)
  expect(onStopped).not.toHaveBeenCalled()
  wake.resolve('consumed')
  stream.setActive(true)
  stream.start()
  await vi.advanceTimersByTimeAsync(0)
  expect(onStopped).toHaveBeenCalled()
  // The retired fiber no longer saves "2", although its wake was consumed in the end. The single
  // result is the first answer: the aborted request reports nothing.
  expect([stored.cursor, requests.length, seen.results.length, vi.getTimerCount()]).toEqual(['1', 2, 1, 0])
})

test('a notification snapshot that was asked for before a reset is dropped', async () => {
  const versions: string[] = []
  const snapshot = (version: string) => ({
    ...heartbeat,
    notifications: { version, reset: false, classifications: [] },
  })
  const { stream, answer, requests } = await startStream({
    onNotifications: ({ version }) => versions.push(version),
  })
  await answer(snapshot('a'))
  // The second request is already open and belongs to the old generation. Its snapshot "b" is
  // dropped and its version not kept, so the third request asks from "a" again.
  stream.resetNotifications()
  await answer(snapshot('b'), snapshot('c'))
  expect(versions).toEqual(['a', 'c'])
  expect(requests.map(request => request.notificationCursor)).toEqual(['', 'a', 'a', 'c'])
  expect((await startStream()).requests[0]?.notificationCursor).toBeUndefined()
})

test('neither a failing database nor failing callbacks end the stream or let it ask again from the same place', async () => {
  const { stream, answer, requests } = await startStream({
    storage: { getLongPollCursor: fail, saveLongPollCursor: fail, deleteLongPollCursor: fail },
    onSignal: async () => 'no_target',
    onPollResult: fail,
    onHealthEdge: fail,
    onTrack: fail,
    onNotifications: fail,
  })
  await answer(events('2'), reset, {
    ...heartbeat,
    nextStreamId: '3',
    notifications: { version: 'a', reset: true, classifications: [] },
  })
  // The position is also held in memory: "2" and "3" are sent although saving fails, and the reset
  // clears it although deleting fails.
  expect(requests.map(({ lastStreamId }) => lastStreamId)).toEqual([undefined, '2', undefined, '3'])
  expect(stream.isHealthy()).toBe(true)
})
