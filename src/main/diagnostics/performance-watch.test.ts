/*
 * Checks how the main process measures itself: stalls of its event loop, sleeps, heartbeat and
 * hourly figures, active time, report budgets and signs of a machine under pressure. `openWatch`
 * starts a `PerfWatch` on simulated time and collects the events it tracks; `say` plays power
 * events and `holdUp` makes a tick late. The last tests use the clock, the limiter and the
 * pressure monitor more directly.
 */
import { expect, test, vi } from 'vitest'
import { recordBoundary } from '#main/foundation/boundary-stats.ts'
import {
  assessPressure,
  notePressureSlowOp,
  pressureClassification,
} from '#main/foundation/pressure-monitor.ts'
import type { PowerEvent } from '#platform/system/power.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { ActiveClock } from './active-clock.ts'
import { frameFunctionName, OBSERVER_FRAME_FUNCTIONS } from './hangs/hang-judges.ts'
import { PerfWatch } from './performance-watch.ts'
import { RateLimiter } from './rate-limiter.ts'

const HOUR_MS = 3_600_000

/** Opens a watch on a machine that the test can suspend, lock and block. */
const openWatch = () => {
  // `Date` and the intervals must be simulated together, since a stall is the difference between
  // the time that passed and the interval that was planned.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] })
  const listeners = new Map<PowerEvent, () => void>()
  const events: Record<string, unknown>[] = []
  const watch = new PerfWatch({
    power: {
      on(event, listener) {
        // Holds one listener for each event; a second one for the same event would replace the
        // first.
        listeners.set(event, listener)
        return () => void listeners.delete(event)
      },
      isOnBattery: () => false,
    },
    getSystemInfo: () => ({
      osType: 'Linux',
      osVersion: '6',
      osArch: 'x64',
      platform: 'linux',
      hostname: 'here',
      cpuCount: 4,
      totalMemoryMB: 8000,
    }),
    track: (name, properties) => void events.push({ name, ...properties }),
  })
  afterUse(() => {
    watch.stop()
    vi.useRealTimers()
  })
  watch.start()
  return {
    watch,
    events,
    say: (event: PowerEvent) => listeners.get(event)?.(),
    /** Delays the next tick by this time. */
    holdUp(delayMs: number) {
      // Moves the time without running any timer. After `holdUp(2_000)` the next tick finds 3,000
      // ms gone instead of 1,000, which is a stall of 2,000.
      vi.setSystemTime(Date.now() + delayMs)
      vi.advanceTimersByTime(1000)
    },
  }
}

const stallsIn = (events: readonly Record<string, unknown>[]) =>
  events.filter(({ kind }) => kind === 'stall').map(event => event.duration_ms)

test('a stall is counted by its length, and reported unless the machine was just waking up', () => {
  const { watch, events, say, holdUp } = openWatch()
  // The values sit on both sides of the limits: 499 is not counted, 500 and 1,999 are short, 2,000
  // and 9,999 are medium, 10,000 and 59,999 are long. Short ones are counted but not reported.
  for (const delayMs of [499, 500, 1_999, 2_000, 9_999, 10_000, 59_999]) holdUp(delayMs)
  expect(stallsIn(events)).toEqual([2_000, 9_999, 10_000, 59_999])
  expect(watch.msSinceLastStall(Date.now())).toBe(0)
  // The tick that found the stall of 10,000 ms came 60,999 ms ago, which lies inside this period.
  expect(watch.recentStallOverlaps(Date.now() - 70_000, Date.now() - 60_000, 0)).toBe(true)

  say('lock')
  expect(watch.isScreenLocked()).toBe(true)
  // Unlocking counts as waking up, so the stall that follows is counted but not reported.
  say('unlock')
  holdUp(3_000)
  expect(watch.isSuspendedOrInResumeGrace(Date.now())).toBe(true)
  vi.advanceTimersByTime(30_000)
  expect(watch.isSuspendedOrInResumeGrace(Date.now())).toBe(false)
  holdUp(3_000)
  holdUp(4_000)
  // The four stalls from the start are skipped. The stall of 4,000 ms is missing here, yet the
  // summary counts it.
  expect(stallsIn(events).slice(4)).toEqual([3_000])

  watch.stop()
  // The five medium stalls are 2,000, 9,999, twice 3,000 and 4,000, including the two that were
  // not reported.
  expect(events.at(-1)).toMatchObject({
    name: 'perf_session_summary',
    stalls_short: 2,
    stalls_medium: 5,
    stalls_long: 2,
  })
})

test('a machine that has slept has not stalled, whether it reports the sleep or not', () => {
  const { watch, events, say, holdUp } = openWatch()
  // One millisecond more than the longest stall above, and the gap is taken for a sleep that the
  // system did not announce.
  holdUp(60_000)
  expect(watch.isSuspendedOrInResumeGrace(Date.now())).toBe(true)
  expect(watch.sinceResumeS(Date.now() + 40_000)).toBe(40)

  vi.advanceTimersByTime(31_000)
  say('suspend')
  // Long enough for a long stall, but the machine has said that it is suspended.
  holdUp(20_000)
  expect(watch.isSuspendedOrInResumeGrace(Date.now())).toBe(true)
  say('resume')
  vi.advanceTimersByTime(31_000)
  // This value stands for no stall at all, so the sleeps have left no trace.
  expect(watch.msSinceLastStall(Date.now())).toBe(Number.MAX_SAFE_INTEGER)
  expect(stallsIn(events)).toEqual([])

  say('suspend')
  say('resume')
  // After waking up, a computer may get the correct time from the network.
  vi.setSystemTime(Date.now() - HOUR_MS)
  // The wake-up now lies an hour in the future. The grace period must not last until the clock has
  // caught up, so the stall of 2,000 ms has to be reported.
  holdUp(0)
  holdUp(2_000)
  expect(stallsIn(events)).toEqual([2_000])
})

test('the heartbeat gets the last minute, and the hourly summary gets the total', () => {
  const { watch, events } = openWatch()
  const page = {
    longFrames: 2,
    longFrameTotalMs: 300,
    longFrameMaxMs: 200,
    listRows: 50,
    threadCacheEntries: 9,
  }
  watch.setGaugeProvider(() => ({ dbSizeMb: 12, opQueueDepth: 3 }))
  for (const [calls, longestMs] of [
    [3, 40],
    [4, 90],
  ] as const) {
    for (let call = 0; call < calls; call++) recordBoundary('db_rpc', 'test:read', longestMs, 0)
    watch.onRendererStats({ ...page, heapUsedMb: longestMs })
    // The second round expects 4 calls, not 7: each reading starts the count for the next one.
    expect(watch.readHeartbeatStats()).toMatchObject({
      loop_p50_ms: expect.any(Number),
      loop_p99_ms: expect.any(Number),
      sys_free_mb: expect.any(Number),
      renderer_heap_mb: longestMs,
      renderer_list_rows: 50,
      db_rpc_calls: calls,
      db_rpc_max_ms: longestMs,
    })
  }
  vi.advanceTimersByTime(HOUR_MS)
  // A provider that throws must not prevent the summary; its figures become -1.
  watch.setGaugeProvider(() => {
    throw new Error('no mailbox')
  })
  vi.advanceTimersByTime(HOUR_MS)
  const [first, second] = events.filter(({ name }) => name === 'perf_session_summary')
  // The totals cover both rounds: 3 and 4 calls make 7, and twice 2 long frames make 4, although
  // the heartbeat has already read them.
  expect(first).toMatchObject({
    db_rpc_calls: 7,
    db_rpc_max_ms: 90,
    renderer_long_frames: 4,
    renderer_heap_max_mb: 90,
    db_size_mb: 12,
    op_queue_depth: 3,
    total_mem_mb: 8000,
  })
  expect(second).toMatchObject({ renderer_list_rows_max: -1, sys_free_min_mb: -1, db_size_mb: -1 })

  watch.stop()
  expect(watch.readHeartbeatStats()).not.toHaveProperty('loop_p50_ms')
})

test('a boundary that is slow again and again is reported', () => {
  const { events } = openWatch()
  for (let call = 0; call < 5; call++) recordBoundary('db_rpc', 'test:recurring', 1_500, 0)
  expect(events).toMatchObject([{ kind: 'boundary_recurring', op: 'test:recurring', count: 5 }])
})

test('functions that run at every tick have names that a hang report never blames', () => {
  const blamed: string[] = []
  const noteStack = () => {
    // Keeps the frames from this folder except those of tests. Splitting `    at perfDriftTick
    // (...)` leaves the function's name in second place.
    const lines = (new Error().stack ?? '').split('\n').filter(line => /diagnostics\/(?!.*\.test)/.test(line))
    blamed.push(
      ...lines.map(line => frameFunctionName({ function: line.split(/ at | \(/)[1] ?? '', lineno: 0 })),
    )
  }
  const { events } = openWatch()
  const { resourceUsage } = process
  const usage = vi.spyOn(process, 'resourceUsage').mockImplementation(() => {
    noteStack()
    return resourceUsage()
  })
  afterUse(() => usage.mockRestore())
  // Tracking an event ends in this `push`, so the stack taken here shows who sent it. Nothing is
  // stored.
  events.push = (...added) => {
    noteStack()
    return added.length
  }
  vi.advanceTimersByTime(1000)
  // Without this, each tick of the coming hour would add its names to the list again.
  usage.mockRestore()
  vi.advanceTimersByTime(HOUR_MS)
  expect(blamed).toEqual(['_onClockTick', 'perfDriftTick', '_emitSummary', 'perfSummaryTick'])
  expect(blamed.filter(name => !OBSERVER_FRAME_FUNCTIONS.has(name))).toEqual([])
})

test('active time counts only what a tick has confirmed', () => {
  const clock = new ActiveClock(0, 1000)
  // This gap of 1,500 ms still counts in full; the next one, of 1,501, does not count at all. A
  // reading adds the time since the last tick: 1,200 ms at 4,201, but at most 1,500 at 5,001,
  // where it is marked as stale.
  clock.tick(1_500)
  clock.tick(3_001)
  expect(clock.read(4_201)).toEqual({ activeMs: 2_700, stale: false })
  expect(clock.read(5_001)).toEqual({ activeMs: 3_000, stale: true })
  // Gaps of 2,500 ms each add nothing, so the total falls back to the confirmed 1,500.
  for (const now of [5_501, 8_001, 10_501]) clock.tick(now)
  expect(clock.now(10_501)).toBe(1_500)
  clock.skipTo(90_000)
  expect(clock.now(90_100)).toBe(1_600)
})

test('a budget is available again one window after it was used', () => {
  const limiter = new RateLimiter(2, 1000)
  expect([0, 1, 2].map(now => limiter.tryAcquire(now))).toEqual([true, true, false])
  // Gives back the use at 1, so that the use at 0 and the next at 999 fill the budget. At 1,000
  // the first of these expires and frees one place.
  limiter.refundLast()
  expect([999, 999, 1_000, 1_000].map(now => limiter.tryAcquire(now))).toEqual([true, false, true, false])
  // The system's clock was set back.
  expect(limiter.tryAcquire(-1_000)).toBe(true)
})

test('the machine is to blame if local work was slow while this process hardly used the processor', () => {
  const { holdUp } = openWatch()
  // Leaves the samples of the earlier tests behind.
  holdUp(HOUR_MS)
  const judge = () => {
    // A negative `cpuDutyPct` means that the share of processor time is not known.
    const assessment = assessPressure(Date.now())
    return [pressureClassification(assessment), assessment.cpuDutyPct < 0, assessment.localEvidence]
  }
  // Sending and searching wait for a server.
  for (const domain of ['http', 'ipc', 'ipc', 'db_rpc']) notePressureSlowOp(domain, Date.now(), 9_000)
  // Lets the watch take samples of the processor time. Of the four slow operations, `db_rpc` alone
  // counts as local evidence, and one is not enough for a verdict.
  vi.advanceTimersByTime(11_000)
  expect(judge()).toEqual(['none', false, 1])
  notePressureSlowOp('db_rpc', Date.now(), 1_000)
  expect(judge()).toEqual(['system_pressure', false, 2])
  expect(assessPressure(Date.now()).slowDomains).toEqual(expect.arrayContaining(['http', 'ipc', 'db_rpc']))
  // After a minute the slow operations no longer count.
  vi.advanceTimersByTime(61_000)
  expect(judge()).toEqual(['none', false, 0])
  // Time jumps without a tick, so there is no recent sample of the processor. Two local operations
  // then lead to no verdict.
  vi.setSystemTime(Date.now() + 70_000)
  notePressureSlowOp('db_rpc', Date.now(), 1_000)
  notePressureSlowOp('db_rpc', Date.now(), 1_000)
  expect(judge()).toEqual(['none', true, 2])
})
