export type CancelTimer = () => void

export type Clock = Readonly<{
  /** Epoch milliseconds, like the times in the queue. */
  now(): number
  /**
   * Only goes forward, also when the system's clock is set back: for how long something takes. Stands still while the
   * computer sleeps.
   */
  elapsedMs(): number
  startTimer(delayMs: number, fire: () => void): CancelTimer
}>

/**
 * Whether it happened less than `withinMs` ago. What lies as far ahead was noted before the system's clock was set back,
 * and would otherwise count as recent until that has caught up.
 */
export const isRecent = (atMs: number, nowMs: number, withinMs: number): boolean =>
  Math.abs(nowMs - atMs) < withinMs

/** Node fires a longer timer at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1

/** Its timers do not hold the process open. */
export const systemClock: Clock = {
  now: () => Date.now(),
  elapsedMs: () => Math.floor(performance.now()),
  startTimer(delayMs, fire) {
    const timer = setTimeout(fire, Math.min(Math.max(0, delayMs), LONGEST_TIMER_MS)).unref()
    return () => clearTimeout(timer)
  },
}

/** A timer that is armed at most once: arming it again replaces the earlier time. */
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
