/** One holder a key, in the order of asking. */
export class KeyedMutex {
  /** A key is held as long as it has an entry. */
  readonly #waiters = new Map<string, (() => void)[]>()

  isHeld(key: string): boolean {
    return this.#waiters.has(key)
  }

  /** Answers the function that frees the key. Call it exactly once. */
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
