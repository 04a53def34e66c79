import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { createAnrAutoUpload, type HangContext, waitForQuietWindow } from './hang-auto-upload.ts'

/** Starts with a main loop that has just stalled, until the test sets `isQuiet`. */
const openAutoUpload = ({ isInternal = true, status = 'success' } = {}) => {
  const world = { isInternal, status, isQuiet: false, uploads: 0 }
  let waiting: (() => void)[] = []
  const { configureAnrAutoUpload, requestAnrAutoUpload } = createAnrAutoUpload({
    msSinceLastStall: () => (world.isQuiet ? 60_000 : 0),
    // Ignores the requested time: a waiting upload sleeps until `quiet` wakes it.
    sleep: () => new Promise<void>(resolve => waiting.push(resolve)),
    async uploadLogs(_onProgress, { trigger }) {
      expect(trigger).toBe('anr_auto')
      world.uploads += 1
      return { status: world.status }
    },
  })
  configureAnrAutoUpload({ isDogfood: async () => world.isInternal })
  return {
    world,
    async hang(...contexts: HangContext[]) {
      for (const context of contexts) requestAnrAutoUpload(context)
      // Requests return nothing to wait for, so this gives their promise callbacks a turn to get
      // as far as the wait or the upload.
      await nextTurn()
    },
    async quiet() {
      // Must be set before the waking, because a woken upload looks at the last stall again and
      // would go back to sleep.
      world.isQuiet = true
      for (const wake of waiting) wake()
      waiting = []
      await nextTurn()
      return world.uploads
    },
  }
}

test('twenty hangs lead to two uploads at most, and only when the main loop is quiet', async () => {
  const { world, hang, quiet } = openAutoUpload()
  // Even counts are hangs of a page and odd ones of the main process. The first and third take the
  // two places, the second and fourth join them, and later ones are refused.
  for (let count = 0; count < 20; count++) await hang(count % 2 ? 'main' : 'renderer')
  expect(world.uploads).toBe(0)
  expect(await quiet()).toBeLessThanOrEqual(2)
  await hang('main', 'renderer', 'main')
  expect(world.uploads).toBeLessThanOrEqual(2)
})

test('a hang of the main process uses the upload that waits for a page, and does not count separately', async () => {
  const { hang, quiet } = openAutoUpload()
  await hang('renderer')
  await hang('main')
  expect(await quiet()).toBe(1)
  await hang('renderer')
  // The loop is still quiet, so this upload did not have to wait. That it was allowed shows that
  // the two hangs before took one place together.
  expect(await quiet()).toBe(2)
  await hang('renderer')
  expect(await quiet()).toBe(2)
})

test('nothing is uploaded for an ordinary user, even if they sign in while an upload waits', async () => {
  const { world, hang, quiet } = openAutoUpload({ isInternal: false })
  await hang('main', 'renderer')
  expect(await quiet()).toBe(0)

  Object.assign(world, { isInternal: true, isQuiet: false })
  await hang('renderer')
  // The user was internal when the hang was accepted, so only the second check, after the wait,
  // can stop this upload.
  world.isInternal = false
  expect(await quiet()).toBe(0)
})

test('an upload that was refused because another one was running may be tried again, and a failed one counts', async () => {
  const { world, hang, quiet } = openAutoUpload({ status: 'already_in_progress' })
  await quiet()
  for (let count = 0; count < 5; count++) await hang('renderer')
  expect(world.uploads).toBe(5)
  world.status = 'failed'
  for (let count = 0; count < 5; count++) await hang('renderer')
  // The five refused uploads gave their places back, so two failed ones still fit before the
  // limit: 5 + 2.
  expect(world.uploads).toBe(7)
})

test('the wait for a quiet main loop has a limit', async () => {
  const wait = { msSinceLastStall: () => 0, sleep: async () => undefined }
  // The wait adds up its poll intervals instead of reading a clock, so 60 sleeps of 2,000 ms reach
  // the limit at once here. Below, a stall exactly 10,000 ms ago already counts as quiet.
  expect(await waitForQuietWindow(wait)).toEqual({ outcome: 'deadline', waitedMs: 120_000 })
  expect(await waitForQuietWindow({ ...wait, msSinceLastStall: () => 10_000 })).toEqual({
    outcome: 'quiet',
    waitedMs: 0,
  })
})
