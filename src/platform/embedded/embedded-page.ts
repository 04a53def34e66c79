// Pages of the web that a window shows in a frame of its own page. The application decides which there are, where they
// may go, and what they can call.

/** An embedded page, from its first document until its frame is gone. */
export type EmbeddedPage = Readonly<{
  /** Whether the page may navigate there. A refused navigation leaves the current document in place. */
  allowsNavigation(address: string): boolean
  /** Whether the page, or a frame inside it, may load anything else from there. */
  allowsRequest(address: string): boolean
  /** Headers that are sent with each of the page's own requests to the `origins`, and stored nowhere. */
  requestHeaders(): Readonly<Record<string, string>>
  /**
   * Called when the page has navigated, perhaps without a request. Returns the address to which it has to go instead,
   * if any.
   */
  navigated(address: string): string | undefined
  /** Called when the page wanted to open a window for this address. It gets none. */
  windowRequested(address: string): void
  /**
   * Whether the page may use the bridge. Checked for each call, because the page can change its address without a new
   * document.
   */
  mayCall(address: string): boolean
}>

export type EmbeddedPageOptions = Readonly<{
  /** The origins from which such pages come. */
  origins: readonly string[]
  /** Called when a frame wants to load this address. Returns undefined unless the frame becomes such a page. */
  open(address: string): EmbeddedPage | undefined
  bridge: Readonly<{
    /** Source of a function expression that receives the `PageCaller` before the page's first script runs. */
    readScript(): Promise<string>
    /**
     * Whether a document gets the bridge, by its path. Sent to the page as source text, so it uses nothing from
     * outside.
     */
    isOfferedTo: (path: string) => boolean
    /** Handles a call. The result, or the message of the error, goes back to the page. */
    call(channel: string, argument: unknown): Promise<unknown>
  }>
}>
