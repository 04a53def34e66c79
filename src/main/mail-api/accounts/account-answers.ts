// Whoever lists or removes accounts deletes local mail on the strength of the answer, so only an explicit success counts.

import type { WireRecord } from '#shared/read-fields.ts'
import { MailApiError } from '../mail-api-error.ts'
import { _unwrap, type FinishedRequest, httpStatusError } from '../transport/envelope.ts'

/** What the request has done on the server is open. */
export const invalidAccountResponse = (action: string): MailApiError =>
  new MailApiError({ message: `${action}: invalid account response`, code: 'account-response-invalid' })

export const unwrapAccountAnswer = (client: FinishedRequest, action: string): WireRecord => {
  if (!client.ok) throw httpStatusError(client.status, action)
  const envelope = _unwrap(client.data, action)
  if (envelope.status !== 0) throw invalidAccountResponse(action)
  return envelope
}
