import type { LongFrameSymptom, PagePerformanceStats } from '#shared/types/page-performance.ts'
import { operation } from './table.ts'

/** How smoothly the pages run. Nobody waits for these reports. */
export const perfTable = {
  reportStats: operation<[stats: PagePerformanceStats], true>(),
  reportSymptom: operation<[symptom: LongFrameSymptom], true>(),
} as const
