// The progress bar of the cold start, during which the assistant learns from a new user's mail. The server's percentage
// often pauses and then jumps, so the bar moves slowly ahead of it, and never back.

import { easePercent } from '#renderer/composables/smooth-percent.ts'
import type { FeedState } from './state.ts'

const TICK_MS = 250
const PLATEAU_DELAY_MS = 5000
/** How far the bar can be ahead of the server, in percentage points. */
const FIRST_LEAD = 1
const MAXIMUM_LEAD = 8
const CREEP_PER_SECOND = 0.1
/** Percentages at which a step ends. The bar never passes one before the server does. */
const CHECKPOINTS = [40, 95, 100]
const CHECKPOINT_MARGIN = 1

export const coldStartProgress = (state: FeedState) => {
  let lastPercent = -1
  let plateauSince = 0
  let ticker: ReturnType<typeof setInterval> | undefined

  const serverPercent = (): number => state.coldStart?.percent ?? 0

  const _computeColdStartCap = (nowMs: number): number => {
    const percent = serverPercent()
    if (percent !== lastPercent) {
      lastPercent = percent
      plateauSince = nowMs
    }
    const creepMs = nowMs - plateauSince - PLATEAU_DELAY_MS
    if (creepMs < 0) return percent
    const lead = Math.min(FIRST_LEAD + (CREEP_PER_SECOND * (nowMs - plateauSince)) / 1000, MAXIMUM_LEAD)
    const checkpoint = CHECKPOINTS.find(reached => reached > percent) ?? 100
    return Math.max(percent, Math.min(percent + lead, checkpoint - CHECKPOINT_MARGIN))
  }

  /** Continues from the percentage on screen without another pause. */
  const _seedPlateauFromDisplayed = (nowMs: number): void => {
    lastPercent = serverPercent()
    const lead = Math.min(state.displayedColdStartPercent - lastPercent, MAXIMUM_LEAD)
    const creepMs = (Math.max(0, lead - FIRST_LEAD) / CREEP_PER_SECOND) * 1000
    plateauSince = lead > 0 ? nowMs - PLATEAU_DELAY_MS - creepMs : nowMs
  }

  const stopProgress = (): void => {
    clearInterval(ticker)
    ticker = undefined
  }

  return {
    stopProgress,
    startProgress(): void {
      if (ticker !== undefined) return
      state.displayedColdStartPercent = Math.max(state.displayedColdStartPercent, serverPercent())
      _seedPlateauFromDisplayed(Date.now())
      ticker = setInterval(() => {
        const cap = _computeColdStartCap(Date.now())
        state.displayedColdStartPercent = easePercent(state.displayedColdStartPercent, cap)
      }, TICK_MS)
    },
    finishProgress(): void {
      stopProgress()
      state.displayedColdStartPercent = 100
    },
    /** Called when the server starts again from the beginning. */
    restartProgress(): void {
      stopProgress()
      state.displayedColdStartPercent = 0
    },
  }
}
