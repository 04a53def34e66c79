/** Lets at most `max` holders in at once. A freed slot goes to the one that has waited longest. */
export class Semaphore {
  readonly #max: number
  readonly #waiters: (() => void)[] = []
  #inUse = 0

  constructor(max: number) {
    if (!Number.isFinite(max) || max < 1) throw new Error(`Semaphore max must be >=1, got ${max}`)
    this.#max = max
  }

  inUseCount(): number {
    return this.#inUse
  }

  waitersCount(): number {
    return this.#waiters.length
  }

  async acquire(): Promise<void> {
    if (this.#inUse < this.#max) this.#inUse += 1
    else await new Promise<void>(resolve => this.#waiters.push(resolve))
  }

  release(): void {
    if (this.#inUse === 0) throw new Error('Semaphore.release() called with no acquired slot')
    const next = this.#waiters.shift()
    if (next) next()
    else this.#inUse -= 1
  }
}
