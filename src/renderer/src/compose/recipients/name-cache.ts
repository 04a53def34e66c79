import { Semaphore } from '#shared/semaphore.ts'

/** From a bare address to its name; empty when it has none. */
export type NameLookup = (address: string) => Promise<string>

/** Names and misses together. */
export const NAME_CACHE_MAX = 500
export const NAME_MISS_TTL_MS = 10 * 60_000

/** A message to hundreds would ask the backend for each of them at the same moment. */
const LOOKUPS_AT_ONCE = 8

const ALREADY_KNOWN = Promise.resolve()

/** The names of bare addresses. No address is looked up twice at a time, whoever asks. */
export class RecipientNameCache {
  readonly #names = new Map<string, string>()
  /** Until when an address without a name is not looked up again. */
  readonly #misses = new Map<string, number>()
  readonly #pending = new Map<string, Promise<void>>()
  readonly #places = new Semaphore(LOOKUPS_AT_ONCE)
  readonly #now: () => number

  constructor(now: () => number = Date.now) {
    this.#now = now
  }

  get(address: string): string | undefined {
    return this.#names.get(address)
  }

  /** Settles when `get` knows the outcome. A lookup that fails counts as a miss. */
  resolve(address: string, lookup: NameLookup): Promise<void> {
    if (this.#names.has(address) || (this.#misses.get(address) ?? 0) > this.#now()) return ALREADY_KNOWN
    const running = this.#pending.get(address)
    if (running) return running

    const settled: Promise<void> = this.#lookUp(
      address,
      lookup,
      () => this.#pending.get(address) === settled,
    ).then(name => {
      if (this.#pending.get(address) !== settled) return
      this.#pending.delete(address)
      this.#record(address, name)
    })
    this.#pending.set(address, settled)
    return settled
  }

  /** Also drops the answers that are still on their way. */
  clear(): void {
    this.#names.clear()
    this.#misses.clear()
    this.#pending.clear()
  }

  async #lookUp(address: string, lookup: NameLookup, isWanted: () => boolean): Promise<string> {
    await this.#places.acquire()
    try {
      return isWanted() ? await lookup(address) : ''
    } catch {
      return ''
    } finally {
      this.#places.release()
    }
  }

  #record(address: string, name: string): void {
    if (this.#names.size + this.#misses.size >= NAME_CACHE_MAX) {
      this.#names.clear()
      this.#misses.clear()
    }
    if (name) {
      this.#names.set(address, name)
      this.#misses.delete(address)
    } else this.#misses.set(address, this.#now() + NAME_MISS_TTL_MS)
  }
}
