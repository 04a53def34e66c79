/*
 * Checks both outcomes of the race in finishTracking with ten milliseconds of patience: a shutdown
 * that settles and one that never does.
 */
import { expect, test } from 'vitest'
import { finishTracking } from './quit.ts'

test('usage events that the backend does not accept in time are stored on the disk', async () => {
  const done: string[] = []
  const finish = (shutdown: Promise<void>) =>
    finishTracking({ shutdown: () => shutdown, persistNow: () => void done.push('stored') }, 10)
  await finish(Promise.resolve())
  expect(done).toEqual([])
  await finish(new Promise(() => undefined))
  expect(done).toEqual(['stored'])
})
