/*
 * Checks which callers of `CoalescedRefresh` share a run and when each run starts. Every test
 * makes its calls at set times on a fake clock, then `finish` lets all timers run out and returns
 * the answers in the order of the calls, with the start times in seconds.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { CoalescedRefresh, CoalescedRefreshReset } from './coalesced-refresh.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const FRESH = { force: true, fresh: true }

/** Each run takes a second and returns its number. The interval is ten seconds. */
const createGate = (failingRun?: number) => {
  const start = Date.now()
  const startSeconds: number[] = []
  const gate = new CoalescedRefresh(async () => {
    // `push` returns the new length, so the first run has the number 1.
    const number = startSeconds.push((Date.now() - start) / 1000)
    await new Promise(resolve => setTimeout(resolve, 1000))
    if (number === failingRun) throw new Error('failed')
    return number
  }, 10_000)
  const calls: Promise<number | string>[] = []
  const toWord = (error: unknown) => (error instanceof CoalescedRefreshReset ? 'reset' : 'failed')
  // Failures become words at once, so no rejection stays unhandled while the clock moves on.
  const call = (options = {}) => void calls.push(gate.refresh(options).catch(toWord))
  const finish = async () => {
    await vi.runAllTimersAsync()
    return { answers: await Promise.all(calls), startSeconds }
  }
  return { gate, call, finish }
}

test.each([
  [undefined, 1],
  [1, 'failed'],
])(
  'callers join a run, and those soon after it share one at the end of the interval',
  async (failing, first) => {
    // The first run ends at 1 s, whether it fails or not. The calls at 2 s and 7 s both wait for 1
    // + 10 = 11 s.
    const { call, finish } = createGate(failing)
    for (const options of [{}, { force: true }, { fresh: true }]) call(options)
    await vi.advanceTimersByTimeAsync(2000)
    call()
    await vi.advanceTimersByTimeAsync(5000)
    call()
    expect(await finish()).toEqual({ answers: [first, first, first, 2, 2], startSeconds: [0, 11] })
  },
)

test('a clock that is set back by an hour holds up no call', async () => {
  const { call, finish } = createGate()
  call()
  await vi.advanceTimersByTimeAsync(2000)
  vi.setSystemTime(Date.now() - 3_600_000)
  call()
  // The second run starts at 2 - 3600 = -3598 s, without a wait.
  expect(await finish()).toEqual({ answers: [1, 2], startSeconds: [0, -3598] })
})

test('a forced call also answers the waiting ones; new calls share one run after it, even when it fails', async () => {
  const { call, finish } = createGate(2)
  call()
  await vi.advanceTimersByTimeAsync(2000)
  // The forced call starts run 2 at 2 s and takes the waiting call along. Both fresh calls share
  // run 3, which starts when run 2 fails at 3 s.
  for (const options of [{}, { force: true }, FRESH, FRESH]) call(options)
  await vi.advanceTimersByTimeAsync(1500)
  call(FRESH)
  expect(await finish()).toEqual({ answers: [1, 'failed', 'failed', 3, 3, 4], startSeconds: [0, 2, 3, 4] })
})

test('a reset cancels what waits, and the run from before it does not touch later ones', async () => {
  const { gate, call, finish } = createGate()
  call()
  await vi.advanceTimersByTimeAsync(2000)
  call()
  gate.reset()
  call()
  call(FRESH)
  await vi.advanceTimersByTimeAsync(500)
  gate.reset()
  call()
  // Run 2 ends at 3 s, during run 3. It must not clear that run, which the last call joins at 3.2
  // s.
  await vi.advanceTimersByTimeAsync(700)
  call()
  expect(await finish()).toEqual({ answers: [1, 'reset', 2, 'reset', 3, 3], startSeconds: [0, 2, 2.5] })
})
