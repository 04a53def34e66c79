// Records a hang of a page, however it was noticed: with a usage event, and with a report that includes the state of
// the machine.

import { assessPressure, pressureClassification } from '#main/foundation/pressure-monitor.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import type { Tracker } from '#main/foundation/tracking/facade.ts'
import type { PerfWatch } from '../performance-watch.ts'
import { hourlyBudget } from '../rate-limiter.ts'
import type { RequestAnrAutoUpload } from './hang-auto-upload.ts'
import { type AnrReportInput, writeAnrReport } from './hang-report.ts'

/** How much of a window its user can see. */
export type VisibilitySnapshot = Readonly<{
  screenLocked: boolean
  /** True when the window is on the screen and not minimised. */
  winShown: boolean
  pageVisible: boolean
  winFocused: boolean
}>

export type PageHangNeeds = Readonly<{
  perfWatch: Pick<
    PerfWatch,
    'isSuspendedOrInResumeGrace' | 'sinceResumeS' | 'recentStallOverlaps' | 'activeRead'
  >
  track: Tracker['track']
  requestAnrAutoUpload: RequestAnrAutoUpload
}>

/** Collected when the hang is noticed, because they may change while the page's stack is read. */
export type HangFacts = Required<Pick<AnrReportInput, 'power' | 'pressure'>>

const log = taggedLog('[RendererHang]')

export class PageHangEvidence {
  readonly perfWatch: PageHangNeeds['perfWatch']
  readonly requestUpload: () => void
  readonly log = log
  readonly #track: PageHangNeeds['track']
  readonly #symptomLimiter = hourlyBudget()

  constructor({ perfWatch, track, requestAnrAutoUpload }: PageHangNeeds) {
    this.perfWatch = perfWatch
    this.requestUpload = () => requestAnrAutoUpload('renderer')
    this.#track = track
  }

  isMachineWaking(): boolean {
    return this.perfWatch.isSuspendedOrInResumeGrace(Date.now())
  }

  readFacts({ screenLocked, winShown, pageVisible }: VisibilitySnapshot): HangFacts {
    const now = Date.now()
    const assessment = assessPressure(now)
    const { cpuDutyPct, slowDomains, slowOps, localEvidence } = assessment
    return {
      power: {
        sinceResumeS: this.perfWatch.sinceResumeS(now),
        screenLocked,
        winVisible: winShown,
        pageVisible,
      },
      pressure: {
        classification: pressureClassification(assessment),
        cpuDutyPct,
        slowDomains,
        slowOps,
        localEvidence,
      },
    }
  }

  /** Sends a usage event. All kinds share one budget unless a limiter is given. */
  trackSymptom(properties: Readonly<Record<string, unknown>>, limiter = this.#symptomLimiter): void {
    const now = Date.now()
    if (!limiter.tryAcquire(now)) return
    const classification = pressureClassification(assessPressure(now))
    this.#track('perf_symptom', { ctx: 'renderer', classification, ...properties })
  }

  async writeReport(input: Omit<AnrReportInput, 'ctx'>): Promise<void> {
    try {
      log.info('anr report written', { file: await writeAnrReport({ ctx: 'renderer', ...input }) })
    } catch (error) {
      log.warn('anr report write failed', { reason: error })
    }
  }
}
