// Notices when the page freezes. Reports to the main process once a minute how smoothly the page runs, and at once each
// freeze that the user has felt.

import { useIntervalFn } from '@vueuse/core'
import type { PagePerformanceStats } from '#shared/types/page-performance.ts'
import { callMain } from '../bridge.ts'
import {
  formatLoafAttribution,
  formatLoafScriptsText,
  type LongFrame,
  offsetInFrame,
} from './frame-scripts.ts'
import { usedHeapMb } from './used-heap.ts'

const REPORT_INTERVAL_MS = 60_000
const LONG_FRAME_MIN_MS = 50
const SYMPTOM_FRAME_MS = 2000
const SYMPTOM_MIN_INTERVAL_MS = 30_000

/** How much the UI holds at the moment. */
type Gauges = Pick<PagePerformanceStats, 'listRows' | 'threadCacheEntries'>
type FrameCounts = Pick<PagePerformanceStats, 'longFrames' | 'longFrameTotalMs' | 'longFrameMaxMs'>

const UNKNOWN_GAUGES: Gauges = { listRows: -1, threadCacheEntries: -1 }
const NO_LONG_FRAMES: FrameCounts = { longFrames: 0, longFrameTotalMs: 0, longFrameMaxMs: 0 }

let gaugeProvider = (): Gauges => UNKNOWN_GAUGES

/** Sets the function that reads the gauges. The newest one counts. */
export const registerPerfGauges = (provider: () => Gauges): void => {
  gaugeProvider = provider
}

const readGauges = (): Gauges => {
  try {
    return gaugeProvider()
  } catch {
    return UNKNOWN_GAUGES
  }
}

/** Starts to watch this window and returns how to stop. */
export const installRendererPerf = (): (() => void) => {
  const frames = countLongFrames(performance.now())
  const observer = new PerformanceObserver(list => {
    for (const entry of list.getEntries()) frames.add(entry)
  })
  observer.observe({ type: 'long-animation-frame', buffered: true })
  const { pause } = useIntervalFn(() => reportStats(frames.drain()), REPORT_INTERVAL_MS)
  return () => {
    observer.disconnect()
    pause()
  }
}

/**
 * Counts long frames and reports the worst. Those that had ended before the watch began are only counted: the start
 * takes its time.
 */
export const countLongFrames = (watchedSinceMs: number) => {
  let counts = NO_LONG_FRAMES
  let lastSymptomAt = 0
  return {
    add(frame: LongFrame): void {
      const { startTime, duration } = frame
      if (duration < LONG_FRAME_MIN_MS) return
      counts = {
        longFrames: counts.longFrames + 1,
        longFrameTotalMs: counts.longFrameTotalMs + duration,
        longFrameMaxMs: Math.max(counts.longFrameMaxMs, duration),
      }
      const now = Date.now()
      if (duration < SYMPTOM_FRAME_MS || startTime + duration <= watchedSinceMs) return
      if (now - lastSymptomAt < SYMPTOM_MIN_INTERVAL_MS) return
      lastSymptomAt = now
      reportSymptom(frame)
    },
    drain(): FrameCounts {
      const drained = counts
      counts = NO_LONG_FRAMES
      return drained
    },
  }
}

const reportStats = ({ longFrames, longFrameTotalMs, longFrameMaxMs }: FrameCounts): void => {
  const { listRows, threadCacheEntries } = readGauges()
  void callMain(main =>
    main.perf?.reportStats({
      longFrames,
      longFrameTotalMs: Math.round(longFrameTotalMs),
      longFrameMaxMs: Math.round(longFrameMaxMs),
      heapUsedMb: usedHeapMb() ?? -1,
      listRows,
      threadCacheEntries,
    }),
  )
}

const reportSymptom = (frame: LongFrame): void => {
  void callMain(main =>
    main.perf?.reportSymptom({
      kind: 'long_frame',
      durationMs: Math.round(frame.duration),
      blockingMs: Math.round(frame.blockingDuration ?? -1),
      attribution: formatLoafAttribution(frame.scripts ?? []),
      scriptsText: formatLoafScriptsText(frame),
      renderStartMs: offsetInFrame(frame, frame.renderStart),
      styleAndLayoutStartMs: offsetInFrame(frame, frame.styleAndLayoutStart),
      frameEndMs: Math.round(frame.startTime + frame.duration),
    }),
  )
}
