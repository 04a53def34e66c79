import type { StackFrame, ThreadStacks } from '#platform/thread-stacks.ts'
import { ANR_THRESHOLD_MS, judgeWorkerBlock, summarizeDriftWindow } from './hang-judges.ts'

/** What the watchdog's thread tells the main process once a hang is over. */
export type AnrReport = Readonly<{
  kind: 'anr'
  durationMs: number
  /** Of the main thread while it hung. This and `threads` are empty when it could not be stopped. */
  frames: readonly StackFrame[]
  threads: ThreadStacks
  workerDriftP95Ms: number
  workerDriftMaxMs: number
}>

export type SilenceWatchNeeds = Readonly<{
  /** Nothing while the main thread has not checked in yet. */
  msSinceMainCheckIn: () => number | undefined
  readThreadStacks: () => Promise<ThreadStacks>
  report: (report: AnrReport) => void
}>

type Hang = Readonly<{ startMs: number; threads: Promise<ThreadStacks> }>

export const CHECK_INTERVAL_MS = 1_000
const DRIFT_WINDOW_SIZE = 60

/** Looks at intervals how long the main thread has been silent. Time that this thread itself slept through counts not. */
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

  /** Waits for nothing: a tick that comes late would pass for a sleep. */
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

  /** The machine has slept, or the whole process stood still. */
  #startAnew(nowMs: number): void {
    this.#hang = undefined
    this.#observedHealthySinceMs = nowMs
    this.#drifts = []
  }

  #endHang({ startMs, threads: reading }: Hang, nowMs: number): void {
    this.#hang = undefined
    const { p95Ms: workerDriftP95Ms, maxMs: workerDriftMaxMs } = summarizeDriftWindow(this.#drifts)
    const durationMs = nowMs - startMs
    // The main thread is awake, so its stack is there or about to come.
    void reading.then(threads => {
      const frames = threads.main ?? []
      this.#needs.report({ kind: 'anr', durationMs, frames, threads, workerDriftP95Ms, workerDriftMaxMs })
    })
  }
}
