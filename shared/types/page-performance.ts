/** How smoothly a page has run since its last report, in whole numbers; -1 stands for unknown. */
export type PagePerformanceStats = Readonly<{
  longFrames: number
  longFrameTotalMs: number
  longFrameMaxMs: number
  heapUsedMb: number
  listRows: number
  threadCacheEntries: number
}>

/**
 * A frame that blocked a page so long that its user has noticed. Times are whole milliseconds, -1 when
 * unknown.
 */
export type LongFrameSymptom = Readonly<{
  kind: 'long_frame'
  durationMs: number
  blockingMs: number
  /** The script that caused it, in one line. */
  attribution: string
  /** All scripts of the frame, one a line. */
  scriptsText: string
  renderStartMs: number
  styleAndLayoutStartMs: number
  /** Milliseconds since the page began. */
  frameEndMs: number
}>
