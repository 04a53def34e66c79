// Distinguishes an outage of the mail provider (Gmail, Outlook, an IMAP server) from a fault of the backend, and
// decides how long to leave the provider alone.

import { recordOf } from '#shared/outside-values.ts'

const PROVIDER_RETRY_MIN_INTERVAL_MS = 15_000
const PROVIDER_RETRY_BASE_MS = 30_000
const PROVIDER_RETRY_MAX_INTERVAL_MS = 900_000
const PROVIDER_SYNC_BACKOFF_BASE_MS = 30_000
const PROVIDER_SYNC_BACKOFF_CAP_MS = 900_000

/** Whether a parsed response says that the provider has failed. */
export const isProviderAttributedBody = (body: unknown): boolean => {
  const { error_code: ownCode, detail } = recordOf(body)
  const code = typeof ownCode === 'string' ? ownCode : recordOf(detail).error_code
  return typeof code === 'string' && (code.startsWith('provider_') || code === 'upstream_unavailable')
}

/** Whether a failed call of the mail API is an outage of the provider. A throttled call is none. */
export const isProviderOutageError = (error: unknown): boolean => {
  const { httpStatus, code, errorCode } = recordOf(error)
  if (httpStatus === 429) return false
  const codes = [code, errorCode].filter(text => typeof text === 'string')
  if (codes.includes('provider_outage') || codes.includes('upstream_unavailable')) return true
  return (
    typeof httpStatus === 'number' && httpStatus >= 500 && codes.some(text => text.startsWith('provider_'))
  )
}

const exponentialDelayMs = (baseMs: number, round: number, maximumMs: number): number =>
  Math.min(maximumMs, baseMs * 2 ** (Math.max(1, Math.floor(round)) - 1))

const limitAdvisedDelay = (retryAfterMs: number | null | undefined): number =>
  retryAfterMs && retryAfterMs > 0 ? Math.min(PROVIDER_RETRY_MAX_INTERVAL_MS, retryAfterMs) : 0

/** How long changes that wait for the provider are held before the next try. `streak` is the number of failed tries. */
export const providerRetryDelayMs = (
  streak: number,
  retryAfterMs?: number | null,
  random: () => number = Math.random,
): number => {
  const ceilingMs = exponentialDelayMs(PROVIDER_RETRY_BASE_MS, streak, PROVIDER_RETRY_MAX_INTERVAL_MS)
  return Math.max(
    PROVIDER_RETRY_MIN_INTERVAL_MS,
    Math.round(random() * ceilingMs),
    limitAdvisedDelay(retryAfterMs),
  )
}

/** How long the sync of an account pauses after a number of outages in a row. */
export const providerSyncBackoffMs = (
  strikes: number,
  retryAfterMs?: number | null,
  random: () => number = Math.random,
): number => {
  const advised = limitAdvisedDelay(retryAfterMs)
  if (advised > 0) return advised
  const ceilingMs = exponentialDelayMs(PROVIDER_SYNC_BACKOFF_BASE_MS, strikes, PROVIDER_SYNC_BACKOFF_CAP_MS)
  return Math.round(ceilingMs / 2 + (random() * ceilingMs) / 2)
}
