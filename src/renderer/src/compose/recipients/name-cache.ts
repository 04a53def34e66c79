import { Semaphore } from '#shared/semaphore.ts'

/** Finds the name of a bare address. Empty when it has none. */
export type NameLookup = (address: string) => Promise<string>

/** Counts the known names and the addresses without one. */
export const NAME_CACHE_MAX = 500
export const NAME_MISS_TTL_MS = 10 * 60_000

/** A message to hundreds of people would otherwise ask the backend for all of them at the same moment. */
const LOOKUPS_AT_ONCE = 8

const ALREADY_KNOWN = Promise.resolve()

/**
 * Remembers the names of bare addresses. An address is not looked up twice at the same time, even for several callers.
 */
export class RecipientNameCache {
  readonly #names = new Map<string, string>()
  /** The time until which an address without a name is not looked up again. */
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

  /**
   * Looks up a name, if needed, and settles when `get` knows the outcome. A lookup that fails counts as one without a
   * name.
   */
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

  /** Forgets everything, also the answers that are still on their way. */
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
