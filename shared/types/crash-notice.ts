/** Tells a page that it was loaded again because its process had ended. */
export type CrashNotice = Readonly<{
  reason: string
  exitCode: number
  /** Number of crashes in a row, this one included. */
  crashCount: number
  /** Epoch milliseconds. */
  atMs: number
}>
