/** Gives each key to one holder at a time, in the order of asking. */
export class KeyedMutex {
  /** Maps each held key to the calls that wait for it. */
  readonly #waiters = new Map<string, (() => void)[]>()

  isHeld(key: string): boolean {
    return this.#waiters.has(key)
  }

  /** Waits for the key, and returns the function that frees it. Call that exactly once. */
  async acquire(key: string): Promise<() => void> {
    const waiters = this.#waiters.get(key)
    if (waiters) await new Promise<void>(resolve => waiters.push(resolve))
    else this.#waiters.set(key, [])
    return () => {
      const next = this.#waiters.get(key)?.shift()
      if (next) next()
      else this.#waiters.delete(key)
    }
  }
}
