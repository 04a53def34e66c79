// Lets a burst of callers share one fetch: at most one request runs at a time and, unless forced, one per interval.

export type RefreshOptions = Readonly<{
  /** Starts at once, without waiting for the end of the interval. */
  force?: boolean | undefined
  /** With `force`: starts another request, because the running one began too early to serve this caller. */
  fresh?: boolean | undefined
}>

type TrailingRun<Value> = PromiseWithResolvers<Value> & Readonly<{ timer: NodeJS.Timeout }>

/** Thrown when the run that a caller waited for was cancelled. */
export class CoalescedRefreshReset extends Error {
  override readonly name = 'CoalescedRefreshReset'

  constructor() {
    super('The refresh was reset before it ran')
  }
}

export class CoalescedRefresh<Value> {
  readonly #run: () => Promise<Value>
  readonly #minIntervalMs: number
  readonly #now: () => number
  #inFlight: Promise<Value> | undefined
  #followUp: Promise<Value> | undefined
  #trailing: TrailingRun<Value> | undefined
  /** 0 until a run has ended. */
  #lastDoneMs = 0
  #epoch = 0

  constructor(run: () => Promise<Value>, minIntervalMs: number, now: () => number = Date.now) {
    this.#run = run
    this.#minIntervalMs = minIntervalMs
    this.#now = now
  }

  refresh({ force, fresh }: RefreshOptions = {}): Promise<Value> {
    if (this.#inFlight) return force && fresh ? this.#runAfter(this.#inFlight) : this.#inFlight
    const sinceLastMs = this.#now() - this.#lastDoneMs
    // A negative time means that the system's clock was set back.
    if (!force && this.#lastDoneMs > 0 && sinceLastMs >= 0 && sinceLastMs < this.#minIntervalMs)
      return this.#runIn(this.#minIntervalMs - sinceLastMs)
    return this.#joinOrStart()
  }

  /** Callers that have joined a running request still get its outcome; the other waiting callers fail. */
  reset(): void {
    this.#epoch++
    this.#inFlight = undefined
    this.#followUp = undefined
    this.#lastDoneMs = 0
    this.#takeTrailing()?.reject(new CoalescedRefreshReset())
  }

  #runAfter(running: Promise<Value>): Promise<Value> {
    const epoch = this.#epoch
    const start = (): Promise<Value> => {
      if (epoch !== this.#epoch) throw new CoalescedRefreshReset()
      this.#followUp = undefined
      return this.#joinOrStart()
    }
    this.#followUp ??= running.then(start, start)
    return this.#followUp
  }

  #runIn(delayMs: number): Promise<Value> {
    this.#trailing ??= {
      ...Promise.withResolvers<Value>(),
      timer: setTimeout(() => this.#takeTrailing()?.resolve(this.#joinOrStart()), delayMs).unref(),
    }
    return this.#trailing.promise
  }

  #joinOrStart(): Promise<Value> {
    if (this.#inFlight) return this.#inFlight
    const epoch = this.#epoch
    const run = new Promise<Value>(resolve => resolve(this.#run())).finally(() => {
      if (epoch !== this.#epoch) return
      // A failure starts the interval too, or a failing request would be repeated without a pause.
      this.#lastDoneMs = this.#now()
      this.#inFlight = undefined
    })
    this.#inFlight = run
    this.#takeTrailing()?.resolve(run)
    return run
  }

  #takeTrailing(): TrailingRun<Value> | undefined {
    const trailing = this.#trailing
    clearTimeout(trailing?.timer)
    this.#trailing = undefined
    return trailing
  }
}
