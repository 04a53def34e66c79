/**
 * What the platform layer hands to the script that runs in a page before the page's own first script. Values
 * cross like in a structured copy: bytes stay bytes; absent, null and empty stay three things.
 */
export type PageHost = Readonly<{
  /** The main process sets it again for every load of the page. */
  startValues: Readonly<Record<string, unknown>>
  /** Calls the main process. Rejects with an `Error` of the same message when the handler throws. */
  call(channel: string, args: readonly unknown[]): Promise<unknown>
  /** Sends one way: no answer, and no failure when the main process is gone. */
  send(channel: string, args: readonly unknown[]): void
  /** Receives every push of the main process, in the order in which they were sent. Called once. */
  listen(receive: (channel: string, payload: unknown) => void): void
}>
