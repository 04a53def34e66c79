/*
 * Checks the judging functions at the edges of their limits, without a clock, a thread or a file.
 * The first three tests walk through tables whose rows start with the expected verdict, and pass
 * the row's input as the assertion's message, so that a failure shows which row broke. The last
 * two call the functions directly.
 */
import { expect, test } from 'vitest'
import {
  classifyFocusTier,
  classifyLongFrameNoise,
  formatAnrStack,
  judgeMainAnr,
  judgePingTick,
  resolvePageVisible,
  summarizeDriftWindow,
} from './hang-judges.ts'

const frame = (name: string, filename?: string) => ({
  function: name,
  ...(filename && { filename }),
  lineno: 7,
})

test('the machine is blamed for a hang when the process hardly ran and its stack shows only the watchers', () => {
  const idle = [frame('PerfWatch.perfDriftTick [as run]', '/app/watch.ts'), frame('read', '/app/clock.ts')]
  // Grace wins even over a busy process with a product frame. A duty of 3 is below the limit of 5,
  // so the stack decides: watchers, `node:` files and frames without a file blame nobody, but
  // `sortMail` does. A duty of 5 is no longer below the limit, and -1 means not measured, so both
  // are reported.
  const cases = [
    ['drop_grace', true, 90, [frame('sortMail', '/app/sort.ts')]],
    ['not_scheduled', false, 3, idle],
    [
      'not_scheduled',
      false,
      3,
      [...idle, frame('listOnTimeout', 'node:internal/timers'), frame('evaluated')],
    ],
    ['report', false, 3, [...idle, frame('MailList.sortMail', '/app/sort.ts')]],
    ['report', false, 5, idle],
    ['report', false, -1, idle],
  ] as const
  for (const [verdict, suspendedOrGrace, cpuDutyPct, frames] of cases)
    expect(judgeMainAnr({ suspendedOrGrace, cpuDutyPct, frames }), JSON.stringify(frames)).toBe(verdict)
})

test('a page hangs after five silent seconds of active time', () => {
  const tick = {
    nowActiveMs: 9_000,
    lastPongActiveMs: 4_000,
    everPonged: true,
    suspendedOrGrace: false,
    screenLockedOrHidden: false,
    readStale: false,
    hangActive: false,
  }
  // The base tick is 9000 - 4000 = 5000 ms silent, which just reaches the timeout; a pong at 4001
  // leaves 4999. The last row shows that a reset is decided before an active hang is looked at.
  const cases = [
    ['flag_hang', {}],
    ['idle', { lastPongActiveMs: 4_001 }],
    ['idle', { readStale: true }],
    ['idle', { everPonged: false }],
    ['idle', { hangActive: true }],
    ['reset_baseline', { suspendedOrGrace: true }],
    ['reset_baseline', { screenLockedOrHidden: true, hangActive: true }],
  ] as const
  for (const [decision, change] of cases)
    expect(judgePingTick({ ...tick, ...change }), JSON.stringify(change)).toBe(decision)
})

test('a long frame is blamed on the machine if it was at the start, mostly waited, or was not the only one', () => {
  const long = {
    durationMs: 2_500,
    blockingMs: 1_200,
    frameEndSinceOriginMs: 30_000,
    mainStallOverlaps: false,
  }
  // The base frame blocks for 1200 ms. That is under half of 2500 but not under 1000, and both are
  // required for `env_blocking`, so even a duration of 9000 changes nothing. With 400 both hold,
  // and this is decided before the overlapping stall. A blocking time of -1 is unmeasured, which
  // leaves only the overlap to judge by.
  const cases = [
    ['none', {}],
    ['startup_grace', { frameEndSinceOriginMs: 29_999 }],
    ['none', { frameEndSinceOriginMs: -1 }],
    ['env_blocking', { blockingMs: 400, mainStallOverlaps: true }],
    ['none', { durationMs: 9_000 }],
    ['env_multi_ctx', { blockingMs: -1, mainStallOverlaps: true }],
  ] as const
  for (const [noise, change] of cases)
    expect(classifyLongFrameNoise({ ...long, ...change }), JSON.stringify(change)).toBe(noise)
})

test('a window counts as visible unless its page has said otherwise since it was shown', () => {
  const judge = (reported: boolean | undefined, reportedAtMs: number) =>
    resolvePageVisible({ reported, reportedAtMs, shownAtMs: 200 })
  // The window was shown at 200, so a page that called itself hidden at 199 is outdated; at
  // exactly 200 it is believed.
  expect([judge(undefined, 0), judge(true, 300), judge(false, 199)]).toEqual([true, true, true])
  expect([judge(false, 200), judge(false, 300)]).toEqual([false, false])

  const seen = { screenLocked: false, winShown: true, pageVisible: true }
  expect(classifyFocusTier(seen)).toBe('focused')
  expect(classifyFocusTier({ ...seen, winFocused: false })).toBe('visible_unfocused')
  expect(classifyFocusTier({ ...seen, winFocused: true, screenLocked: true })).toBe('hidden')
})

test('a stack and the delays of a minute fit into a log line', () => {
  expect(formatAnrStack([frame('a b|c', 'x/y/z'), frame('')])).toBe('a_b_c@z:7|anonymous@?:7')
  expect(formatAnrStack([])).toBe('unavailable')
  // The samples run from 59 down to 0, so the result depends on sorting. The 95th percentile is at
  // index ceil(60 * 0.95) - 1 = 56, where the value is 56 too.
  const minute = Array.from({ length: 60 }, (_, index) => 59 - index)
  expect(summarizeDriftWindow(minute)).toEqual({ p95Ms: 56, maxMs: 59 })
  expect(summarizeDriftWindow([])).toEqual({ p95Ms: -1, maxMs: -1 })
})
