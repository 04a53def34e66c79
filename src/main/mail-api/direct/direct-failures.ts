import { VURaziError } from '#main/foundation/http/errors.ts'
import { MailApiError } from '../mail-api-error.ts'
import { MailPoolError, NativeMailError } from './native-mail-error.ts'

type Verdict = Partial<Pick<MailApiError, 'httpStatus' | 'retryAfterMs' | 'retryable'>>

/** Fields that callers need beside the code, to handle a failure on this device like one of the backend. */
const VERDICTS: Readonly<Record<string, Verdict>> = {
  send_outcome_unknown: { retryable: false },
  provider_rejected: { retryable: false },
  invalid_request: { retryable: false },
  not_found: { retryable: false },
  mailbox_busy: { httpStatus: 429, retryAfterMs: 5000, retryable: true },
  history_expired: { httpStatus: 409 },
  needs_reauth: { httpStatus: 401, retryable: false },
}

/** Runs a call to an IMAP or SMTP server, and converts its errors into those of the mail API. */
export const _nativeCall = async <Result>(operation: () => Promise<Result>): Promise<Result> => {
  try {
    return await operation()
  } catch (error) {
    throw asMailApiFailure(error)
  }
}

const asMailApiFailure = (cause: unknown): MailApiError | VURaziError => {
  if (cause instanceof MailApiError) return cause
  const isOwn = cause instanceof NativeMailError || cause instanceof MailPoolError
  if (isOwn && cause.code === 'ENETDOWN')
    return new VURaziError('NetworkOffline', cause.message, { code: cause.code, cause })
  const code = isOwn ? cause.code : 'provider_unavailable'
  const message = cause instanceof Error ? cause.message : 'Native mail operation failed'
  const refused = cause instanceof NativeMailError ? cause.refusedRecipients : []
  if (refused.length === 0) return new MailApiError({ message, cause, code, ...VERDICTS[code] })
  return new MailApiError({
    message,
    cause,
    code,
    reason: 'recipients_refused',
    unresolvedRecipients: refused.map(value => ({ value })),
    ...VERDICTS[code],
  })
}
