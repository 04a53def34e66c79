import { afterUse } from './after-use.ts'

const TICK_MS = 100
/** Even a busy machine lets the process run as often as this. */
const LONGEST_TICK_MS = 1000

/** Answers how long it has run. It stands still while the machine lets no process run, as when it sleeps. */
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
