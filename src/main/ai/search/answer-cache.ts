type Limits = Readonly<{ maximumEntries: number; lifetimeMs: number; now: () => number }>

/** Answers that were paid for, by the question. They belong to one user, so sign-out clears them. */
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

  /** In a full cache it takes the place of the oldest entry, even where it renews another one. */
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
