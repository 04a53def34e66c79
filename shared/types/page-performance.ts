/** How a page has fared since its last report, in whole numbers; -1 for what is not known. */
export type PagePerformanceStats = Readonly<{
  longFrames: number
  longFrameTotalMs: number
  longFrameMaxMs: number
  heapUsedMb: number
  listRows: number
  threadCacheEntries: number
}>

/** One frame that held up a page for so long that its user has noticed. Times in whole milliseconds, -1 when unknown. */
export type LongFrameSymptom = Readonly<{
  kind: 'long_frame'
  durationMs: number
  blockingMs: number
  /** The script to blame, in one line. */
  attribution: string
  /** Every script of the frame, a line each. */
  scriptsText: string
  renderStartMs: number
  styleAndLayoutStartMs: number
  /** Since the page began. */
  frameEndMs: number
}>
