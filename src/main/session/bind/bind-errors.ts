// What the requests of a bind answer and throw. It lies here, below their client, because the poll reads it too.

export type BindStatus = Readonly<{
  stage: 'pending' | 'authorized' | 'declined' | 'expired'
  /** The claim, which binds the mailbox once. */
  bindCode?: string | undefined
  provider?: string | undefined
  error?: string | undefined
  /** How often the server wants to be asked. */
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
  /** The national cloud that hosts the mailbox. */
  readonly sovereignCloud: string | undefined
  /** Where mail for the address is really delivered. */
  readonly mailProvider: string | undefined
  /** Those of the user's organisation, joined by commas. */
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
