/*
 * Checks that the store's two gauges reach the performance report with the sizes its collections
 * have when the report is made. The page bridge records each report, and a stepped interval timer
 * brings it about.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { installRendererPerf } from '#renderer/core/perf/long-frames.ts'
import type { PagePerformanceStats } from '#shared/types/page-performance.ts'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { restartStores } from '#tests/support/page/restart-stores.ts'
import { useEmailStore } from './email-store.ts'

test('the performance report contains how many rows and conversations the store holds', async () => {
  const stats = recordCalls<[PagePerformanceStats]>()
  openPageBridge({ perf: { reportStats: stats.answer } })
  restartStores()
  // Comes before `installRendererPerf`, whose interval must start on the fake clock for the minute
  // below to reach it.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  onTestFinished(installRendererPerf())

  const store = useEmailStore()
  store.emails = ['1', '2', '3'].map(id => exampleEmail(id, '2026-03-12T10:24:00Z'))
  // All three messages go under one key, hence one cache entry beside three rows.
  store.cacheThreadMembers('thread', store.emails)
  vi.advanceTimersByTime(60_000)
  await expect.poll(() => stats.calls).toMatchObject([[{ listRows: 3, threadCacheEntries: 1 }]])
})
