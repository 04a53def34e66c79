import { SUMMARY_INTERVAL_MS, SYMPTOM_MAX_PER_HOUR } from './watch-rules.ts'

/** Lets through no more than a number of things within any window of time. */
export class RateLimiter {
  readonly #cap: number
  readonly #windowMs: number
  readonly #acquiredAtMs: number[] = []

  constructor(cap: number, windowMs: number) {
    this.#cap = cap
    this.#windowMs = windowMs
  }

  tryAcquire(nowMs: number): boolean {
    // A time that lies ahead was noted before the system's clock was set back.
    while (Math.abs(nowMs - (this.#acquiredAtMs[0] ?? nowMs)) >= this.#windowMs) this.#acquiredAtMs.shift()
    if (this.#acquiredAtMs.length >= this.#cap) return false
    this.#acquiredAtMs.push(nowMs)
    return true
  }

  /** For a caller that learns afterwards that nothing was done. */
  refundLast(): void {
    this.#acquiredAtMs.pop()
  }
}

/** What each kind of symptom may send, or write to the disk. */
export const hourlyBudget = (): RateLimiter => new RateLimiter(SYMPTOM_MAX_PER_HOUR, SUMMARY_INTERVAL_MS)
