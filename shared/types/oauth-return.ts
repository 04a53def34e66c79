/** How an attempt to add or reconnect a mailbox came back from the browser. */
export type OauthReturn = Readonly<{
  ok: boolean
  cancelled: boolean
  errorCode?: string
  provider?: string
  /** "mail_bind" unless the link came from an older page. */
  flow?: string
  /** The requested address became an alias of this mailbox. */
  mergedInto?: string
  requestedEmail?: string
  sovereignCloud?: string
  mailProvider?: string
  allowedDomains?: string
  reconnectAccountId?: string
  /** Absent when the user may try again. */
  retryAllowed?: false
}>

export type AddAccountOptions = Readonly<{
  /** No other mailbox may be bound in its place. */
  reconnectAccountId?: string
  /** The address that the consent page preselects. */
  loginHint?: string
}>
