/*
 * Checks the back-off windows and outage reports of RateLimitGate with hand-driven clocks, so no
 * test has to wait. Tests get a fresh gate from openGate and, where time matters, move it by
 * assigning to the returned clock object. setBackMs separates the system time from the elapsed
 * time.
 */
import { expect, test } from 'vitest'
import { type ProviderHealthChange, RateLimitGate } from './rate-limit-gate.ts'

const ANN = 'gmail-ann@example.org'
const BOB = 'outlook-bob@example.org'

const openGate = () => {
  const clock = { time: 0, setBackMs: 0 }
  const gate = new RateLimitGate({ now: () => clock.time - clock.setBackMs, elapsedMs: () => clock.time })
  const changes: ProviderHealthChange[] = []
  // Listeners run in the order they were added, so this one throws before the recording one is
  // reached. The recorded changes thus also show that a failure does not stop the rest.
  gate.onProviderHealthChange(() => {
    throw new Error('The first listener fails')
  })
  const unsubscribe = gate.onProviderHealthChange(change => changes.push(change))
  return { clock, gate, changes, unsubscribe }
}

test.each([undefined, 0, -5])('a throttle with the delay %s holds for 30 s', delayMs => {
  const { gate } = openGate()
  gate.recordThrottle(ANN, delayMs)
  expect(gate.throttledUntil(ANN)).toBe(30_000)
})

test('a window is never shortened, outlasts a recovery and ends on time, also when the clock is set back', () => {
  const { clock, gate } = openGate()
  gate.recordThrottle(ANN, 60_000)
  gate.recordThrottle(ANN, 10_000)
  gate.recordThrottle(BOB, 10_000)
  gate.recordThrottle(BOB, 90_000)
  gate.recordThrottle('', 90_000)
  gate.recordProviderRecovered(ANN)
  clock.time = 59_999
  // By the system time ANN now has 3,600,001 ms left, by the elapsed time 1 ms. The smaller one
  // counts.
  clock.setBackMs = 3_600_000
  expect(gate.throttledAccountIds()).toEqual([ANN, BOB])
  clock.time = 60_000
  expect(gate.throttledAccountIds()).toEqual([BOB])
})

test('a window ends also while the computer sleeps', () => {
  const { clock, gate } = openGate()
  gate.recordThrottle(ANN, 3_600_000)
  // A negative value puts the system time ahead: 1,000 ms are left by it, 3,600,000 by the elapsed
  // time, which stands at 0.
  clock.setBackMs = -3_599_000
  expect(gate.throttledUntil(ANN)).toBe(3_600_000)
  clock.setBackMs = -3_600_000
  expect(gate.isThrottled(ANN)).toBe(false)
})

test('an outage is announced once, keeps its first report and ends with a recovery', () => {
  const { clock, gate, changes } = openGate()
  gate.recordProviderRecovered(BOB)
  clock.time = 1000
  expect(gate.recordProviderOutage(BOB, { reason: 'provider_timeout', backoff: false })).toBe(0)
  expect(gate.isThrottled(BOB)).toBe(false)

  clock.time = 2000
  // The report above started no back-off, so these are strikes 1 to 3, with bounds of 15 to 30 s,
  // 30 to 60 s and 60 to 120 s.
  const delays = [1, 2, 3].map(() => gate.recordProviderOutage(BOB, { provider: 'google', reason: 'other' }))
  for (const [index, delayMs] of delays.entries()) {
    expect(delayMs).toBeGreaterThanOrEqual(15_000 * 2 ** index)
    expect(delayMs).toBeLessThanOrEqual(30_000 * 2 ** index)
  }
  expect(gate.recordProviderOutage(BOB, { retryAfterMs: 500_000 })).toBe(500_000)
  expect(gate.throttledUntil(BOB)).toBe(502_000)
  const cause = { accountId: BOB, provider: 'outlook', reason: 'provider_timeout' }
  expect(gate.providerHealthSnapshot().degraded).toEqual([
    { ...cause, state: 'degraded', since: 1000, lastOkAt: 0 },
  ])

  clock.time = 5000
  gate.recordProviderRecovered(BOB)
  expect(gate.isProviderDegraded(BOB)).toBe(false)
  expect(changes).toEqual([
    { ...cause, from: 'healthy', to: 'degraded' },
    { ...cause, from: 'degraded', to: 'healthy', degradedMs: 4000 },
  ])
})

test('a cleared account is not announced, and a removed listener is not called', () => {
  const { gate, changes, unsubscribe } = openGate()
  gate.recordProviderOutage(ANN)
  gate.clear(ANN)
  expect([gate.isThrottled(ANN), gate.providerHealthSnapshot().degraded]).toEqual([false, []])
  unsubscribe()
  gate.recordProviderOutage(BOB)
  // The one change is the outage of ANN.
  expect(changes).toHaveLength(1)
})
