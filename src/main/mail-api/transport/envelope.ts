// An answer is a record with the payload, or one whose "status" tells that the request failed. The HTTP
// client returns for every HTTP status, so each request reads its answer through one of these functions.

import type { VURaziClient } from '#main/foundation/http/client.ts'
import { VURaziError } from '#main/foundation/http/errors.ts'
import { isLoggedOutAnswer } from '#main/foundation/http/logged-out.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { isRecord } from '#shared/outside-values.ts'
import { recordOf, type WireRecord, wireBoolean, wireText, wordOf } from '#shared/read-fields.ts'
import { cutText } from '#shared/text/cut.ts'
import {
  MailApiError,
  parseUnresolvedRecipients,
  readProviderErrorFields,
  secondsAsMs,
} from '../mail-api-error.ts'
import { isSetupToken } from '../wire/setup-token.ts'

/** A client whose one request has ended. */
export type FinishedRequest = Pick<
  VURaziClient,
  'status' | 'ok' | 'data' | 'retryAfterMs' | 'edgeNotDelivered'
>

const LONGEST_PROVIDER_MESSAGE = 300

const log = getLogger('main')

const firstText = (...values: readonly unknown[]): string | undefined =>
  values.find(value => typeof value === 'string')

/** Returns the record of a success. Ignores the HTTP status, which the caller must check. */
export const _unwrap = (data: unknown, action: string): WireRecord => {
  if (typeof data !== 'object' || data === null) {
    log.warn(`[MailApi] ${action} unexpected_response_shape`, { type: data === null ? 'null' : typeof data })
    throw new MailApiError({ message: `${action}: server returned non-object` })
  }
  const envelope = data as WireRecord
  if (!('status' in envelope) || envelope.status === 0) return envelope
  const { status, error, error_code: errorCode, attempted_from_address: attemptedFrom } = envelope
  throw new MailApiError({
    ...readProviderErrorFields(envelope),
    message: wireText(envelope.message) || `${action} failed`,
    status: typeof status === 'number' ? status : -1,
    code: firstText(error, errorCode, status),
    recommendedClientAction: firstText(envelope.recommended_client_action),
    fromIdentitySource: wordOf(['alias', 'group', 'shared', 'unknown'], envelope.from_identity_source),
    groupKind: wordOf(['unified', 'other'], envelope.group_kind),
    attemptedFromAddress: attemptedFrom === null ? null : firstText(attemptedFrom),
    retryable: wireBoolean(envelope.retryable),
    unresolvedRecipients: parseUnresolvedRecipients(envelope.unresolved_recipients),
    signedOut: isLoggedOutAnswer(envelope) || undefined,
  })
}

/**
 * For every request that does not check the HTTP status itself. An HTTP error without an envelope is an
 * error too.
 */
export const unwrapAnswer = (client: FinishedRequest, action: string): WireRecord => {
  const { status, data } = client
  // A gateway answers with a page in place of the backend. That is an outage, and callers know it by its status.
  if (status >= 500 && !isRecord(data)) throw httpStatusError(status, action)
  const envelope = _unwrap(data, action)
  if (client.ok) return envelope
  // As HTTP statuses these two would tell callers that the mail itself is gone, and not just the route.
  if (status === 404 || status === 410)
    throw new MailApiError({ message: `${action}: HTTP ${status}`, code: `http_${status}` })
  throw httpStatusError(status, action)
}

export const httpStatusError = (status: number, action: string): VURaziError =>
  new VURaziError('HttpStatusError', `${action}: HTTP ${status}`, { code: `HTTP_${status}`, status })

/** For requests that connect an account over IMAP and SMTP, whose errors have their own format. */
export const _unwrapImapSmtp = (client: FinishedRequest, action: string): WireRecord => {
  const { status: httpStatus, data, retryAfterMs } = client
  if (httpStatus < 400) return _unwrap(data, action)
  const body = recordOf(data)
  const detail = isRecord(body.detail) ? body.detail : body
  const { reason, message, code } = detail
  throw new MailApiError({
    message: firstText(message) ?? `${action} HTTP ${httpStatus}`,
    httpStatus,
    code: firstText(code) ?? `http_${httpStatus}`,
    retryable: wireBoolean(detail.retryable),
    recommendedClientAction: firstText(detail.action),
    retryAfterMs: retryAfterMs ?? advisedWaitMs(detail),
    reason: isSetupToken(reason) ? reason : undefined,
    server: wordOf(['imap', 'smtp'], detail.server),
    providerMessage: cutText(wireText(detail.provider_message).trim(), LONGEST_PROVIDER_MESSAGE) || undefined,
    loginAttempted: wireBoolean(detail.login_attempted),
  })
}

/** A time in the past means no more waiting. */
export const advisedWaitMs = (body: WireRecord): number | undefined => {
  const ms = secondsAsMs(body.retry_after_seconds)
  return ms === undefined ? undefined : Math.max(0, ms)
}
