import { stringsIn, type WireRecord } from '#shared/read-fields.ts'
import { MailApiError } from '../mail-api-error.ts'

const OUTCOME_UNKNOWN = 'send_outcome_unknown'

/** Some of the message may have left: whoever just sends it again may deliver it twice. */
export const isOutcomeUnknown = (error: unknown): boolean =>
  error instanceof MailApiError && error.code === OUTCOME_UNKNOWN

/** Throws unless the backend is sure that the message has gone to everybody. */
export const assertDelivered = (answer: WireRecord, { isImap }: Readonly<{ isImap: boolean }>): void => {
  if (isImap && stringsIn(answer.rejected_recipients).length > 0)
    throw outcomeUnknown('The SMTP provider accepted only part of this send. Check Sent before trying again.')
  if (answer.sent === 'unknown')
    throw outcomeUnknown('The delivery result is uncertain. Check Sent before trying again.')
}

const outcomeUnknown = (message: string): MailApiError =>
  new MailApiError({ message, status: 422, code: OUTCOME_UNKNOWN, retryable: false })
