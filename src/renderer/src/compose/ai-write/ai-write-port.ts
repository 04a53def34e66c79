// What the composer asks of the writing assistant while that edits the body.

export type AiWritePort = Readonly<{
  /** Also while it only waits for a wish, as above each answer. */
  isOpen(): boolean
  /** It writes a text, or shows one that the user has not decided on. */
  isWorking(): boolean
  /** The editor's HTML without what the assistant only proposes. */
  serializeBody(): string
  /** False when the change needs no further work of the composer. */
  handleHostInput(event: Event): boolean
  /** Runs the change now, or once the assistant has finished. */
  whenIdle(change: () => void): void
  /** Closes it and runs what has waited. False when it holds or writes a text: then it stays. */
  closeIfEmpty(): boolean
  /**
   * Before a send: accepts what it proposes, and runs the changes that have waited for it. Answers true when it was still
   * writing, of which nothing stays.
   */
  commitPending(): boolean
  /** Recipients that it still looks up stay away from the message. */
  forgetLookups(): void
}>
