// Decides whether a failed change is tried again, waits for a new login, or is given up.

import { VURaziError } from '#main/foundation/http/errors.ts'
import { isProviderOutageError } from '#main/foundation/provider-outage.ts'
import { isAccountAuthBlocked } from '#main/mail-api/direct/auth-failure-gate.ts'
import {
  isConnectionFailure,
  isIdentityFailure,
  isPostponed,
  isWithoutNetwork,
} from '#main/mail-api/direct/classify-failure.ts'
import { MailApiError } from '#main/mail-api/mail-api-error.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { waitErrorForProvider } from '#shared/mail/provider-wait.ts'
import type { OpErrorClass } from '#shared/types/op-queue.ts'
import { type FailedResult, networkRetry, type RejectResult, rejection } from './dispatch-result.ts'

/**
 * Codes of temporary failures. "closed" and "cancelled" come from the direct path when it ends before the queue does.
 */
const PASSING_PROVIDER_CODES: ReadonlySet<string | undefined> = new Set([
  'mailbox_busy',
  'provider_throttled',
  'provider_unavailable',
  'credential_unavailable',
  'closed',
  'cancelled',
])

const PRE_CONNECT_FAILURE =
  /ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ENETUNREACH|EHOSTUNREACH|CONNECT_TIMEOUT|connect ETIMEDOUT|CERT_|_CERT|certificate/

/** Words that name the class of an error. The first class of which a word occurs wins. */
const ERROR_CLASS_WORDS: readonly (readonly [OpErrorClass, RegExp])[] = [
  ['gone', /not_found|not found|gone|deleted/],
  ['auth', /forbidden|auth/],
  ['conflict', /conflict|precondition/],
  ['invalid', /invalid|rejected|unprocessable|bad_request/],
  ['rate', /rate|throttle/],
]

export const GROUP_REPLY_OUTCOME_UNKNOWN: RejectResult = {
  ...rejection('Group reply outcome is unknown; check the conversation before retrying.'),
  code: 'group_reply_outcome_unknown',
}

export const classifyError = (error: unknown): FailedResult => {
  if (error instanceof VURaziError) return classifyTransportError(error)
  if (error instanceof MailApiError) return classifyMailApiError(error)
  const message = (error instanceof Error && error.message) || 'unknown dispatch error'
  return { ...networkRetry(message), maybeSent: true }
}

/** Whether the request has left, and only its answer is missing. */
export const mayHaveArrived = (error: unknown): boolean => {
  const failed = classifyError(error)
  return failed.kind === 'retry' && failed.maybeSent === true
}

/**
 * Classifies the failure of a send more strictly than that of other changes, because a message must not be delivered
 * twice.
 */
export const classifySendError = (error: unknown, accountId: string): FailedResult => {
  const result = classifyError(error)
  if (!(error instanceof MailApiError)) {
    const isServerError = result.kind === 'retry' && result.reason === 'http5xx'
    return isServerError ? rejection(result.message ?? 'server error') : result
  }
  const isImap = isImapAccountId(accountId)
  // The send waits until the network is back. Its error names the mail server, so that the user can still take the
  // message back.
  if (isImap && error.code === 'provider_unavailable' && isWithoutNetwork(error))
    return networkRetry(waitErrorForProvider('imap'))
  // Such a failure is no refusal: the server has not objected to anything that the user wrote.
  if (isImap && error.code === 'provider_rejected' && isConnectionFailure(error))
    return { kind: 'retry', reason: 'provider', message: error.message, provider: 'imap' }
  // Tried again a few times only: some servers close the connection instead of refusing a message, and an invalid
  // certificate can stay invalid.
  const isPassing = isIdentityFailure(error) || isPostponed(error)
  if (error.code === 'upload_interrupted' || (isImap && error.code === 'provider_rejected' && isPassing))
    return { kind: 'retry', reason: 'http5xx', message: error.message }
  // A login that the SMTP server refuses does not block the account, so the send would be repeated for ever.
  if (result.kind === 'auth' && isImap && !isAccountAuthBlocked(accountId)) return refusalOf(error)
  const isKnownUnsent = error.retryWithSameKey || error.edgeNotDelivered
  return isBackendFailure(error, isImap) && !isKnownUnsent ? refusalOf(error) : result
}

/**
 * A group reply carries no id by which the server could recognise a repetition, so only one that never arrived is
 * repeated.
 */
export const classifyGroupReplyError = (error: unknown): FailedResult => {
  const result = classifyError(error)
  const isOpen =
    error instanceof MailApiError
      ? isBackendFailure(error, false) && !error.edgeNotDelivered
      : result.kind === 'retry' && (result.maybeSent || result.reason === 'http5xx')
  return isOpen ? GROUP_REPLY_OUTCOME_UNKNOWN : result
}

export const isRetryableProviderError = (
  failure: Pick<MailApiError, 'code' | 'errorCode' | 'httpStatus' | 'retryable'>,
): boolean =>
  failure.retryable !== false &&
  (PASSING_PROVIDER_CODES.has(failure.code) ||
    PASSING_PROVIDER_CODES.has(failure.errorCode) ||
    isProviderOutageError(failure))

export const mapReasonToErrorClass = (reason: string): OpErrorClass =>
  ERROR_CLASS_WORDS.find(([, words]) => words.test(reason.toLowerCase()))?.[0] ?? 'reject'

const isPreConnectFailure = (message: string): boolean => PRE_CONNECT_FAILURE.test(message)

/**
 * Whether the backend failed, not the mail server. The direct path says "provider_unavailable" too, but without the
 * status of an envelope.
 */
const isBackendFailure = (error: MailApiError, isImap: boolean): boolean => {
  if ((error.httpStatus ?? 0) >= 500 || isProviderOutageError(error)) return true
  const isFromBackend = !isImap || error.status !== -1
  return isFromBackend && [error.code, error.errorCode].includes('provider_unavailable')
}

const classifyTransportError = ({ errorCode, message, status = 500 }: VURaziError): FailedResult => {
  switch (errorCode) {
    case 'NetworkOffline':
      return networkRetry(message)
    case 'ConnectionTimeout':
      return { ...networkRetry(message), maybeSent: true }
    case 'NetworkError':
      return isPreConnectFailure(message)
        ? networkRetry(message)
        : { ...networkRetry(message), maybeSent: true }
    case 'HttpStatusError':
      return classifyHttpStatus(status, message)
  }
}

const classifyHttpStatus = (status: number, message: string): FailedResult => {
  if (status >= 500) return { kind: 'retry', reason: 'http5xx', message }
  if (status === 401 || status === 403) return { kind: 'auth', message }
  if (status === 404 || status === 410) return { kind: 'gone' }
  if (status === 429) return { kind: 'retry', reason: 'rate', message }
  if (status === 409) return rejection(message, 'conflict')
  return rejection(message, status === 422 ? 'invalid' : 'reject')
}

const classifyMailApiError = (error: MailApiError): FailedResult => {
  const { code, message, retryAfterMs, provider } = error
  if (isRetryableProviderError(error))
    return { kind: 'retry', reason: 'provider', message, retryAfterMs, provider }
  if (code === 'rate_limited') return { kind: 'retry', reason: 'rate', message, retryAfterMs }
  if (code === 'http_5xx') return { kind: 'retry', reason: 'http5xx', message }
  // Spends no attempt, so the change is still there at the next sign-in.
  if (error.signedOut) return networkRetry(message)
  if (code === 'needs_reauth' || error.httpStatus === 401) return { kind: 'auth', message }
  return refusalOf(error)
}

const refusalOf = (error: MailApiError): RejectResult => ({
  ...rejection(error.message),
  code: error.code,
  fromIdentitySource: error.fromIdentitySource,
  groupKind: error.groupKind,
  attemptedFromAddress: error.attemptedFromAddress,
  recommendedClientAction: error.recommendedClientAction,
  retryable: error.retryable,
  unresolvedRecipients: error.unresolvedRecipients,
})
