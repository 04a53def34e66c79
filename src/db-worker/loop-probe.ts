import { monitorEventLoopDelay } from 'node:perf_hooks'
import { threadCheckIns } from '#platform/thread-stacks.ts'
import type { Log } from '#shared/types/log.ts'

const CHECK_IN_INTERVAL_MS = 1_000
const WORKER_LOOP_LOG_INTERVAL_MS = 600_000

/**
 * Logs every ten minutes how long this thread's loop was blocked. Also checks in every second, so that the
 * report of a hang can say what the database did. Does not keep the thread alive.
 */
export const startWorkerLoopProbe = (log: () => Log): void => {
  threadCheckIns.tick()
  setInterval(threadCheckIns.tick, CHECK_IN_INTERVAL_MS).unref()
  const delay = monitorEventLoopDelay({ resolution: 20 })
  delay.enable()
  const milliseconds = (nanoseconds: number) => Math.round(nanoseconds / 1_000_000)
  setInterval(() => {
    const [p50, p99, max] = [delay.percentile(50), delay.percentile(99), delay.max].map(milliseconds)
    log().info('[PerfWatch] worker_loop', { p50Ms: p50, p99Ms: p99, maxMs: max })
    delay.reset()
  }, WORKER_LOOP_LOG_INTERVAL_MS).unref()
}
