import { afterUse } from './after-use.ts'

const TICK_MS = 100
/** The process runs at least once in this time, even on a busy machine. */
const LONGEST_TICK_MS = 1000

/**
 * Starts a stopwatch, and returns a function for its time. It stands still while the machine runs no process, as when
 * it sleeps.
 */
export const startStopwatch = (): (() => number) => {
  let elapsedMs = 0
  let last = performance.now()
  const tick = (): void => {
    const now = performance.now()
    elapsedMs += Math.min(now - last, LONGEST_TICK_MS)
    last = now
  }
  const timer = setInterval(tick, TICK_MS)
  afterUse(() => clearInterval(timer))
  return () => {
    tick()
    return elapsedMs
  }
}
