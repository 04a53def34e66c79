// Sends the queued changes of one account, oldest first. It never polls: a pass over the queue (a tick) runs when
// somebody wakes the worker, or when the earliest time stored in the queue has come.

import { SingleTimer, systemClock } from '#main/foundation/clock.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import type { QueuedOp } from '#shared/types/op-queue.ts'
import { isBatchable, selectLeadingBatch } from './batch-key.ts'
import { DrainReport } from './drain-summary.ts'
import { processBatch, processSingle } from './process-ops.ts'
import { RETRY_DELAYS } from './retry-delays.ts'
import type { FiberDeps, StopReason, WorkerState } from './worker-state.ts'

/** The smallest batch limit among the mail providers, so that the backend never has to split a call. */
const COALESCE_WINDOW = 20
const QUIT_BUDGET_MS = 5_000
/** A little longer than a send may take. */
export const DISPATCH_BUDGET_MS = 65_000
const WAIT_STEP_MS = 25

export class AccountWorkerFiber {
  readonly #state: WorkerState
  readonly #timer: SingleTimer
  #isRunning = false
  #isInFlight = false
  #isWakeRequested = false
  #isRecoveryPaused = false
  #isLeaving = false
  #reconnectJitterMs = 0
  #unsubscribe: (() => void) | undefined

  constructor(deps: FiberDeps) {
    const { logger, clock = systemClock, delays = RETRY_DELAYS } = deps
    const log = taggedLog('[OpsWorker]', logger)
    this.#timer = new SingleTimer(clock)
    this.#state = {
      deps,
      log,
      clock,
      delays,
      report: new DrainReport(deps, log),
      providerStreaks: new Map(),
      stopReason: undefined,
      isAuthPaused: false,
      networkStreak: 0,
    }
  }

  start(): void {
    if (this.#isStopped()) return
    this.#unsubscribe = this.#state.deps.monitor.onChange(() => this.wake())
    this.#schedule(0)
  }

  wake(): void {
    if (this.#isRunning) {
      this.#isWakeRequested = true
      return
    }
    this.#schedule(this.#reconnectJitterMs)
    this.#reconnectJitterMs = 0
  }

  /** Delays the next wake of the idle worker. */
  setReconnectJitter(delayMs: number): void {
    this.#reconnectJitterMs = Math.max(this.#reconnectJitterMs, delayMs)
  }

  pauseForReauth(): void {
    this.#state.isAuthPaused = true
  }

  resumeAfterReauth(): void {
    this.#state.isAuthPaused = false
    this.wake()
  }

  /** Makes the next waits as short as after a first failure, because the mail server can be reached again. */
  forgetOutage(): void {
    this.#state.providerStreaks.clear()
    this.#state.networkStreak = 0
    this.wake()
  }

  isInFlight(): boolean {
    return this.#isInFlight
  }

  waitForIdle(budgetMs = DISPATCH_BUDGET_MS): Promise<boolean> {
    return this.#waitUntil(() => !this.#isInFlight, budgetMs)
  }

  /**
   * Pauses the worker, and resolves to true when no tick runs any more. The pause lasts until `resumeAfterRecovery` in
   * either case.
   */
  pauseForRecovery(budgetMs = DISPATCH_BUDGET_MS): Promise<boolean> {
    this.#isRecoveryPaused = true
    this.#timer.cancel()
    return this.#waitUntil(() => !this.#isRunning, budgetMs)
  }

  resumeAfterRecovery(): void {
    this.#isRecoveryPaused = false
    this.wake()
  }

  /**
   * Runs one whole pass before the application quits, messages first. What does not finish in time is left to the next
   * start.
   */
  async drainNow(budgetMs = QUIT_BUDGET_MS): Promise<void> {
    if (this.#isStopped()) return
    this.#isLeaving = true
    const { clock, log, deps } = this.#state
    const account = { accountId: deps.accountId }
    const deadline = clock.elapsedMs() + budgetMs
    await this.#waitUntil(() => !this.#isRunning, budgetMs)
    if (this.#isStopped() || this.#isRunning)
      return log.warn('drainNow gave up waiting', {
        ...account,
        stopped: this.#isStopped(),
        running: this.#isRunning,
      })
    this.#timer.cancel()
    const remainingMs = deadline - clock.elapsedMs()
    if (remainingMs <= 0) return log.warn('drainNow no_budget_for_final_tick', account)
    void this.#tick()
    if (!(await this.#waitUntil(() => !this.#isRunning, remainingMs)))
      log.warn('drainNow final_tick_timed_out', { ...account, budgetMs })
  }

  /**
   * Ends the worker. A dispatch that is on its way is not cancelled: its row is still settled, but its result is not
   * handed on.
   */
  async stop(budgetMs = QUIT_BUDGET_MS, reason: StopReason = 'detach'): Promise<void> {
    if (this.#isStopped()) return
    const { log, deps, report } = this.#state
    this.#state.stopReason = reason
    this.#timer.cancel()
    if (!(await this.#waitUntil(() => !this.#isRunning, budgetMs)))
      log.warn('stop gave up waiting for in-flight tick', { accountId: deps.accountId, budgetMs })
    this.#unsubscribe?.()
    report.flush()
  }

  #isStopped(): boolean {
    return this.#state.stopReason !== undefined
  }

  #mayDispatch(): boolean {
    return !this.#isStopped() && !this.#isRecoveryPaused && this.#state.deps.monitor.shouldDispatch()
  }

  #schedule(delayMs: number): void {
    if (!this.#isStopped()) this.#timer.arm(delayMs, () => void this.#tick())
  }

  /** Runs one pass over the queue. Never fails. */
  async #tick(): Promise<void> {
    const { deps, log, clock, delays, report, isAuthPaused } = this.#state
    if (this.#isRunning || isAuthPaused || !this.#mayDispatch()) return
    const startedAt = clock.now()
    this.#isRunning = true
    this.#isWakeRequested = false
    let hasProgressed: boolean
    try {
      hasProgressed = (await this.#drain()) + (await this.#sweep()) > 0
      report.flush()
    } catch (error) {
      log.warn('tick aborted', { accountId: deps.accountId, reason: error })
      return this.#schedule(delays.storageMs)
    } finally {
      this.#isRunning = false
    }
    if (this.#isStopped()) return
    if (this.#isWakeRequested) return this.#schedule(0)
    // While the network is in doubt, the gate lets one change leave, and its verdict wakes the worker. That verdict may
    // not come when the change has failed at its mail server, so changes that wait for another attempt get their time
    // here all the same, one at a time.
    const isInDoubt = deps.monitor.dispatchBudget() === 'one'
    const delayMs = await this.#readDelayToNextDeadline(hasProgressed && !isInDoubt ? null : startedAt)
    // A wake during the read above has armed an earlier tick, or started one.
    if (delayMs !== null && !this.#timer.isArmed && !this.#isRunning) this.#schedule(delayMs)
  }

  /** Returns the number of dispatches. */
  async #drain(): Promise<number> {
    const { monitor, dispatchBatch } = this.#state.deps
    let dispatches = 0
    while (this.#mayDispatch()) {
      const window = await this.#pickWindow()
      const [head] = window
      if (!head || !this.#mayDispatch()) break
      const isTrial = monitor.dispatchBudget() === 'one'
      this.#isInFlight = true
      try {
        if (!isTrial && dispatchBatch && isBatchable(head.opType))
          await processBatch(this.#state, selectLeadingBatch(window), dispatchBatch)
        else await processSingle(this.#state, head)
      } finally {
        this.#isInFlight = false
      }
      dispatches += 1
      if (isTrial) break
    }
    return dispatches
  }

  /**
   * Picks the next changes. On leaving, messages come first: hundreds of archived messages can wait until the next
   * start, but not what the user has sent.
   */
  async #pickWindow(): Promise<readonly QueuedOp[]> {
    const { storage, accountId } = this.#state.deps
    const sends = this.#isLeaving ? await storage.pickReadySends(accountId) : []
    return sends.length > 0 ? sends : storage.pickReadyWindow(accountId, COALESCE_WINDOW)
  }

  async #sweep(): Promise<number> {
    const { deps, log } = this.#state
    try {
      return (await deps.sweepExpiredConfirmed?.()) ?? 0
    } catch (error) {
      log.warn('sweepExpiredConfirmed threw', { accountId: deps.accountId, msg: error })
      return 0
    }
  }

  /**
   * How long the worker can sleep. Null when the queue has no deadline. One that had passed before a fruitless tick
   * began cannot be cleared at the moment, and without a pause the worker would spin on it.
   */
  async #readDelayToNextDeadline(fruitlessSince: number | null): Promise<number | null> {
    const { deps, log, clock, delays } = this.#state
    try {
      const deadline = await deps.storage.nextDeadlineAt(deps.accountId)
      if (deadline === null) return null
      const isStuck = fruitlessSince !== null && deadline <= fruitlessSince
      return isStuck ? delays.storageMs : Math.max(0, deadline - clock.now())
    } catch (error) {
      log.warn('nextDeadlineAt failed', { accountId: deps.accountId, reason: error })
      return delays.storageMs
    }
  }

  async #waitUntil(isDone: () => boolean, budgetMs: number): Promise<boolean> {
    const { clock } = this.#state
    const deadline = clock.elapsedMs() + budgetMs
    while (!isDone() && clock.elapsedMs() < deadline) {
      const stepMs = Math.min(WAIT_STEP_MS, deadline - clock.elapsedMs())
      await new Promise<void>(resolve => clock.startTimer(stepMs, resolve))
    }
    return isDone()
  }
}
