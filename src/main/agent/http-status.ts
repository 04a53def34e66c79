import type { VURaziClient } from '#main/foundation/http/client.ts'
import { VURaziError } from '#main/foundation/http/errors.ts'
import { extractJsonBody } from '#main/session/json-answer.ts'
import { isRecord } from '#shared/outside-values.ts'

/** Returns the client. Throws for a status that is not a success, and for a gateway's page. */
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
 * Whether something was already removed by the first of two requests. After a lost connection the HTTP client sends a
 * GET or DELETE again, and the server no longer finds anything if the first one has worked.
 */
export const isRemovedBefore = ({ isRepeated, status, data }: VURaziClient): boolean =>
  isRepeated && status === 404 && isRecord(data)

/**
 * Whether the gateway has answered instead of the backend. It refuses everybody without a pass, as during an outage,
 * and knows nothing about the user's permissions.
 */
const isOfGateway = (client: VURaziClient): boolean => {
  const { ok, status, data, edgeNotDelivered, dataAsText } = client
  if (ok) return typeof data === 'string' && data.trimStart().startsWith('<')
  return status === 403 && (edgeNotDelivered || (dataAsText !== '' && !extractJsonBody(client)))
}
