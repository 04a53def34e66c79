/** Random numbers from a seed, which are the same on every machine. */
export class Random {
  /**
   * Changes with each draw, so the numbers depend on the order of calls as well as on the seed. An
   * extra draw anywhere shifts all later ones.
   */
  #state: number

  constructor(seed: number) {
    this.#state = seed
  }

  /** Returns a number from 0 to below 1. */
  next(): number {
    // `| 0` wraps the sum to 32 bits, which keeps the state exact however many numbers are drawn.
    this.#state = (this.#state + 0x6d2b79f5) | 0
    let mixed = Math.imul(this.#state ^ (this.#state >>> 15), 1 | this.#state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    // `>>> 0` makes the value unsigned. Without it, half of the range would come out negative.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }

  below(limit: number): number {
    return Math.floor(this.next() * limit)
  }

  chance(probability: number): boolean {
    return this.next() < probability
  }

  /**
   * For an empty list, `below(0)` gives 0 and the lookup finds nothing, hence the error.
   */
  pick<Item>(items: readonly Item[]): Item {
    const item = items[this.below(items.length)]
    if (item === undefined) throw new Error('Nothing to pick from')
    return item
  }

  hex(length: number): string {
    let digits = ''
    // Each round adds exactly eight digits, as the padding keeps leading zeros. `hex(10)` draws
    // twice and cuts 16 digits down to 10.
    while (digits.length < length)
      digits += this.below(2 ** 32)
        .toString(16)
        .padStart(8, '0')
    return digits.slice(0, length)
  }
}
