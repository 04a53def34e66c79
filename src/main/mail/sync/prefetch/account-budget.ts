/**
 * Limits how many fetches each account may cost inside a sliding window. Times are those of a clock that only goes
 * forward.
 */
export class AccountBudget {
  readonly fetchesPerWindow: number
  readonly #windowMs: number
  /** Maps an account to the times of its fetches, oldest first. */
  readonly #fetchTimes = new Map<string, readonly number[]>()

  constructor(fetchesPerWindow: number, windowMs: number) {
    this.fetchesPerWindow = fetchesPerWindow
    this.#windowMs = windowMs
  }

  recordFetch(accountId: string, now: number): void {
    this.#fetchTimes.set(accountId, [...this.#liveFetchTimes(accountId, now), now])
  }

  listSpentAccounts(now: number): readonly string[] {
    return [...this.#fetchTimes.keys()].filter(
      accountId => this.#liveFetchTimes(accountId, now).length >= this.fetchesPerWindow,
    )
  }

  /** Returns when the first of these accounts regains a fetch; null when none has spent any. */
  findRefillTime(accountIds: readonly string[], now: number): number | null {
    const oldestTimes = accountIds.flatMap(accountId => this.#liveFetchTimes(accountId, now).slice(0, 1))
    return oldestTimes.length > 0 ? Math.min(...oldestTimes) + this.#windowMs : null
  }

  #liveFetchTimes(accountId: string, now: number): readonly number[] {
    const times = this.#fetchTimes.get(accountId)?.filter(time => time > now - this.#windowMs) ?? []
    if (times.length > 0) this.#fetchTimes.set(accountId, times)
    else this.#fetchTimes.delete(accountId)
    return times
  }
}
