// What the composer asks of the review that can come before a send.

export type SendCheckPort = Readonly<{
  isEnabled(): boolean
  isBusy(): boolean
  /** Whether the message may be sent. */
  review(intent: 'check' | 'send'): Promise<boolean>
  /** Closes it. What it has found still counts for `isCurrent`. */
  cancel(): void
  /** Whether the message is still the one that was reviewed. */
  isCurrent(): boolean
}>

export const NO_SEND_CHECK: SendCheckPort = {
  isEnabled: () => false,
  isBusy: () => false,
  review: async () => true,
  cancel: () => {},
  isCurrent: () => true,
}
