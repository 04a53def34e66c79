// The answers and errors of the requests that connect an account. They have a file of their own because the client and
// the poller use them.

export type BindStatus = Readonly<{
  stage: 'pending' | 'authorized' | 'declined' | 'expired'
  /** The claim, with which the account can be connected once. */
  bindCode?: string | undefined
  provider?: string | undefined
  error?: string | undefined
  /** The interval in which the server wants to be asked. */
  intervalMs?: number | undefined
}>

type Refusal = Readonly<{
  action: string
  httpStatus: number
  errorCode: string
  message?: string | undefined
  sovereignCloud?: string | undefined
  mailProvider?: string | undefined
  allowedDomains?: string | undefined
}>

export class OauthBindRefusedError extends Error {
  override readonly name = 'OauthBindRefusedError'
  readonly httpStatus: number
  readonly errorCode: string
  /** The national cloud that hosts the account. */
  readonly sovereignCloud: string | undefined
  /** The provider that really receives mail for the address. */
  readonly mailProvider: string | undefined
  /** The domains of the user's organisation, separated by commas. */
  readonly allowedDomains: string | undefined

  constructor({ action, httpStatus, errorCode, message, ...details }: Refusal) {
    super(message || `${action}: ${errorCode} (HTTP ${httpStatus})`)
    this.httpStatus = httpStatus
    this.errorCode = errorCode
    this.sovereignCloud = details.sovereignCloud
    this.mailProvider = details.mailProvider
    this.allowedDomains = details.allowedDomains
  }
}

export class OauthBindUnsupportedError extends Error {
  override readonly name = 'OauthBindUnsupportedError'
  readonly action: string

  constructor(action: string) {
    super(`${action}: the server does not offer this request`)
    this.action = action
  }
}
