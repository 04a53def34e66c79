// Repeats a failed check sooner than the periodic one: a few times, and after longer and longer delays.

import { getLogger } from '#main/foundation/logger.ts'
import type { UpdateContext } from './update-context.ts'

const SECOND_MS = 1000
const MINUTE_MS = 60 * SECOND_MS
export const RETRY_DELAYS_MS: readonly number[] = [
  30 * SECOND_MS,
  2 * MINUTE_MS,
  5 * MINUTE_MS,
  15 * MINUTE_MS,
  30 * MINUTE_MS,
]

const log = getLogger('main')

/** Does nothing while a retry is pending, because the same failure may be reported twice. */
export const scheduleRetry = (updates: UpdateContext, reason: string): void => {
  const { checkAgain, retryTimer, state, track } = updates
  if (retryTimer.isArmed) return
  const delayMs = RETRY_DELAYS_MS[state.retryAttempt]
  if (delayMs === undefined) {
    const attempts = state.retryAttempt
    log.warn(`[Updater] Retry budget exhausted attempts:${attempts} — falling back to the periodic tick`)
    track('update_retry_exhausted', { attempts, error: reason.slice(0, 200) })
    return
  }
  state.retryAttempt += 1
  const attempt = state.retryAttempt
  log.info('[Updater] Retry scheduled', { attempt, delayMs, reason: reason.slice(0, 120) })
  track('update_retry_scheduled', { attempt, delay_ms: delayMs })
  retryTimer.arm(delayMs, () => void checkAgain('retry'))
}

export const resetRetryBudget = ({ retryTimer, state }: UpdateContext): void => {
  retryTimer.cancel()
  state.retryAttempt = 0
}
