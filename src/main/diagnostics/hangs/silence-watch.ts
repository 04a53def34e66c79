import type { StackFrame, ThreadStacks } from '#platform/thread-stacks.ts'
import { ANR_THRESHOLD_MS, judgeWorkerBlock, summarizeDriftWindow } from './hang-judges.ts'

/** What the watchdog's thread reports to the main process once a hang is over. */
export type AnrReport = Readonly<{
  kind: 'anr'
  durationMs: number
  /** The stack of the main thread while it hung. This and `threads` are empty when it could not be stopped. */
  frames: readonly StackFrame[]
  threads: ThreadStacks
  workerDriftP95Ms: number
  workerDriftMaxMs: number
}>

export type SilenceWatchNeeds = Readonly<{
  /** Undefined while the main thread has not checked in yet. */
  msSinceMainCheckIn: () => number | undefined
  readThreadStacks: () => Promise<ThreadStacks>
  report: (report: AnrReport) => void
}>

type Hang = Readonly<{ startMs: number; threads: Promise<ThreadStacks> }>

export const CHECK_INTERVAL_MS = 1_000
const DRIFT_WINDOW_SIZE = 60

/**
 * Checks regularly how long the main thread has been silent. Time in which this thread itself did not run does not
 * count.
 */
export class SilenceWatch {
  readonly #needs: SilenceWatchNeeds
  #lastCheckMs: number
  #observedHealthySinceMs: number
  #hang: Hang | undefined
  #drifts: readonly number[] = []

  constructor(nowMs: number, needs: SilenceWatchNeeds) {
    this.#needs = needs
    this.#lastCheckMs = nowMs
    this.#observedHealthySinceMs = nowMs
  }

  /** Never waits: a tick that comes late would look like a sleep. */
  tick(nowMs: number): void {
    const driftMs = nowMs - this.#lastCheckMs - CHECK_INTERVAL_MS
    this.#lastCheckMs = nowMs
    if (driftMs > CHECK_INTERVAL_MS) {
      this.#startAnew(nowMs)
      return
    }
    this.#drifts = [...this.#drifts, Math.max(0, driftMs)].slice(-DRIFT_WINDOW_SIZE)

    const sinceSeenMs = this.#needs.msSinceMainCheckIn()
    if (sinceSeenMs === undefined) return
    if (this.#hang) {
      if (sinceSeenMs < ANR_THRESHOLD_MS) this.#endHang(this.#hang, nowMs)
      return
    }
    const observedHealthySinceMs = this.#observedHealthySinceMs
    const { detect, startMs } = judgeWorkerBlock({ nowMs, sinceSeenMs, observedHealthySinceMs })
    if (detect) this.#hang = { startMs, threads: this.#needs.readThreadStacks().catch(() => ({})) }
  }

  /** Forgets everything measured so far, after the machine has slept or the whole process stood still. */
  #startAnew(nowMs: number): void {
    this.#hang = undefined
    this.#observedHealthySinceMs = nowMs
    this.#drifts = []
  }

  #endHang({ startMs, threads: reading }: Hang, nowMs: number): void {
    this.#hang = undefined
    const { p95Ms: workerDriftP95Ms, maxMs: workerDriftMaxMs } = summarizeDriftWindow(this.#drifts)
    const durationMs = nowMs - startMs
    // The main thread runs again, so its stack has been read or soon will be.
    void reading.then(threads => {
      const frames = threads.main ?? []
      this.#needs.report({ kind: 'anr', durationMs, frames, threads, workerDriftP95Ms, workerDriftMaxMs })
    })
  }
}
