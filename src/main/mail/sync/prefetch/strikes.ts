// What keeps the prefetch from asking for the same thing for ever. A refusal counts against the message, which is given
// up; a network failure counts against the conversation, which only rests.

const MAX_FAILURES_PER_EMAIL = 3
const MAX_NETWORK_FAILURES_PER_THREAD = 3
const NETWORK_COOLDOWN_MS = 10 * 60_000

export class MessageStrikes {
  readonly #counts = new Map<string, number>()
  readonly blacklist = new Set<string>()

  strike(emailId: string): Readonly<{ attempt: number; blacklisted: boolean }> {
    const attempt = (this.#counts.get(emailId) ?? 0) + 1
    const blacklisted = attempt >= MAX_FAILURES_PER_EMAIL
    if (blacklisted) {
      this.blacklist.add(emailId)
      this.#counts.delete(emailId)
    } else this.#counts.set(emailId, attempt)
    return { attempt, blacklisted }
  }

  forgive(emailId: string): void {
    this.#counts.delete(emailId)
  }
}

export class NetworkStrikes {
  /** A count outlives its cooldown, so a conversation that keeps failing gets one attempt after each. */
  readonly #counts = new Map<string, number>()
  readonly #cooldownEnds = new Map<string, number>()

  /** `cooldownMs` is 0 while the conversation has attempts left. */
  strike(threadId: string, now: number): Readonly<{ attempt: number; cooldownMs: number }> {
    const attempt = (this.#counts.get(threadId) ?? 0) + 1
    this.#counts.set(threadId, attempt)
    if (attempt < MAX_NETWORK_FAILURES_PER_THREAD) return { attempt, cooldownMs: 0 }
    this.#cooldownEnds.set(threadId, now + NETWORK_COOLDOWN_MS)
    return { attempt, cooldownMs: NETWORK_COOLDOWN_MS }
  }

  /** Takes the last strike back: it has turned out to be part of an outage. */
  refund(threadId: string): void {
    const count = this.#counts.get(threadId) ?? 0
    if (count > 1) this.#counts.set(threadId, count - 1)
    else this.#counts.delete(threadId)
    this.#cooldownEnds.delete(threadId)
  }

  forgive(threadId: string): void {
    this.#counts.delete(threadId)
    this.#cooldownEnds.delete(threadId)
  }

  /** The conversations that rest, each with the time at which it may be picked again. */
  listCooldowns(now: number): ReadonlyMap<string, number> {
    return dropEnded(this.#cooldownEnds, now)
  }
}

/** Removes the entries whose end time has come, and answers the same map. */
export const dropEnded = (endTimes: Map<string, number>, now: number): ReadonlyMap<string, number> => {
  for (const [id, endTime] of endTimes) if (endTime <= now) endTimes.delete(id)
  return endTimes
}
