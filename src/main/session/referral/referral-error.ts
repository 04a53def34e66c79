/**
 * Gives failed invitation requests one error shape that tells the caller what went wrong and what
 * to do next. The constructor fills in what is left out, for example retryable as false. Two
 * helpers build the common cases: a request refused before sending, and an answer that failed its
 * checks.
 */
type Failure = Readonly<{
  message: string
  status: number
  code?: string | undefined
  retryable?: boolean | undefined
  action?: string | undefined
  retryAfterMs?: number | undefined
  details?: Readonly<Record<string, unknown>> | undefined
}>

export class ReferralApiError extends Error {
  override readonly name = 'ReferralApiError'
  /** The HTTP status, or 400 for a request that was refused before it was sent. */
  readonly status: number
  readonly code: string
  readonly retryable: boolean
  /** What the screen does next. */
  readonly action: string
  readonly retryAfterMs: Failure['retryAfterMs']
  readonly details: Failure['details']

  constructor({ message, status, code, retryable, action, retryAfterMs, details }: Failure) {
    super(message)
    this.status = status
    this.code = code ?? 'referral_unavailable'
    this.retryable = retryable ?? false
    this.action = action ?? 'retry'
    this.retryAfterMs = retryAfterMs
    this.details = details
  }
}

export const invalidRequest = (message: string): ReferralApiError =>
  new ReferralApiError({ message, status: 400, code: 'invalid_request' })

/**
 * Keeps the status of the answer, so an error with status 200 means the backend accepted the
 * request but its answer was unusable.
 */
export const invalidResponse = (message: string, status: number): ReferralApiError =>
  new ReferralApiError({ message, status, code: 'invalid_response', retryable: true })
