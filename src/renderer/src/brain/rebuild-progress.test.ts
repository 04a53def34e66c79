/*
 * Checks the eased progress of a rebuild with simulated time. openProgress runs the composable in
 * its own effect scope, which stands in for a component, and hands out the reactive state that a
 * store would provide. watchFor sets the reported value, lets the watcher run and then samples
 * once a second, which is four ticks of 250 ms.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope, nextTick, reactive } from 'vue'
import type { BrainRebuildPhase } from '#shared/types/email-brain.ts'
import { useRebuildProgress } from './rebuild-progress.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const openProgress = (isRunning = false) => {
  const rebuild = reactive({
    rebuilding: isRunning,
    rebuildPhase: null as BrainRebuildPhase | null,
    rebuildPercent: null as number | null,
  })
  const scope = effectScope()
  const progress = scope.run(() => useRebuildProgress(rebuild))
  return {
    rebuild,
    close: () => scope.stop(),
    /** Returns the whole percentage after each second. */
    async watchFor(seconds: number, reported: number | null = rebuild.rebuildPercent) {
      rebuild.rebuildPercent = reported
      // The watcher on rebuilding runs asynchronously. Without this wait the interval would not
      // have started before the clock moves.
      await nextTick()
      return Array.from({ length: seconds }, () => {
        vi.advanceTimersByTime(1000)
        return progress?.wholePercent.value ?? null
      })
    },
  }
}

test('the progress moves smoothly towards the reported value, never goes back and never exceeds 100 percent', async () => {
  const { rebuild, watchFor, close } = openProgress()
  rebuild.rebuilding = true
  const shown = [
    ...(await watchFor(30, 30)),
    ...(await watchFor(5, 20)),
    ...(await watchFor(20, null)),
    ...(await watchFor(60, 150)),
  ]
  expect(shown).toEqual(shown.toSorted((one, other) => Number(one) - Number(other)))
  // Index 29 is the last second with 30 reported, and 30 to 34 are those with 20: the lower report
  // leaves the bar in place.
  expect(shown.slice(29, 35)).toEqual(Array(6).fill(30))
  // Index 54 ends the 20 seconds without a report, in which the bar heads for 90.
  expect(Number(shown[54])).toBeGreaterThan(60)
  expect(shown.at(-1)).toBe(100)

  rebuild.rebuildPhase = 'failed'
  rebuild.rebuilding = false
  expect(await watchFor(2)).toEqual([null, null])
  close()
  expect(vi.getTimerCount()).toBe(0)
})

test('while the server reports no progress, the bar stops short of the end', async () => {
  const { rebuild, watchFor, close } = openProgress()
  rebuild.rebuilding = true
  expect((await watchFor(300)).at(-1)).toBe(90)
  close()
  // The rebuild is still running here, so it is the end of the scope that clears the interval.
  expect(vi.getTimerCount()).toBe(0)
})

test('a rebuild that ran before the screen opened has no progress', async () => {
  const { watchFor, close } = openProgress(true)
  // The watcher reacts to changes alone, and rebuilding was true from the start, so even a
  // reported 40 shows nothing.
  expect(await watchFor(2, 40)).toEqual([null, null])
  close()
})
