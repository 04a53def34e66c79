import { getLogger } from '#main/foundation/logger.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import { createSpanApi, SPAN_SUMMARY_EVENT, summarizeSpans } from '#shared/telemetry/spans.ts'

const FLUSH_INTERVAL_MS = 3_600_000

const log = getLogger('main')
let timer: NodeJS.Timeout | undefined

/** Measures how long parts of the main process take, such as the phases of its start. */
export const perfSpan = createSpanApi({
  onSpan: (name, durationMs) => log.debug('[Perf] span', { name, durationMs: Math.round(durationMs) }),
})

export const flushSpanSummary = (): void => {
  const rows = perfSpan.aggregator.drain()
  if (rows.length > 0) trackEvent(SPAN_SUMMARY_EVENT, summarizeSpans('main', rows))
}

/** Reports the measured times once an hour. */
export const startSpanFlush = (): void => {
  const perfSpanFlushTick = () => flushSpanSummary()
  timer ??= setInterval(perfSpanFlushTick, FLUSH_INTERVAL_MS).unref()
}

/** Reports what is left: most runs end before their first hour. */
export const stopSpanFlush = (): void => {
  clearInterval(timer)
  timer = undefined
  flushSpanSummary()
}
