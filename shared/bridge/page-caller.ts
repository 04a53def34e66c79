/** What the script beside an embedded page gets, before the page's own first script. */
export type PageCaller = Readonly<{
  /** Answered by the main process. Both values cross as JSON. */
  call(channel: string, argument: unknown): Promise<unknown>
}>
