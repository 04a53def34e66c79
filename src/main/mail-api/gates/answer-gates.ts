// Checks for answers that mean the same for every request.

import { getLogger } from '#main/foundation/logger.ts'
import { recordOf, wireText } from '#shared/read-fields.ts'
import { MailApiError, readProviderErrorFields } from '../mail-api-error.ts'
import { advisedWaitMs, type FinishedRequest } from '../transport/envelope.ts'

const log = getLogger('main')

/** The backend or the mail provider has received too many requests for this account. */
const _assertNotThrottled = (client: FinishedRequest, action: string): void => {
  if (client.status !== 429) return
  const fields = readProviderErrorFields(client.data, client.retryAfterMs)
  const { retryAfterMs = '-', errorCode = '-', reason = '-', provider = '-' } = fields
  log.warn(`[MailApi] ${action} throttled http:429`, { retryAfterMs, errorCode, reason, provider })
  throw new MailApiError({ ...fields, message: 'rate limited', code: 'rate_limited', httpStatus: 429 })
}

const _assertOk5xx = (client: FinishedRequest, action: string): void => {
  const { status: httpStatus, data, retryAfterMs, edgeNotDelivered } = client
  if (httpStatus < 500) return
  throw new MailApiError({
    ...readProviderErrorFields(data, retryAfterMs),
    message: `${action} HTTP ${httpStatus}`,
    code: 'http_5xx',
    httpStatus,
    edgeNotDelivered: edgeNotDelivered || undefined,
  })
}

/** The id is malformed or has been replaced. The message itself may still exist under another one. */
const _assertStaleResource = (client: FinishedRequest, action: string): void => {
  const { error_code: errorCode, bucket } = recordOf(client.data)
  if (client.status !== 404 || ![errorCode, bucket].includes('stale_resource_id')) return
  log.warn(
    `[MailApi] ${action} stale_resource_id status:404 not a delete, leaving row for changes-sync to reconcile`,
  )
  throw new MailApiError({
    message: `${action}: stale resource id — refresh required`,
    code: 'stale-resource',
  })
}

/** For the change feed, where a 404 or 410 only means an expired cursor. The caller throws the error. */
const _historyExpiredError = (client: FinishedRequest, action: string): MailApiError => {
  const body = recordOf(client.data)
  const retryAfterMs = client.retryAfterMs ?? advisedWaitMs(body)
  const resyncStorm = body.resync_storm === true
  log.warn(`[MailApi] ${action} history_expired`, {
    http: client.status,
    resyncStorm: Number(resyncStorm),
    retryAfterMs,
  })
  return new MailApiError({
    message: wireText(body.message) || 'History ID expired',
    code: 'history_expired',
    httpStatus: client.status,
    retryAfterMs,
    resyncStorm,
  })
}

export const answerGates = { _assertNotThrottled, _assertOk5xx, _assertStaleResource, _historyExpiredError }
