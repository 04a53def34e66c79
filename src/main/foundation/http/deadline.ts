/** Aborts an attempt when the server has been silent for too long, or when the caller has aborted it. */
export class Deadline {
  readonly #abort = new AbortController()
  readonly #timer: NodeJS.Timeout
  readonly #callerSignal: AbortSignal | undefined
  readonly #followCaller = () => this.#abort.abort(this.#callerSignal?.reason)
  #hasPassed = false

  constructor(timeoutMs: number, callerSignal?: AbortSignal) {
    this.#callerSignal = callerSignal
    callerSignal?.addEventListener('abort', this.#followCaller, { once: true })
    if (callerSignal?.aborted) this.#followCaller()
    this.#timer = setTimeout(() => {
      this.#hasPassed = true
      this.#abort.abort()
    }, timeoutMs)
  }

  get signal(): AbortSignal {
    return this.#abort.signal
  }

  get hasPassed(): boolean {
    return this.#hasPassed
  }

  /** Starts the time again, because the server has sent something. */
  renew(): void {
    this.#timer.refresh()
  }

  end(): void {
    clearTimeout(this.#timer)
    this.#callerSignal?.removeEventListener('abort', this.#followCaller)
  }
}
