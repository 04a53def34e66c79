import type { VURaziClient } from '#main/foundation/http/client.ts'
import { VURaziError } from '#main/foundation/http/errors.ts'
import { extractJsonBody } from '#main/session/json-answer.ts'
import { isRecord } from '#shared/outside-values.ts'

/** Answers the client. Throws for a status that is no success, and for a page in place of an answer. */
export const checkHttpStatus = (client: VURaziClient, method: string, path: string): VURaziClient => {
  const { ok, status } = client
  const isByGateway = isOfGateway(client)
  if (ok && !isByGateway) return client
  const message = `${method} ${path} ${ok ? 'answered no JSON object' : `failed (http ${status})`}`
  if (isByGateway) throw new VURaziError('NetworkError', message, { code: 'ENETWORK', method })
  const code = 'HttpStatusError'
  throw new VURaziError(code, message, { code, method, status })
}

/**
 * Of a request that removes something. After a lost connection the HTTP client sends a GET or DELETE again, and the
 * server finds nothing when the first one has worked.
 */
export const isRemovedBefore = ({ isRepeated, status, data }: VURaziClient): boolean =>
  isRepeated && status === 404 && isRecord(data)

/** It answers whoever it has given no pass, as during an outage, and knows nothing of what the user may do. */
const isOfGateway = (client: VURaziClient): boolean => {
  const { ok, status, data, edgeNotDelivered, dataAsText } = client
  if (ok) return typeof data === 'string' && data.trimStart().startsWith('<')
  return status === 403 && (edgeNotDelivered || (dataAsText !== '' && !extractJsonBody(client)))
}
