// Keeps the prefetch from asking for the same message for ever: a refusal counts against it, and the third gives it up.

const MAX_FAILURES_PER_EMAIL = 3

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

/** Removes the entries whose end time has come, and returns the same map. */
export const dropEnded = (endTimes: Map<string, number>, now: number): ReadonlyMap<string, number> => {
  for (const [id, endTime] of endTimes) if (endTime <= now) endTimes.delete(id)
  return endTimes
}
