import { useIntervalFn } from '@vueuse/core'
import { createSpanApi, SPAN_SUMMARY_EVENT, summarizeSpans } from '#shared/telemetry/spans.ts'
import { getLogger } from '../logger.ts'
import { track } from '../telemetry/use-tracking.ts'

const FLUSH_INTERVAL_MS = 3_600_000

const log = getLogger('Perf')

/** Measures what the user waits for in this window: `const span = perfSpan.start('mail.send')`, then `span.end()`. */
export const perfSpan = createSpanApi({
  onSpan: (name, durationMs, dimensions) =>
    log.debug(`[Perf] span name:${name} duration_ms:${Math.round(durationMs)}`, dimensions),
})

const flush = (): void => {
  const rows = perfSpan.aggregator.drain()
  if (rows.length > 0) track(SPAN_SUMMARY_EVENT, summarizeSpans('renderer', rows))
}

/** Reports the measured times once an hour. Returns how to stop. */
export const startRendererSpanFlush = (): (() => void) => useIntervalFn(flush, FLUSH_INTERVAL_MS).pause
