// Notices hangs of the main process. The process checks in all the time; a thread of its own notices when it stops, and
// reports afterwards how long that was and where.

import { Worker } from 'node:worker_threads'
import {
  assessPressure,
  type PressureAssessment,
  pressureClassification,
} from '#main/foundation/pressure-monitor.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import type { Tracker } from '#main/foundation/tracking/facade.ts'
import { variablesWithCompileCache } from '#platform/process/compile-cache.ts'
import { threadCheckIns } from '#platform/thread-stacks.ts'
import type { PerfWatch } from '../performance-watch.ts'
import { hourlyBudget } from '../rate-limiter.ts'
import type { RequestAnrAutoUpload } from './hang-auto-upload.ts'
import { type FocusTier, formatAnrStack, judgeMainAnr, toFrameWord } from './hang-judges.ts'
import { writeAnrReport } from './hang-report.ts'
import type { AnrReport } from './silence-watch.ts'

export type AnrWatchdogNeeds = Readonly<{
  perfWatch: Pick<PerfWatch, 'isSuspendedOrInResumeGrace' | 'sinceResumeS' | 'isScreenLocked'>
  track: Tracker['track']
  requestAnrAutoUpload: RequestAnrAutoUpload
  mainFocusTier: () => FocusTier
  anyWindowVisible: () => boolean
}>

const POLL_INTERVAL_MS = 500
const TOP_FRAMES = 5
const WORKER_FILE = new URL('anr-watchdog-worker.ts', import.meta.url)

const log = taggedLog('[AnrWatchdog]')

/**
 * Ties the two threads together. The main thread's timer checks in, the worker posts a message
 * after a silence, and `_onReport` sorts it: a hang during grace is only logged, an unscheduled
 * one also becomes an event within its budget, and only one in a focused window gets a file and an
 * upload request.
 */
export class AnrWatchdog {
  readonly #needs: AnrWatchdogNeeds
  // Each kind comes in bursts, and must not use up the budget of another.
  readonly #symptomLimiter = hourlyBudget()
  readonly #notScheduledLimiter = hourlyBudget()
  readonly #gatedLimiter = hourlyBudget()
  #poll: NodeJS.Timeout | undefined
  #worker: Worker | undefined

  constructor(needs: AnrWatchdogNeeds) {
    this.#needs = needs
  }

  start(): void {
    if (this.#poll) return
    threadCheckIns.tick()
    // The name matters: `OBSERVER_FRAME_FUNCTIONS` lists it, so a stack that shows just this timer
    // blames nobody. After a rename here alone, the timer's own frame would count as product code.
    const perfAnrPollTick = () => threadCheckIns.tick()
    // Neither this timer nor the worker may keep the process alive, so both are unreferenced.
    this.#poll = setInterval(perfAnrPollTick, POLL_INTERVAL_MS).unref()
    try {
      this.#worker = new Worker(WORKER_FILE, { name: 'anr-watchdog', env: variablesWithCompileCache() })
    } catch (error) {
      log.warn('anr_watchdog worker spawn failed', { reason: error })
      // Clears the timer as well, so that a later `start()` is not turned away by the check at its
      // top.
      this.stop()
      return
    }
    this.#worker.unref()
    this.#worker.on('message', (report: AnrReport) => this._onReport(report))
    // Without a listener, an error in the worker would be thrown in the main process as an
    // unhandled `error` event.
    this.#worker.on('error', error => log.warn('anr_watchdog worker error', { msg: error }))
    log.info('anr_watchdog started', { pollMs: POLL_INTERVAL_MS })
  }

  /**
   * May be called before `start()` or twice, and `start()` works again afterwards. The end of the
   * thread is not awaited.
   */
  stop(): void {
    clearInterval(this.#poll)
    this.#poll = undefined
    void this.#worker?.terminate()
    this.#worker = undefined
  }

  /** Runs right after the hang: nothing could run during it. */
  _onReport(report: AnrReport): void {
    // The parameter's type is only a claim about a message from another thread, so the two fields
    // are checked at run time.
    if (report.kind !== 'anr' || typeof report.durationMs !== 'number') return
    const { perfWatch, track, mainFocusTier } = this.#needs
    // One reading of the clock serves the assessment, the grace check and the budgets, so that
    // they all judge the same moment.
    const now = Date.now()
    const assessment = assessPressure(now)
    const load = describeLoad(report, assessment)
    const duration_ms = Math.round(report.durationMs)
    const since_resume_s = perfWatch.sinceResumeS(now)
    const isLocked = perfWatch.isScreenLocked()
    const stack = formatAnrStack(report.frames)
    // The order counts: `slow_domains` comes after `load` to replace its list with a single text
    // for the event. The log lines keep the list.
    const symptom = {
      ctx: 'main',
      duration_ms,
      since_resume_s,
      screen_locked: isLocked,
      ...load,
      slow_domains: assessment.slowDomains.join(','),
    }
    const verdict = judgeMainAnr({
      suspendedOrGrace: perfWatch.isSuspendedOrInResumeGrace(now),
      cpuDutyPct: assessment.cpuDutyPct,
      frames: report.frames,
    })
    if (verdict === 'drop_grace') {
      const { cpu_duty_pct } = load
      // Spread before `load` below, which fixes the order of the words in the log line:
      // `cpu_duty_pct` stays between the duration and the time since waking. A test compares that
      // text.
      const wake = { duration_ms, cpu_duty_pct, since_resume_s, screen_locked: isLocked ? 1 : 0 }
      log.info('anr ctx:main dropped reason:drop_grace', { ...wake, ...load, stack })
      return
    }
    if (verdict === 'not_scheduled') {
      log.info('anr ctx:main dropped reason:not_scheduled', { duration_ms, ...load, stack })
      // The budget limits events only; the log line above is written for each such hang.
      if (this.#notScheduledLimiter.tryAcquire(now))
        track('perf_symptom', { kind: 'anr_not_scheduled', ...symptom })
      return
    }

    const focus_state = mainFocusTier()
    const isFocused = focus_state === 'focused'
    const classification = pressureClassification(assessment)
    const words = { duration_ms, classification, ...load }
    if (isFocused) log.warn('anr ctx:main', { ...words, focus_state, stack })
    else log.info('anr ctx:main gated action:track_only', { focus_state, ...words, stack })
    const limiter = isFocused ? this.#symptomLimiter : this.#gatedLimiter
    if (limiter.tryAcquire(now)) {
      // The event gets the names of the five innermost functions, without files and lines. The log
      // line's `stack` has both, and up to twelve frames.
      const top_frames = report.frames.slice(0, TOP_FRAMES).map(toFrameWord).join('|')
      track('perf_symptom', { kind: 'anr', ...symptom, classification, focus_state, top_frames })
    }
    // Not awaited, as this runs in a message handler; `#writeReport` catches a failed write
    // itself. Hangs in a hidden or unfocused window leave no file.
    if (isFocused) void this.#writeReport(report, assessment, now)
  }

  async #writeReport(report: AnrReport, assessment: PressureAssessment, nowMs: number): Promise<void> {
    const { perfWatch, anyWindowVisible, requestAnrAutoUpload } = this.#needs
    const { durationMs, frames, threads, workerDriftP95Ms, workerDriftMaxMs } = report
    // Takes `systemPressure` out, so that the rest of the assessment can be spread into the report
    // without it.
    const { systemPressure: _, ...pressure } = assessment
    try {
      const file = await writeAnrReport({
        ctx: 'main',
        durationMs,
        frames,
        threads,
        power: {
          sinceResumeS: perfWatch.sinceResumeS(nowMs),
          screenLocked: perfWatch.isScreenLocked(),
          winVisible: anyWindowVisible(),
        },
        pressure: {
          classification: pressureClassification(assessment),
          ...pressure,
          rssBelowHeap: readRssBelowHeap(),
          workerDriftP95Ms,
          workerDriftMaxMs,
        },
      })
      log.info('anr report written', { file })
    } catch (error) {
      log.warn('anr report write failed', { reason: error })
    }
    // Stands after the `try`, so an upload is requested even if the report could not be written,
    // but not before the attempt is over.
    requestAnrAutoUpload('main')
  }
}

/**
 * Gathers the load figures that the log lines and the events share. The worker's greatest drift is
 * left out here and appears only in the report file.
 */
const describeLoad = ({ workerDriftP95Ms }: AnrReport, assessment: PressureAssessment) => ({
  cpu_duty_pct: assessment.cpuDutyPct,
  slow_domains: assessment.slowDomains,
  local_evidence: assessment.localEvidence,
  majflt_per_s: assessment.majfltPerS,
  invol_cs_per_s: assessment.involCsPerS,
  rss_below_heap: readRssBelowHeap(),
  worker_drift_p95_ms: workerDriftP95Ms,
})

/** Returns 1 when parts of the heap were moved out of memory, and -1 when that cannot be read. */
const readRssBelowHeap = (): number => {
  try {
    const { rss, heapUsed } = process.memoryUsage()
    // With 80 MiB resident and 120 MiB of heap in use, some of the heap cannot be in memory, so
    // the result is 1. Equal values give 0.
    return rss < heapUsed ? 1 : 0
  } catch {
    return -1
  }
}
