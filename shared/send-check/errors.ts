// Failures of a review. The code crosses from the main process to the page, and both turn it back into the
// reason.

export const SEND_CHECK_FAILURE_CODES = {
  authentication: 'send_check_authentication',
  timeout: 'send_check_timeout',
  network: 'send_check_network',
  unavailable: 'send_check_unavailable',
  notEnabled: 'send_check_not_enabled',
  rateLimited: 'send_check_rate_limited',
  capacity: 'send_check_capacity',
  unknown: 'send_check_unknown',
} as const

export type SendCheckFailureReason = keyof typeof SEND_CHECK_FAILURE_CODES

const REASON_OF_STATUS: Readonly<Record<number, SendCheckFailureReason>> = {
  401: 'authentication',
  403: 'notEnabled',
  408: 'timeout',
  413: 'capacity',
  429: 'rateLimited',
  503: 'unavailable',
  504: 'timeout',
  507: 'capacity',
}
const REASON_OF_MESSAGE: ReadonlyMap<string, SendCheckFailureReason> = new Map([
  ['not_authenticated', 'authentication'],
  ...Object.entries(SEND_CHECK_FAILURE_CODES).map(
    ([reason, code]) => [code, reason as SendCheckFailureReason] as const,
  ),
])
const BUSY_STATUSES: readonly number[] = [429, 500, 502, 503, 504]

export class SendCheckError extends Error {
  override readonly name = 'SendCheckError'
  readonly reason: SendCheckFailureReason
  /** HTTP status, when the server has answered. */
  readonly status?: number
  /** The server's own id of the failed request. */
  readonly requestId?: string

  constructor(
    reason: SendCheckFailureReason,
    { status, requestId }: Readonly<{ status?: number; requestId?: string }> = {},
  ) {
    super(SEND_CHECK_FAILURE_CODES[reason])
    this.reason = reason
    if (status !== undefined) this.status = status
    if (requestId) this.requestId = requestId
  }
}

export const sendCheckReasonOfStatus = (status: number): SendCheckFailureReason =>
  REASON_OF_STATUS[status] ?? 'unknown'

/** Reads the reason of a failure that comes only as a text. */
export const sendCheckReasonOfMessage = (message: string): SendCheckFailureReason =>
  REASON_OF_MESSAGE.get(message) ?? 'unknown'

/** Whether the same request may succeed a moment later. */
export const isBusyStatus = (status: number): boolean => BUSY_STATUSES.includes(status)
