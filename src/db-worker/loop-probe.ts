import { monitorEventLoopDelay } from 'node:perf_hooks'
import type { Log } from '#shared/types/log.ts'

const WORKER_LOOP_LOG_INTERVAL_MS = 600_000

/** Tells every ten minutes how long this thread's loop was held up. Does not keep the thread alive. */
export const startWorkerLoopProbe = (log: () => Log): void => {
  const delay = monitorEventLoopDelay({ resolution: 20 })
  delay.enable()
  const milliseconds = (nanoseconds: number) => Math.round(nanoseconds / 1_000_000)
  setInterval(() => {
    const [p50, p99, max] = [delay.percentile(50), delay.percentile(99), delay.max].map(milliseconds)
    log().info(`[PerfWatch] worker_loop p50_ms:${p50} p99_ms:${p99} max_ms:${max}`)
    delay.reset()
  }, WORKER_LOOP_LOG_INTERVAL_MS).unref()
}
