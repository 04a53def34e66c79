// Tells whether the change stream can be trusted to bring new mail, so that the periodic sweep may slow down.

const HEALTHY_CONFIRM_ROUNDS = 2
/** Longer than the server holds two requests, so a quiet stream stays healthy. */
const HEALTHY_STALENESS_MS = 60_000
const UNHEALTHY_SIGNAL_FAIL_STREAK = 3

export class StreamHealth {
  #failures = 0
  #lastSuccessAt = 0
  #successStreak = 0
  /** Wakes in a row that the owner did not consume. */
  #signalFailStreak = 0
  /** Heartbeats since the last wake. */
  #quietStreak = 0

  /** Failed requests in a row. */
  get failures(): number {
    return this.#failures
  }

  isHealthy(now: number): boolean {
    return (
      this.#successStreak >= HEALTHY_CONFIRM_ROUNDS &&
      now - this.#lastSuccessAt <= HEALTHY_STALENESS_MS &&
      this.#signalFailStreak < UNHEALTHY_SIGNAL_FAIL_STREAK
    )
  }

  recordFailure(): void {
    this.#failures++
    this.#successStreak = 0
  }

  recordAnswer(now: number): void {
    this.#failures = 0
    this.#lastSuccessAt = now
    this.#successStreak++
  }

  recordWake({ isConsumed }: Readonly<{ isConsumed: boolean }>): void {
    this.#quietStreak = 0
    this.#signalFailStreak = isConsumed
      ? 0
      : Math.min(this.#signalFailStreak + 1, UNHEALTHY_SIGNAL_FAIL_STREAK)
  }

  /** Forgets failed wakes after a long quiet time. Otherwise only new mail could make the stream healthy again. */
  recordHeartbeat(): void {
    this.#quietStreak++
    if (this.#quietStreak >= UNHEALTHY_SIGNAL_FAIL_STREAK && this.#signalFailStreak > 0)
      this.#signalFailStreak--
  }
}
