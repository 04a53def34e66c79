/*
 * Takes in the figures and long-frame reports that pages send. Figures go to the performance watch
 * once all of them are valid. A long frame is passed on with the visibility of its window and the
 * state of the screen lock, both read when the report arrives.
 */
import type { VisibilitySnapshot } from '#main/diagnostics/hangs/page-hang-evidence.ts'
import type { PerfWatch } from '#main/diagnostics/performance-watch.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import type { LongFrameSymptom, PagePerformanceStats } from '#shared/types/page-performance.ts'
import { readVisibility } from '../../windows/page-visibility.ts'
import { answer } from '../envelope.ts'
import type { HandlersOf } from '../registrar.ts'

export type PerfServices = Readonly<{
  perfWatch: Pick<PerfWatch, 'onRendererStats' | 'isScreenLocked'>
  handleRendererLongFrame: (report: LongFrameSymptom, visibility: VisibilitySnapshot) => Promise<void>
  /** Called when the page of this window has answered a ping. */
  handlePong: (window: PlatformWindow) => void
}>

/**
 * The fields that must be finite numbers. One that is missing, text or NaN discards the whole
 * report, and the page still gets a success.
 */
const FIGURES: readonly (keyof PagePerformanceStats)[] = [
  'longFrames',
  'longFrameTotalMs',
  'longFrameMaxMs',
  'heapUsedMb',
  'listRows',
  'threadCacheEntries',
]

export const perfHandlers = ({ perfWatch, handleRendererLongFrame }: PerfServices) =>
  ({
    reportStats: (_window, stats) =>
      answer(() => {
        // An invalid number would spoil the sums of a whole hour.
        if (FIGURES.every(name => Number.isFinite(stats[name]))) perfWatch.onRendererStats(stats)
      }),
    reportSymptom: (window, symptom) =>
      answer(() => handleRendererLongFrame(symptom, readVisibility(window, perfWatch.isScreenLocked()))),
  }) satisfies HandlersOf<'perf'>
