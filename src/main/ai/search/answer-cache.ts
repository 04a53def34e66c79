type Limits = Readonly<{ maximumEntries: number; lifetimeMs: number; now: () => number }>

/** Keeps answers that have cost money, by their question. They belong to one user and are cleared at sign-out. */
export class AnswerCache<Answer> {
  readonly #limits: Limits
  readonly #entries = new Map<string, Readonly<{ storedAt: number; answer: Answer }>>()

  constructor(limits: Limits) {
    this.#limits = limits
  }

  get(question: string): Answer | undefined {
    const entry = this.#entries.get(question)
    const { now, lifetimeMs } = this.#limits
    return entry && now() - entry.storedAt < lifetimeMs ? entry.answer : undefined
  }

  /** In a full cache the oldest entry is removed first, even if this replaces another one. */
  set(question: string, answer: Answer): void {
    const [oldest] = this.#entries.keys()
    if (oldest !== undefined && this.#entries.size >= this.#limits.maximumEntries)
      this.#entries.delete(oldest)
    this.#entries.set(question, { storedAt: this.#limits.now(), answer })
  }

  clear(): void {
    this.#entries.clear()
  }
}
