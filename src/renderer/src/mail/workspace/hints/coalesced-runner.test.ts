/*
 * Drives the runner with a manual clock and with runs that end only when the test resolves them.
 * Each run records its start time, and the expectations compare these times. Advancing by 0 lets
 * promise callbacks run without moving the clock.
 */
import { expect, test } from 'vitest'
import { manualClock } from '#tests/support/manual-clock.ts'
import { createCoalescedRunner } from './coalesced-runner.ts'

/** `ends` has a function for each run so far, which ends it. */
const createRunner = () => {
  const clock = manualClock(0)
  const ends: (() => void)[] = []
  const starts: number[] = []
  const refresh = () => {
    const { promise, resolve } = Promise.withResolvers<void>()
    ends.push(resolve)
    starts.push(clock.now())
    return promise
  }
  const { startTimer } = clock
  const runner = createCoalescedRunner(refresh, { delayMs: 250, maxRunMs: 10_000, startTimer })
  return { clock, ends, starts, runner }
}

test('changes of one moment share a run, and those during a run lead to one more', async () => {
  const { clock, ends, starts, runner } = createRunner()
  runner.schedule()
  await clock.advance(200)
  runner.schedule()
  await clock.advance(100)
  // The call at 200 does not restart the delay, so the run begins at 250 and not at 450.
  expect(starts).toEqual([250])

  runner.schedule()
  runner.runNow()
  await clock.advance(1000)
  expect(starts).toEqual([250])
  ends[0]?.()
  await clock.advance(0)
  ends[1]?.()
  await clock.advance(1000)
  expect(starts).toEqual([250, 1300])

  // The run that starts at once also covers the waiting request.
  runner.schedule()
  runner.runNow()
  ends[2]?.()
  await clock.advance(1000)
  expect(starts).toEqual([250, 1300, 2300])
})

test('a run that hangs is tried again twice, and its late end does not end a later one', async () => {
  const { clock, ends, starts, runner } = createRunner()
  runner.runNow()
  await clock.advance(10_000)
  ends[0]?.()
  runner.schedule()
  await clock.advance(0)
  // The late end belongs to run 1 while run 2 is current, so it is ignored. Otherwise the
  // scheduled request would already have started a third run.
  expect(starts).toEqual([0, 10_000])
  ends[1]?.()
  await clock.advance(0)
  expect(starts).toEqual([0, 10_000, 10_000])
  await clock.advance(100_000)
  // The normal end of run 2 reset the count. Runs 3 and 4 time out and are repeated; run 5 is the
  // third timeout in a row and is not.
  expect(starts).toEqual([0, 10_000, 10_000, 20_000, 30_000])

  runner.runNow()
  expect(starts).toHaveLength(6)
  runner.schedule()
  runner.dispose()
  ends[5]?.()
  runner.runNow()
  await clock.advance(100_000)
  expect([starts.length, clock.armedDelays()]).toEqual([6, []])
})
