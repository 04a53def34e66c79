/** Tells a page that it was loaded again because its process had ended. */
export type CrashNotice = Readonly<{
  reason: string
  exitCode: number
  /** Crashes in a row, this one included. */
  crashCount: number
  /** Milliseconds since the epoch. */
  atMs: number
}>
