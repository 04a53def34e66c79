/*
 * Holds each run open with a promise that the test resolves by hand, so that further calls arrive
 * while it is under way.
 */
import { expect, test } from 'vitest'
import { repeatWhileAsked } from './repeat-while-asked.ts'

test('runs the work once more for all requests that came meanwhile', async () => {
  const runs: PromiseWithResolvers<void>[] = []
  const update = repeatWhileAsked(() => {
    const run = Promise.withResolvers<void>()
    runs.push(run)
    return run.promise
  })

  const calls = [update(), update(), update()]
  expect(runs).toHaveLength(1)
  runs[0]?.resolve()
  await expect.poll(() => runs).toHaveLength(2)
  runs[1]?.resolve()
  await Promise.all(calls)

  // Once all calls have settled, a new one starts its run at once.
  void update()
  expect(runs).toHaveLength(3)
})
