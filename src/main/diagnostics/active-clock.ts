// Measures time as the user has experienced it: it stands still while the machine sleeps or the process is frozen.

import { ACTIVE_CREDIT_FUDGE_MS } from './watch-rules.ts'

/** A stale reading contains time that no tick has confirmed. Nothing may be concluded from it. */
export type ActiveReading = Readonly<{ activeMs: number; stale: boolean }>

export class ActiveClock {
  readonly #longestCreditMs: number
  #activeMs = 0
  #lastWallMs: number

  constructor(nowWallMs: number, intervalMs: number) {
    this.#lastWallMs = nowWallMs
    this.#longestCreditMs = intervalMs + ACTIVE_CREDIT_FUDGE_MS
  }

  /**
   * Returns how much real time has passed since the last tick. A late tick adds nothing to the active time, not even a
   * part: many parts would add up.
   */
  tick(nowWallMs: number): number {
    const elapsedMs = this.#sinceLast(nowWallMs)
    if (elapsedMs <= this.#longestCreditMs) this.#activeMs += elapsedMs
    this.#lastWallMs = nowWallMs
    return elapsedMs
  }

  /** Leaves out time that is known to be sleep. */
  skipTo(nowWallMs: number): void {
    this.#lastWallMs = Math.max(this.#lastWallMs, nowWallMs)
  }

  read(nowWallMs: number): ActiveReading {
    const elapsedMs = this.#sinceLast(nowWallMs)
    return {
      activeMs: this.#activeMs + Math.min(elapsedMs, this.#longestCreditMs),
      stale: elapsedMs > this.#longestCreditMs,
    }
  }

  now(nowWallMs: number): number {
    return this.read(nowWallMs).activeMs
  }

  #sinceLast(nowWallMs: number): number {
    return Math.max(0, nowWallMs - this.#lastWallMs)
  }
}
