// Checks the answers about accounts strictly. Callers delete local mail because of them, so only an explicit
// success counts.

import type { WireRecord } from '#shared/read-fields.ts'
import { MailApiError } from '../mail-api-error.ts'
import { _unwrap, type FinishedRequest, httpStatusError } from '../transport/envelope.ts'

/** Makes the error for an answer that does not tell whether the server has carried out the request. */
export const invalidAccountResponse = (action: string): MailApiError =>
  new MailApiError({ message: `${action}: invalid account response`, code: 'account-response-invalid' })

export const unwrapAccountAnswer = (client: FinishedRequest, action: string): WireRecord => {
  if (!client.ok) throw httpStatusError(client.status, action)
  const envelope = _unwrap(client.data, action)
  if (envelope.status !== 0) throw invalidAccountResponse(action)
  return envelope
}
