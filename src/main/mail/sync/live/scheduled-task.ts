// One periodic task of the mail scheduler: its timer, and the guard that keeps it from running twice at once.

import type { Log } from '#shared/types/log.ts'

/** Intervals in milliseconds. A task without `longPollHealthy` does not care about the change stream. */
export type TaskIntervals = Readonly<{ active?: number; background?: number; longPollHealthy?: number }>

export type TaskSpec = Readonly<{ id: string; intervals: TaskIntervals; run: () => Promise<unknown> }>

export type SchedulerTimers = Readonly<{
  setInterval(callback: () => void, periodMs: number): unknown
  clearInterval(handle: unknown): void
}>

export const SYSTEM_TIMERS: SchedulerTimers = {
  setInterval: (callback, periodMs) => setInterval(callback, periodMs).unref(),
  clearInterval: (handle: NodeJS.Timeout) => clearInterval(handle),
}

export class ScheduledTask {
  readonly spec: TaskSpec
  readonly #timers: SchedulerTimers
  readonly #log: Log
  #timer: Readonly<{ handle: unknown; intervalMs: number }> | undefined
  #isInFlight = false
  #isRerunRequested = false

  constructor(spec: TaskSpec, timers: SchedulerTimers, log: Log) {
    this.spec = spec
    this.#timers = timers
    this.#log = log
  }

  /** Interval of the running timer, before jitter. */
  get intervalMs(): number | undefined {
    return this.#timer?.intervalMs
  }

  /** Restarts the timer, so that the next run comes a full period from now. */
  restartTimer(intervalMs: number | undefined, jitterFactor: number): void {
    this.#cancelTimer()
    if (intervalMs === undefined || intervalMs <= 0) return
    const handle = this.#timers.setInterval(() => void this.run(), intervalMs * jitterFactor)
    this.#timer = { handle, intervalMs }
  }

  /** Ends the timer. A run in flight finishes, but none follows it. */
  stop(): void {
    this.#cancelTimer()
    this.#isRerunRequested = false
  }

  /** Runs the task, unless a run is in flight. Never fails. */
  async run(): Promise<void> {
    if (this.#isInFlight) return
    this.#isInFlight = true
    try {
      await this.spec.run()
    } catch (error) {
      this.#log.error('[MailScheduler] task_failed', { id: this.spec.id, message: error })
    }
    this.#isInFlight = false
    if (!this.#isRerunRequested) return
    this.#isRerunRequested = false
    void this.run()
  }

  /** Runs the task now, or once more after the run in flight. */
  catchUp(): void {
    if (this.#isInFlight) this.#isRerunRequested = true
    else void this.run()
  }

  #cancelTimer(): void {
    if (this.#timer) this.#timers.clearInterval(this.#timer.handle)
    this.#timer = undefined
  }
}
