export type AccountRemoval = Readonly<{
  email: string
  platform: string
  /** Set when the user was told that the account is still there, and wants it removed once more. */
  retryConfirmed?: boolean
}>

/** Whether the server's account list still has the account, after a removal with an unclear answer. */
export type RemovalConfirmState = 'absent' | 'present' | 'unknown'
