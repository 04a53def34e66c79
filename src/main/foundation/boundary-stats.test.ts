/*
 * Checks the size estimates, the figures per window of time and the report on recurring slow
 * calls. The figures and slow times live in the module and are shared by the tests, so each test
 * uses operations of its own, and draining resets the figures.
 */
import { afterEach, expect, test, vi } from 'vitest'
import {
  type BoundaryRecurrence,
  drainBoundaryStats,
  estimatePayloadBytes,
  recordBoundary,
  setBoundaryRecurrenceSink,
} from './boundary-stats.ts'

afterEach(() => vi.useRealTimers())

test.each<[unknown, number]>([
  [undefined, 0],
  ['abc', 6],
  [7, 8],
  [[], 2],
  [[1, 2, 3], 6],
  [[{ a: 10 }], 16],
  [[10n, 1], 512],
  [{}, 64],
  [{ name: 'ab', count: 1 }, 100],
  [{ list: [1, 2] }, 68],
  [new Uint8Array(1000), 1000],
  [{ bytes: new Uint8Array(1000) }, 1064],
])('estimated size of %o is %i bytes', (payload, bytes) => {
  // The record with `name` and `count` gives 64 + 4 + 32 = 100. A bigint has no JSON form, so that
  // list counts 2 × 256 = 512.
  expect(estimatePayloadBytes(payload)).toBe(bytes)
})

test('a window of time counts all calls, the slow ones and the highest values, and then starts again', () => {
  recordBoundary('db_rpc', 'mail:getEmail', 999, 2048)
  recordBoundary('db_rpc', 'mail:getEmail', 1000, 0, 4)
  recordBoundary('push', 'mailEmailsUpdated', 0, 6 * 1024 * 1024)
  expect(drainBoundaryStats()).toMatchObject({
    db_rpc_calls: 2,
    db_rpc_slow: 1,
    db_rpc_max_ms: 1000,
    db_rpc_max_kb: 2,
    ipc_calls: 0,
    push_slow: 1,
    push_max_kb: 6144,
  })
  // Three boundaries with four figures each make twelve zeros.
  expect(Object.values(drainBoundaryStats())).toEqual(Array(12).fill(0))
})

test('the fifth slow call within ten minutes is reported once', () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const told: BoundaryRecurrence[] = []
  setBoundaryRecurrenceSink(recurrence => void told.push(recurrence))
  for (let crossing = 1; crossing <= 9; crossing += 1) {
    // The fifth call lasts 1005.4 ms, reported as 1005. Calls six to nine then start a new list of
    // four.
    recordBoundary('ipc', 'mailListWindowRead', 1000.4 + crossing, 0)
    vi.setSystemTime(Date.now() + 60_000)
  }
  expect(told).toEqual([
    { boundary: 'ipc', op: 'mailListWindowRead', count: 5, windowMs: 600_000, lastDurationMs: 1005 },
  ])
  // Also after the system's clock was set back.
  for (const laterMs of [-3_600_000, 600_000]) {
    vi.setSystemTime(Date.now() + laterMs)
    recordBoundary('ipc', 'mailListWindowRead', 1000, 0)
  }
  // An hour back, those four times lie 56 to 59 minutes ahead and are dropped. Ten minutes later
  // the next one is exactly 600,000 ms old and drops out too.
  expect(told).toHaveLength(1)
})
