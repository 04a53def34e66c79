import { SUMMARY_INTERVAL_MS, SYMPTOM_MAX_PER_HOUR } from './watch-rules.ts'

/** Allows a limited number of actions within any window of time. */
export class RateLimiter {
  readonly #cap: number
  readonly #windowMs: number
  readonly #acquiredAtMs: number[] = []

  constructor(cap: number, windowMs: number) {
    this.#cap = cap
    this.#windowMs = windowMs
  }

  tryAcquire(nowMs: number): boolean {
    // A time in the future was noted before the system's clock was set back.
    while (Math.abs(nowMs - (this.#acquiredAtMs[0] ?? nowMs)) >= this.#windowMs) this.#acquiredAtMs.shift()
    if (this.#acquiredAtMs.length >= this.#cap) return false
    this.#acquiredAtMs.push(nowMs)
    return true
  }

  /** Gives back the last slot when the caller learns afterwards that nothing was done. */
  refundLast(): void {
    this.#acquiredAtMs.pop()
  }
}

/** How often each kind of symptom may be sent or written to the disk. */
export const hourlyBudget = (): RateLimiter => new RateLimiter(SYMPTOM_MAX_PER_HOUR, SUMMARY_INTERVAL_MS)
