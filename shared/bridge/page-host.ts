/**
 * What the platform layer hands to the script that runs in a page before the page's own first script.
 * Values cross like in a structured copy: bytes stay bytes; absent, null and empty stay three things.
 */
export type PageHost = Readonly<{
  /** Given by the main process anew for every load of the page. */
  startValues: Readonly<Record<string, unknown>>
  /** Answered by the main process; rejects with an `Error` of the same message when its handler throws. */
  call(channel: string, args: readonly unknown[]): Promise<unknown>
  /** One way: no answer, and no failure when the main process is gone. */
  send(channel: string, args: readonly unknown[]): void
  /** Receives every push of the main process, in the order in which they were sent. Called once. */
  listen(receive: (channel: string, payload: unknown) => void): void
}>
