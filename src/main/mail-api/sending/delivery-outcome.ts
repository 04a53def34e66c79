import { stringsIn, type WireRecord } from '#shared/read-fields.ts'
import { MailApiError } from '../mail-api-error.ts'

const OUTCOME_UNKNOWN = 'send_outcome_unknown'

/**
 * Whether the message may have been sent, at least to some recipients. Sending it again may then deliver it
 * twice.
 */
export const isOutcomeUnknown = (error: unknown): boolean =>
  error instanceof MailApiError && error.code === OUTCOME_UNKNOWN

/** Throws unless the backend is sure that all recipients got the message. */
export const assertDelivered = (answer: WireRecord, { isImap }: Readonly<{ isImap: boolean }>): void => {
  const refused = stringsIn(answer.rejected_recipients)
  if (isImap && refused.length > 0)
    throw outcomeUnknown(
      'The SMTP provider accepted only part of this send. Check Sent before trying again.',
      { reason: 'recipients_refused', unresolvedRecipients: refused.map(value => ({ value })) },
    )
  if (answer.sent === 'unknown') throw deliveryUncertain()
}

export const deliveryUncertain = (cause?: unknown): MailApiError =>
  outcomeUnknown('The delivery result is uncertain. Check Sent before trying again.', { cause })

const outcomeUnknown = (
  message: string,
  details: Readonly<{ cause?: unknown }> & Pick<MailApiError, 'reason' | 'unresolvedRecipients'>,
): MailApiError =>
  new MailApiError({ ...details, message, status: 422, code: OUTCOME_UNKNOWN, retryable: false })
