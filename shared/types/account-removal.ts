export type AccountRemoval = Readonly<{
  email: string
  platform: string
  /** The user was told that the mailbox is still there, and wants it removed once more. */
  retryConfirmed?: boolean
}>

/** What the server's account list says after a removal whose answer left it open. */
export type RemovalConfirmState = 'absent' | 'present' | 'unknown'
