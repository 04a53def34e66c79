// Fills in the bodies of recent mail in the background, so that it opens and is searched offline. This file decides when
// a drain runs; the worker gives way to the database, to rate limits and to outages.

import { SingleTimer } from '#main/foundation/clock.ts'
import { type DrainReport, drain, isDatabaseBusy } from './drain.ts'
import { type BodyPrefetchOptions, createPrefetchContext, type PrefetchContext } from './prefetch-context.ts'

const DB_BACKPRESSURE_RETRY_MS = 1000
const SESSION_PAUSE_MS = 5 * 60_000
const NETWORK_RETRY_BASE_MS = 30_000
const NETWORK_RETRY_MAX_MS = 2 * 60_000
const MIN_REFILL_DELAY_MS = 1000
const IDLE_ROLLUP_INTERVAL_MS = 3_600_000
const STOP_WAIT_MS = 2000

export class BodyPrefetchWorker {
  readonly #prefetch: PrefetchContext
  readonly #startTimer: SingleTimer
  readonly #refillTimer: SingleTimer
  readonly #retryTimer: SingleTimer
  #runningDrain: Promise<void> | null = null
  #wakeRequested = false
  #parkLogged = false
  /** Losses of the network since a server last answered. */
  #networkOutageStreak = 0
  #idleTicks = 0

  /** When the refill timer fires, on the clock that only goes forward; 0 for never. */
  #refillAt = 0
  #sessionPausedUntil = 0
  #networkPausedUntil = 0
  #idleRollupAtMs = 0

  constructor(options: BodyPrefetchOptions) {
    this.#prefetch = createPrefetchContext(options)
    const { clock } = this.#prefetch
    this.#startTimer = new SingleTimer(clock)
    this.#refillTimer = new SingleTimer(clock)
    this.#retryTimer = new SingleTimer(clock)
  }

  /** Continues with what an earlier run has left. */
  start(): void {
    this.wake()
  }

  /** Asks for a drain soon. Each call restarts the delay, so a sync that still writes is not disturbed. */
  wake(): void {
    if (this.#isStopped()) return
    if (this.#runningDrain) this.#wakeRequested = true
    else if (!this.#isNetworkPaused()) this.#scheduleStart(this.#prefetch.wakeDebounceMs)
  }

  /** Lets the account be asked again after the user has reconnected it. Does not wake the worker. */
  resumeAccount(accountId: string): void {
    this.#prefetch.authParkedUntil.delete(accountId)
  }

  /** Ends the worker for good. A fetch that outlasts the wait writes nothing when it returns. */
  async stop(): Promise<void> {
    if (this.#isStopped()) return
    const { clock, stopping } = this.#prefetch
    stopping.abort()
    for (const timer of [this.#startTimer, this.#refillTimer, this.#retryTimer]) timer.cancel()
    if (!this.#runningDrain) return
    const deadline = Promise.withResolvers<void>()
    const cancelDeadline = clock.startTimer(STOP_WAIT_MS, deadline.resolve)
    await Promise.race([this.#runningDrain, deadline.promise])
    cancelDeadline()
  }

  #isStopped(): boolean {
    return this.#prefetch.stopping.signal.aborted
  }

  #isNetworkPaused(): boolean {
    return this.#prefetch.clock.elapsedMs() < this.#networkPausedUntil
  }

  #scheduleStart(delayMs: number): void {
    this.#startTimer.arm(delayMs, () => this.#tick())
  }

  #tick(): void {
    const { clock, getDbQueueDepth, log } = this.#prefetch
    this.#retryTimer.cancel()
    const depth = getDbQueueDepth()
    if (isDatabaseBusy(depth)) {
      if (!this.#parkLogged)
        log('info', 'Parked', { db_queue_depth: depth, retry_ms: DB_BACKPRESSURE_RETRY_MS })
      this.#parkLogged = true
      this.#scheduleStart(DB_BACKPRESSURE_RETRY_MS)
      return
    }
    if (this.#parkLogged) log('info', 'Resumed after db-queue park')
    this.#parkLogged = false
    if (clock.elapsedMs() >= this.#sessionPausedUntil) this.#runningDrain = this.#runDrain()
  }

  async #runDrain(): Promise<void> {
    const startMs = performance.now()
    this.#wakeRequested = false
    this.#prefetch.log('info', 'Loop start')
    const report = await drain(this.#prefetch)
    this.#runningDrain = null
    if (!this.#isStopped()) {
      this.#announcePreviews()
      this.#planNextDrain(report)
    }
    this.#reportDrain(report, Math.round(performance.now() - startMs))
  }

  #announcePreviews(): void {
    const { previewedAccounts, onPreviewsAdded } = this.#prefetch
    for (const accountId of previewedAccounts) onPreviewsAdded?.(accountId)
    previewedAccounts.clear()
  }

  #planNextDrain({ end, hasReachedServer }: DrainReport): void {
    const { clock, log, wakeDebounceMs } = this.#prefetch
    if (hasReachedServer) this.#networkOutageStreak = 0
    if (end.reason === 'offline' || end.reason === 'unwritable-database') {
      this.#pauseAfterOutage()
      return
    }
    if (end.reason === 'session') {
      this.#sessionPausedUntil = clock.elapsedMs() + SESSION_PAUSE_MS
      log('warn', 'Paused on session 401', { pause_ms: SESSION_PAUSE_MS })
    }
    this.#scheduleRetry()
    if (end.reason === 'dry') this.#scheduleBudgetRefill(end.budgetDeferredAccounts)
    if (end.reason === 'busy-database') this.#scheduleStart(DB_BACKPRESSURE_RETRY_MS)
    // A rate limit holds up one account only, so the others go on.
    else if (this.#wakeRequested || end.reason === 'throttled') this.#scheduleStart(wakeDebounceMs)
  }

  #pauseAfterOutage(): void {
    const { clock } = this.#prefetch
    const pauseMs = Math.min(NETWORK_RETRY_BASE_MS * 2 ** this.#networkOutageStreak++, NETWORK_RETRY_MAX_MS)
    this.#networkPausedUntil = clock.elapsedMs() + pauseMs
    this.#armRetry(pauseMs)
  }

  /**
   * Wakes the worker when the first of the paused conversations, routes and rate-limited accounts may be asked again.
   */
  #scheduleRetry(): void {
    const { clock, rateLimitGate, routes } = this.#prefetch
    const now = clock.elapsedMs()
    const limitEnds = rateLimitGate.throttledAccountIds().map(id => rateLimitGate.throttledUntil(id) ?? 0)
    const delays = limitEnds.map(endTime => endTime - clock.now())
    const retryTime = routes.findRetryTime(now)
    if (retryTime !== null) delays.push(retryTime - now)
    if (delays.length > 0) this.#armRetry(Math.min(...delays))
  }

  #armRetry(delayMs: number): void {
    this.#retryTimer.arm(delayMs, () => {
      this.#networkPausedUntil = 0
      this.wake()
    })
  }

  #scheduleBudgetRefill(accountIds: readonly string[]): void {
    const { budget, clock, log } = this.#prefetch
    const now = clock.elapsedMs()
    const refillTime = budget.findRefillTime(accountIds, now)
    if (refillTime === null) return
    const delayMs = Math.max(refillTime - now, MIN_REFILL_DELAY_MS)
    if (this.#refillTimer.isArmed && this.#refillAt <= now + delayMs) return
    this.#refillAt = now + delayMs
    this.#refillTimer.arm(delayMs, () => this.wake())
    log('info', 'Budget deferred', {
      accounts: accountIds.length,
      budget: budget.fetchesPerWindow,
      refill_in_ms: delayMs,
    })
  }

  #reportDrain({ end, processedThreads }: DrainReport, durationMs: number): void {
    const summary = {
      processed_threads: processedThreads,
      duration_ms: durationMs,
      budget_deferred_accounts: end.reason === 'dry' ? end.budgetDeferredAccounts.length : 0,
    }
    if (processedThreads > 0) this.#prefetch.track('body_prefetch_loop_idle', summary)
    else this.#reportIdleTick()
    this.#prefetch.log('info', 'Loop idle', summary)
  }

  /** Every write to the cache wakes the worker, and most drains find nothing: they share one event an hour. */
  #reportIdleTick(): void {
    const now = this.#prefetch.clock.elapsedMs()
    this.#idleTicks++
    this.#idleRollupAtMs ||= now
    const windowMs = now - this.#idleRollupAtMs
    if (windowMs < IDLE_ROLLUP_INTERVAL_MS) return
    this.#prefetch.track('body_prefetch_idle_rollup', { idle_ticks: this.#idleTicks, window_ms: windowMs })
    this.#idleTicks = 0
    this.#idleRollupAtMs = now
  }
}
