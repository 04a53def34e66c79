/** How an attempt to connect or reconnect an account came back from the browser. */
export type OauthReturn = Readonly<{
  ok: boolean
  cancelled: boolean
  errorCode?: string
  provider?: string
  /** "mail_bind", unless the link came from an older page. */
  flow?: string
  /** The account of which the requested address became an alias. */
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
  /** The account to reconnect. No other may be connected in its place. */
  reconnectAccountId?: string
  /** Address that the consent page preselects. */
  loginHint?: string
}>
