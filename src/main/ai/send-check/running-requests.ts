const MAX_RUNNING = 4
const LONGEST_ID = 100

/** The running requests that a window can cancel, by the ids that it has chosen. */
export class RunningRequests {
  readonly #running = new Map<string, AbortController>()

  /** Whether a request may start with this id. */
  accepts(requestId: unknown): boolean {
    return (
      typeof requestId === 'string' &&
      requestId !== '' &&
      requestId.length <= LONGEST_ID &&
      !this.#running.has(requestId) &&
      this.#running.size < MAX_RUNNING
    )
  }

  async run<Result>(requestId: string, work: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
    const request = new AbortController()
    this.#running.set(requestId, request)
    try {
      return await work(request.signal)
    } finally {
      // After a cancel, the id may already belong to the next request.
      if (this.#running.get(requestId) === request) this.#running.delete(requestId)
    }
  }

  cancel(requestId: string): void {
    const request = this.#running.get(requestId)
    this.#running.delete(requestId)
    request?.abort()
  }
}
