// Decides what a failed prefetch counts against: the account, the session, the conversation, the message, or nobody.

import { VURaziError } from '#main/foundation/http/errors.ts'
import { isAuthBlockErrorCode } from '#main/mail-api/direct/auth-failure-gate.ts'
import { messageOf, recordOf, textOf } from '#shared/outside-values.ts'
import { finiteNumber } from '#shared/read-fields.ts'
import { isUnwritable } from '../../database/unwritable.ts'
import type { PrefetchCandidate, PrefetchContext, PrefetchOutcome } from './prefetch-context.ts'

const IMAP_PROVIDER_THROTTLE_BACKOFF_MS = 5 * 60_000
const SERVICE_UNAVAILABLE_STATUSES: ReadonlySet<unknown> = new Set([502, 503, 504])

const FAILED_EVENT = 'body_prefetch_thread_failed'

/**
 * The first matching case wins, so the order of the checks decides who pays. Cases that concern
 * the device, the session or the whole account return before any count is touched. Network trouble
 * goes to the routes, and only what is left over becomes a strike against the message.
 */
export const chargeFailure = (
  prefetch: PrefetchContext,
  candidate: PrefetchCandidate,
  error: unknown,
): PrefetchOutcome => {
  const { log, track } = prefetch
  const { code, httpStatus, retryAfterMs } = recordOf(error)
  const ids = { account_id: candidate.accountId, email_id: candidate.emailId }

  // A full disk counts against no conversation: each would be fetched three times for nothing, and be given up until
  // the next start.
  if (isUnwritable(error)) {
    log('warn', 'Thread not stored', { ...ids, msg: messageOf(error) })
    return 'unwritable-database'
  }
  // Checked before the session's rule, because the refusal of one account may carry a 401 too.
  if (isAuthBlockErrorCode(code)) {
    track(FAILED_EVENT, { reason: 'auth', block_reason: code })
    log('warn', 'Thread auth-blocked', { ...ids, reason: code })
    return 'auth-blocked'
  }
  if (httpStatus === 401 || code === 'session_unauthorized') {
    track(FAILED_EVENT, { reason: 'session' })
    log('warn', 'Thread session-unauthorized', { ...ids, code: textOf(code) || '-' })
    return 'session-unauthorized'
  }
  // The gate learns of the throttle by account, so the conversation and the message stay
  // uncharged. A `provider_throttled` error gets the fixed five minutes even if it carries a
  // `retryAfterMs`; the two other cases pass on what the error says.
  if (code === 'rate_limited' || code === 'provider_throttled' || httpStatus === 429) {
    const backoffMs =
      code === 'provider_throttled' ? IMAP_PROVIDER_THROTTLE_BACKOFF_MS : finiteNumber(retryAfterMs)
    prefetch.rateLimitGate.recordThrottle(candidate.accountId, backoffMs)
    track(FAILED_EVENT, { reason: 'rate' })
    log('warn', 'Thread throttled', ids)
    return 'network-error'
  }

  const errorClass = classifyError(error)
  if (errorClass === 'offline') {
    const { emailId, threadId } = candidate
    track(FAILED_EVENT, { reason: 'network', offline: true })
    log('warn', 'Thread offline', { email_id: emailId, thread_id: threadId, msg: messageOf(error) })
    return 'network-offline'
  }
  // An unavailable service is tested besides the class, because a 503 in an `HttpStatusError` is
  // classed as `server` and would otherwise cost the message a strike. A 500 does go on to the
  // strike below.
  if (errorClass === 'network' || isServiceUnavailable(error))
    return chargeConversation(prefetch, candidate, error)

  // The third strike returns attempt 3 with `blacklisted` true.
  const { attempt, blacklisted } = prefetch.messageStrikes.strike(candidate.emailId)
  track(FAILED_EVENT, { reason: errorClass, attempt, blacklisted })
  log('warn', 'Thread failed', {
    ...toLogFields(candidate),
    reason: errorClass,
    attempt,
    blacklisted: Number(blacklisted),
    msg: messageOf(error),
  })
  return 'reject'
}

export const toLogFields = ({ emailId, threadId, accountId }: PrefetchCandidate) => ({
  email_id: emailId,
  thread_id: threadId,
  account_id: accountId,
})

const chargeConversation = (
  { clock, log, routes, track }: PrefetchContext,
  candidate: PrefetchCandidate,
  error: unknown,
): PrefetchOutcome => {
  // Three different conversations failing in a row on one route give the third an `outageMs` of
  // 30,000 and no cooldown. One conversation failing three times alone gets that same outage and,
  // as its attempt is 3, a `cooldownMs` of 600,000 too.
  const { attempt, cooldownMs, outageMs } = routes.noteFailure(candidate, clock.elapsedMs())
  // Stays undefined for a plain network error, and the event then has no `http_status` key at all.
  const status = isServiceUnavailable(error) ? readHttpStatus(error) : undefined
  track(FAILED_EVENT, {
    reason: 'network',
    attempt,
    cooldown: cooldownMs > 0,
    ...(status !== undefined && { http_status: status }),
  })
  log('warn', 'Thread network', {
    ...toLogFields(candidate),
    attempt,
    cooldown_ms: cooldownMs,
    msg: messageOf(error),
  })
  if (outageMs > 0)
    log('warn', 'Route rests on network streak', { account_id: candidate.accountId, retry_ms: outageMs })
  return 'network-failed'
}

/**
 * Anything that is not a `VURaziError` is `unknown`, so it counts against the message unless its
 * code marks the service as unavailable. Every error code without a case of its own counts as
 * `network`.
 */
const classifyError = (error: unknown): 'offline' | 'network' | 'server' | 'unknown' => {
  if (!(error instanceof VURaziError)) return 'unknown'
  if (error.errorCode === 'NetworkOffline') return 'offline'
  return error.errorCode === 'HttpStatusError' ? 'server' : 'network'
}

/**
 * Errors come in two shapes. A `VURaziError` needs the right error code and one of the three
 * statuses. For others `provider_unavailable` is enough alone, while `http_5xx` needs the status
 * too: with 502 it is true, with 500 false.
 */
const isServiceUnavailable = (error: unknown): boolean => {
  const hasUnavailableStatus = SERVICE_UNAVAILABLE_STATUSES.has(readHttpStatus(error))
  if (error instanceof VURaziError) return error.errorCode === 'HttpStatusError' && hasUnavailableStatus
  const { code } = recordOf(error)
  return code === 'provider_unavailable' || (code === 'http_5xx' && hasUnavailableStatus)
}

const readHttpStatus = (error: unknown): number | undefined =>
  error instanceof VURaziError ? error.status : finiteNumber(recordOf(error).httpStatus)
