// A page of the web that a window shows in a frame of its own page. The application decides which there are, where they
// may go, and what they can ask of it.

/** One of them, from its first document until its frame is gone. */
export type EmbeddedPage = Readonly<{
  /** Whether it may go there. What is refused leaves the present document in place. */
  allowsNavigation(address: string): boolean
  /** Whether it, or a frame inside it, may load anything else from there. */
  allowsRequest(address: string): boolean
  /** Sent with each of its own requests to the `origins`, and stored nowhere. */
  requestHeaders(): Readonly<Record<string, string>>
  /** It has got there, maybe without a request. Answers the address to which it has to go instead, if any. */
  navigated(address: string): string | undefined
  /** It wanted a window of its own for this address. It gets none. */
  windowRequested(address: string): void
  /** Asked for each call, because the page can change its address without a new document. */
  mayCall(address: string): boolean
}>

export type EmbeddedPageOptions = Readonly<{
  /** Where such pages come from. */
  origins: readonly string[]
  /** Some frame wants to load this address. Nothing, unless it is to become such a page. */
  open(address: string): EmbeddedPage | undefined
  bridge: Readonly<{
    /** Source of a function expression that receives the `PageCaller` before the page's first script runs. */
    readScript(): Promise<string>
    /** Which documents get it, by their path. Travels to the page as source text, so it uses nothing from outside. */
    isOfferedTo: (path: string) => boolean
    /** Its answer, or the message of its error, goes back to the page. */
    call(channel: string, argument: unknown): Promise<unknown>
  }>
}>
