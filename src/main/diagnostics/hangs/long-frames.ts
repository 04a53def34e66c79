/*
 * Turns a page's account of a long frame into a log line, a usage event and, for the clearest
 * cases, a report file and an upload request. Unusable, short, waking and hidden cases leave
 * first. The rest are graded by focus and by noise, and only a focused frame without noise goes
 * beyond the event. The two budgets made here belong to one handler, so it should be created once
 * and reused, not made for each frame.
 */
import { textOf } from '#shared/outside-values.ts'
import type { LongFrameSymptom } from '#shared/types/page-performance.ts'
import { hourlyBudget } from '../rate-limiter.ts'
import {
  ANR_THRESHOLD_MS,
  classifyFocusTier,
  classifyLongFrameNoise,
  MULTI_CTX_OVERLAP_SLACK_MS,
} from './hang-judges.ts'
import type { PageHangEvidence, VisibilitySnapshot } from './page-hang-evidence.ts'

const MAX_ATTRIBUTION_CHARS = 500
const MAX_SCRIPTS_TEXT_CHARS = 4000

/** What is assumed of a window whose visibility is unknown: that the user sees it. */
const FAIL_OPEN_VISIBILITY: VisibilitySnapshot = {
  screenLocked: false,
  winShown: true,
  pageVisible: true,
  winFocused: true,
}

/** Judges the long frames that pages report themselves. Those that the machine caused are only counted. */
export const createLongFrameHandler = (evidence: PageHangEvidence) => {
  // `requestUpload` is an arrow function and works detached. The methods of `evidence` use `this`,
  // so they are called on the object.
  const { perfWatch, log, requestUpload } = evidence
  const gatedSymptomLimiter = hourlyBudget()
  const reportLimiter = hourlyBudget()

  const handleRendererLongFrame = async (
    report: LongFrameSymptom,
    visibility: VisibilitySnapshot = FAIL_OPEN_VISIBILITY,
  ): Promise<void> => {
    const { kind } = report
    // NaN and infinite values end here, but a negative blocking time passes: the noise check takes
    // it as not measured.
    if (kind !== 'long_frame' || !Number.isFinite(report.durationMs) || !Number.isFinite(report.blockingMs))
      return
    // Compares the unrounded value, so 1999.7 is dropped although it would round to 2000.
    if (report.durationMs < ANR_THRESHOLD_MS) return
    const durationMs = Math.round(report.durationMs)
    const blockingMs = Math.round(report.blockingMs)
    if (evidence.isMachineWaking()) return log.info('long_frame dropped reason:resume_grace', { durationMs })
    const focusTier = classifyFocusTier(visibility)
    if (focusTier === 'hidden') return log.info('long_frame dropped reason:not_user_visible', { durationMs })

    // Gives -1 for whatever cannot be a time within the range: in a frame of 2500 ms, 1200.4
    // becomes 1200, while 2600, a negative number or a text becomes -1.
    const offset = (value: unknown, latest: number): number =>
      typeof value === 'number' && value >= 0 && value <= latest ? Math.round(value) : -1
    const renderStartMs = offset(report.renderStartMs, durationMs)
    const styleLayoutStartMs = offset(report.styleAndLayoutStartMs, durationMs)
    const attribution = textOf(report.attribution).replace(/\s+/g, '_').slice(0, MAX_ATTRIBUTION_CHARS)
    const blamed = attribution || 'unavailable'
    const now = Date.now()
    // The frame is taken to have ended just now, so one of 2500 ms is compared with main process
    // stalls from `now - 2500` on, plus the slack. Without a usable end time, the startup grace
    // does not apply.
    const noise = classifyLongFrameNoise({
      durationMs,
      blockingMs,
      frameEndSinceOriginMs: offset(report.frameEndMs, Number.MAX_SAFE_INTEGER),
      mainStallOverlaps: perfWatch.recentStallOverlaps(now - durationMs, now, MULTI_CTX_OVERLAP_SLACK_MS),
    })
    const isEligible = focusTier === 'focused' && noise === 'none'
    const judged = { focusState: focusTier, noiseClass: noise }
    log.warn('anr_detect ctx:renderer kind:long_frame', {
      durationMs,
      blockingMs,
      renderStartMs,
      styleLayoutStartMs,
      ...judged,
      attribution: blamed,
    })
    const symptom = {
      kind,
      duration_ms: durationMs,
      blocking_ms: blockingMs,
      render_start_ms: renderStartMs,
      style_layout_start_ms: styleLayoutStartMs,
      top_frames: blamed,
      focus_state: focusTier,
      noise_class: noise,
    }
    if (!isEligible) {
      evidence.trackSymptom(symptom, gatedSymptomLimiter)
      return log.info('long_frame gated action:track_only', { ...judged, durationMs })
    }

    evidence.trackSymptom(symptom)
    // This budget covers only the file. Once it is used up, the upload is still requested.
    if (reportLimiter.tryAcquire(now)) {
      const stackText = textOf(report.scriptsText).slice(0, MAX_SCRIPTS_TEXT_CHARS) || blamed
      await evidence.writeReport({ durationMs, stackText, ...evidence.readFacts(visibility) })
    }
    requestUpload()
  }
  return handleRendererLongFrame
}
