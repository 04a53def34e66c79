import { SingleTimer, systemClock } from '#main/foundation/clock.ts'

const MAX_RECONNECT_ATTEMPTS = 10

/** Schedules the attempts to reconnect, each after a longer wait. Their number is limited for each outage. */
export class ReconnectLadder {
  readonly #backoffMs: readonly number[]
  readonly #timer = new SingleTimer(systemClock)
  #attempts = 0

  constructor(backoffMs: readonly number[]) {
    this.#backoffMs = backoffMs
  }

  /** The number of attempts since the connection last worked. */
  get attempts(): number {
    return this.#attempts
  }

  /** Schedules an attempt and returns the wait before it, or undefined when no attempts are left. */
  scheduleNext(leastDelayMs: number, attempt: () => void): number | undefined {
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
