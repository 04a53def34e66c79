/*
 * Takes the performance figures of pages and their reports of long frames. Figures go on to
 * notePageStats, while a long frame becomes at most one warning in the log.
 */
import { notePageStats } from '#main/diagnostics/page-stats.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { isPageVisible } from '../windows/page-visibility.ts'
import { answer } from './envelope.ts'
import type { HandlersOf } from './registrar.ts'

const HANG_THRESHOLD_MS = 2000
const MAX_ATTRIBUTION_LENGTH = 500
const log = getLogger('main')

export const perfHandlers = {
  reportStats: (_window, stats) => answer(() => notePageStats(stats)),
  reportSymptom: (window, { kind, durationMs, blockingMs, attribution }) =>
    answer(() => {
      // The negated comparison also drops a duration of NaN or undefined, which `durationMs <
      // 2000` would let through. Exactly 2000 is logged.
      if (kind !== 'long_frame' || !(durationMs >= HANG_THRESHOLD_MS) || !isPageVisible(window)) return
      // Line breaks become spaces, which keeps the entry on one line.
      const scripts = String(attribution).replace(/\s+/g, ' ').slice(0, MAX_ATTRIBUTION_LENGTH)
      log.warn(
        `[Perf] anr_detect ctx:renderer kind:long_frame duration_ms:${durationMs} blocking_ms:${blockingMs} attribution:${scripts}`,
      )
    }),
} satisfies HandlersOf<'perf'>
