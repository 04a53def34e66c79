import { afterEach, expect, test, vi } from 'vitest'
import { toLogLine } from '#shared/log-line.ts'
import type { Log, LogWriter } from '#shared/types/log.ts'
import { startHeartbeat, stopHeartbeat } from './heartbeat.ts'

afterEach(() => {
  stopHeartbeat()
  vi.useRealTimers()
})

test('logs a line at once and at each interval, even after a reading that has failed', () => {
  vi.useFakeTimers()
  const lines: string[] = []
  const write: LogWriter = (...words) => void lines.push(toLogLine(...words))
  const log: Log = { debug: write, info: write, warn: write, error: write }
  let readings = 0
  const snapshot = () => {
    readings += 1
    if (readings === 2) throw new Error('no figures')
    return { state: 'two  words', db_size_mb: 12 }
  }
  startHeartbeat({ intervalMs: 60_000, snapshot: () => ({ replaced: 1 }), log })
  startHeartbeat({ intervalMs: 60_000, snapshot, log })
  vi.advanceTimersByTime(120_000)
  stopHeartbeat()
  vi.advanceTimersByTime(120_000)
  expect(lines).toEqual([
    '[Heartbeat] tick uptime_s:0 replaced:1',
    '[Heartbeat] tick uptime_s:0 state:two_words db_size_mb:12',
    '[Heartbeat] snapshot_failed reason:no figures',
    '[Heartbeat] tick uptime_s:120 state:two_words db_size_mb:12',
  ])
})
