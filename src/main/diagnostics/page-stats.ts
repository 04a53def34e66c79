/*
 * Keeps the newest performance figures that a page has sent and hands them to the heartbeat under
 * its own field names, or no fields before the first figures arrive.
 */
import type { PagePerformanceStats } from '#shared/types/page-performance.ts'

let latest: PagePerformanceStats | undefined

export const notePageStats = (stats: PagePerformanceStats): void => {
  latest = stats
}

/** For the heartbeat: how the page fared that has reported last. */
export const describePageStats = (): Readonly<Record<string, number>> =>
  latest
    ? {
        renderer_heap_mb: latest.heapUsedMb,
        renderer_long_frames: latest.longFrames,
        renderer_long_frame_max_ms: latest.longFrameMaxMs,
        renderer_list_rows: latest.listRows,
        renderer_thread_cache: latest.threadCacheEntries,
      }
    : {}
