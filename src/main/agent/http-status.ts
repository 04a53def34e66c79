import type { VURaziClient } from '#main/foundation/http/client.ts'
import { VURaziError } from '#main/foundation/http/errors.ts'
import { extractJsonBody } from '#main/session/json-answer.ts'

/** Answers the client. Throws for a status that is no success. */
export const checkHttpStatus = (client: VURaziClient, method: string, path: string): VURaziClient => {
  const { ok, status } = client
  if (ok) return client
  const message = `${method} ${path} failed (http ${status})`
  if (isOfGateway(client)) throw new VURaziError('NetworkError', message, { code: 'ENETWORK', method })
  const code = 'HttpStatusError'
  throw new VURaziError(code, message, { code, method, status })
}

/** It refuses whoever it has given no pass, as during an outage, and knows nothing of what the user may do. */
const isOfGateway = (client: VURaziClient): boolean => {
  const { status, edgeNotDelivered, dataAsText } = client
  return status === 403 && (edgeNotDelivered || (dataAsText !== '' && !extractJsonBody(client)))
}
