export type NativeMailErrorCode =
  | 'closed'
  | 'ENETDOWN'
  | 'needs_reauth'
  | 'provider_throttled'
  | 'provider_rejected'
  /** The message may or may not have been delivered. */
  | 'send_outcome_unknown'
  /** The message was not sent, because its end was missing. */
  | 'upload_interrupted'
  | 'invalid_request'
  | 'attachment_too_large'
  | 'not_found'
  | 'thread_too_large'
  | 'message_too_large'
  /** The folder must be read again from its start. */
  | 'history_expired'
  | 'unsupported'
  | 'provider_unavailable'
  | 'credential_unavailable'
  | 'watch_unavailable'
  | 'calendar_unavailable'

type Details = ErrorOptions & Readonly<{ refusedRecipients?: readonly string[] }>

/**
 * A failure of the direct route to IMAP and SMTP servers. Code that wraps another error attaches it as the
 * cause.
 */
export class NativeMailError extends Error {
  override readonly name = 'NativeMailError'
  readonly code: NativeMailErrorCode
  /** Addresses to which a message was not sent. */
  readonly refusedRecipients: readonly string[]

  constructor(code: NativeMailErrorCode, message: string, details: Details = {}) {
    super(message, details)
    this.code = code
    this.refusedRecipients = details.refusedRecipients ?? []
  }
}

export const sessionEnded = (): NativeMailError => new NativeMailError('closed', 'Mail session ended')

/** The pool could not provide a connection. */
export class MailPoolError extends Error {
  override readonly name = 'MailPoolError'
  readonly code: 'closed' | 'cancelled' | 'mailbox_busy'

  constructor(code: MailPoolError['code'], message: string) {
    super(message)
    this.code = code
  }
}
