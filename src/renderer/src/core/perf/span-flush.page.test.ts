/*
 * Checks that a measured span reaches tracking as one hourly summary, and that an hour without
 * spans sends nothing.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { perfSpan, startRendererSpanFlush } from './span-flush.ts'

test('spans are summed up once an hour, unless there were none', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const events = recordCalls()
  openPageBridge({ tracking: { event: events.answer } })
  onTestFinished(startRendererSpanFlush())
  const span = perfSpan.start('search.instant')
  vi.advanceTimersByTime(120)
  span.end()
  // Two intervals pass, so the flush runs twice. The second drain finds no rows, which is why one
  // call is expected.
  vi.advanceTimersByTime(2 * 3_600_000)
  await expect.poll(() => events.calls).toHaveLength(1)
  // With a single span, p95 and maximum are both its 120 ms.
  const figures = { search_instant_count: 1, search_instant_p95_ms: 120, search_instant_max_ms: 120 }
  expect(events.calls).toEqual([['perf_span_summary', { ctx: 'renderer', names: 1, ...figures }]])
})
