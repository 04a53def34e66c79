export type CancelTimer = () => void

export type Clock = Readonly<{
  /** Milliseconds since the epoch, like the times in the queue. */
  now(): number
  /**
   * Measures how long something takes. Never goes back, even when the system's clock is set back. Stands still while
   * the computer sleeps.
   */
  elapsedMs(): number
  startTimer(delayMs: number, fire: () => void): CancelTimer
}>

/**
 * Whether something happened less than `withinMs` ago. A time that lies further ahead was noted before the system's
 * clock was set back; it must not count as recent until the clock has caught up.
 */
export const isRecent = (atMs: number, nowMs: number, withinMs: number): boolean =>
  Math.abs(nowMs - atMs) < withinMs

/** Node fires a timer with a longer delay at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1

/** The clock of the system. Its timers do not keep the process running. */
export const systemClock: Clock = {
  now: () => Date.now(),
  elapsedMs: () => Math.floor(performance.now()),
  startTimer(delayMs, fire) {
    const timer = setTimeout(fire, Math.min(Math.max(0, delayMs), LONGEST_TIMER_MS)).unref()
    return () => clearTimeout(timer)
  },
}

/** A timer that replaces its earlier time when it is armed again. */
export class SingleTimer {
  readonly #clock: Clock
  #cancel: CancelTimer | undefined

  constructor(clock: Clock) {
    this.#clock = clock
  }

  get isArmed(): boolean {
    return this.#cancel !== undefined
  }

  arm(delayMs: number, fire: () => void): void {
    this.cancel()
    this.#cancel = this.#clock.startTimer(delayMs, () => {
      this.#cancel = undefined
      fire()
    })
  }

  cancel(): void {
    this.#cancel?.()
    this.#cancel = undefined
  }
}
