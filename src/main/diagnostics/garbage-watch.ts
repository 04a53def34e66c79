import { constants, type PerformanceNodeEntry, PerformanceObserver } from 'node:perf_hooks'
import { getLogger } from '#main/foundation/logger.ts'
import { toMib } from '#main/foundation/to-mib.ts'

const MIN_LOGGED_MS = 50

const log = getLogger('main')

/** Logs the long garbage collections: a stall at the same time was caused by one, not by the work of that moment. */
export const followGarbageCollection = (): void => {
  const observer = new PerformanceObserver(list => {
    for (const { detail, duration } of list.getEntries() as PerformanceNodeEntry[]) {
      if (detail.kind !== constants.NODE_PERFORMANCE_GC_MAJOR || duration < MIN_LOGGED_MS) continue
      const heapMb = toMib(process.memoryUsage().heapUsed)
      log.warn('[PerfWatch] gc_major', { durationMs: Math.round(duration), heapAfterMb: heapMb })
    }
  })
  try {
    observer.observe({ entryTypes: ['gc'] })
  } catch (error) {
    log.warn('[PerfWatch] gc observer unavailable', { reason: error })
  }
}
