/** Allows something once within a period of time. `allow` does not count as an event: the caller records it. */
export class RateLimiter2 {
  readonly #windowMs: number
  readonly #now: () => number
  #lastAt: number | undefined

  constructor(windowMs: number, now: () => number = Date.now) {
    this.#windowMs = windowMs
    this.#now = now
  }

  allow(): boolean {
    return this.#lastAt === undefined || this.#now() - this.#lastAt >= this.#windowMs
  }

  record(): void {
    this.#lastAt = this.#now()
  }

  reset(): void {
    this.#lastAt = undefined
  }
}
