/** What the script beside an embedded page gets, before the page's own first script. */
export type PageCaller = Readonly<{
  /** Calls the main process. Argument and answer cross as JSON. */
  call(channel: string, argument: unknown): Promise<unknown>
}>
