import { setImmediate as nextTurn } from 'node:timers/promises'
import type { Clock } from '#main/foundation/clock.ts'

type Timer = Readonly<{ dueAt: number; fire: () => void }>

/** Creates a clock that stands still until the test moves it. */
export const manualClock = (startsAt = Date.now()) => {
  let now = startsAt
  const timers = new Set<Timer>()
  const inOrder = () => [...timers].sort((one, other) => one.dueAt - other.dueAt)
  const clock: Clock = {
    now: () => now,
    elapsedMs: () => now,
    startTimer(delayMs, fire) {
      const timer = { dueAt: now + Math.max(0, delayMs), fire }
      timers.add(timer)
      return () => void timers.delete(timer)
    },
  }
  return {
    ...clock,
    armedDelays: () => inOrder().map(({ dueAt }) => dueAt - now),
    /** Moves the clock. Promises that need no input or output settle between two timers. */
    async advance(ms: number): Promise<void> {
      const end = now + ms
      for (;;) {
        await nextTurn()
        const [timer] = inOrder()
        if (!timer || timer.dueAt > end) break
        timers.delete(timer)
        now = timer.dueAt
        timer.fire()
      }
      now = end
    },
  }
}
