import { SingleTimer, systemClock } from '#main/foundation/clock.ts'

const MAX_RECONNECT_ATTEMPTS = 10

/** The attempts to come back after a lost connection, each after a longer pause. One outage has one budget. */
export class ReconnectLadder {
  readonly #backoffMs: readonly number[]
  readonly #timer = new SingleTimer(systemClock)
  #attempts = 0

  constructor(backoffMs: readonly number[]) {
    this.#backoffMs = backoffMs
  }

  /** Since the connection was last fine. */
  get attempts(): number {
    return this.#attempts
  }

  /** Answers the pause, or undefined when the budget is spent. */
  climb(leastDelayMs: number, attempt: () => void): number | undefined {
    if (this.#attempts >= MAX_RECONNECT_ATTEMPTS) return undefined
    const delayMs = Math.max(this.#backoffMs[this.#attempts] ?? this.#backoffMs.at(-1) ?? 0, leastDelayMs)
    this.#attempts += 1
    this.#timer.arm(delayMs, attempt)
    return delayMs
  }

  reset(): void {
    this.#attempts = 0
  }

  stop(): void {
    this.#timer.cancel()
  }
}
