// Counts the downloads that fail, and gets past a cache that repeats an old error.

import { getLogger } from '#main/foundation/logger.ts'
import { isDeterministicDownloadStatus, parseDownloadHttpStatus } from './failure-texts.ts'
import type { UpdateContext } from './update-context.ts'

/** How much of a failure's text is put into usage events and shown to the user. */
export const REPORTED_LENGTH = 200
const LOGGED_LENGTH = 120
/** How many failures in a row make the user download by hand: about one full round of retries. */
const MANUAL_DOWNLOAD_AFTER_FAILURES = 5

/** The response headers that tell a cached error from one of the server itself. */
const DIAGNOSTIC_HEADERS: ReadonlyMap<string, string> = new Map([
  ['cf-cache-status', 'cf_cache_status'],
  ['cf-ray', 'cf_ray'],
  ['x-azure-ref', 'x_azure_ref'],
  ['x-cache', 'x_cache'],
  ['age', 'age'],
])

const log = getLogger('main')

export const pickDiagnosticHeaders = (
  headers: Readonly<Record<string, string | readonly string[]>> = {},
): Readonly<Record<string, string>> =>
  Object.fromEntries(
    Object.entries(headers).flatMap(([name, value]) => {
      const property = DIAGNOSTIC_HEADERS.get(name.toLowerCase())
      return property ? [[property, String(value).slice(0, LOGGED_LENGTH)]] : []
    }),
  )

/** Counts a failure once for each check, however often it is reported. */
export const noteDownloadFailure = (updates: UpdateContext, reason: string): void => {
  const { state, system, track } = updates
  if (state.isDownloadFailureCounted) return
  state.isDownloadFailureCounted = true
  state.downloadFailureStreak += 1
  const streak = state.downloadFailureStreak
  const { version } = state.status
  const httpStatus = parseDownloadHttpStatus(reason)
  const diagnostics = takeDiagnostics(updates, httpStatus)
  track('update_download_failed', {
    error: reason.slice(0, REPORTED_LENGTH),
    version: version ?? '',
    streak,
    http_status: httpStatus ?? 0,
    cache_bust: state.cacheBustCount,
    ...diagnostics,
  })
  rotateCacheBustOnHttpFailure(updates, httpStatus, diagnostics, version)
  // The download page has no installer for Linux.
  if (state.isDownloadBlocked || streak < MANUAL_DOWNLOAD_AFTER_FAILURES || system.platform === 'linux')
    return
  state.isDownloadBlocked = true
  log.warn('[Updater] Download keeps failing, offering manual reinstall', {
    streak,
    reason: reason.slice(0, LOGGED_LENGTH),
  })
}

/** Returns the headers of the last failed response. They say nothing about a failure without a response. */
export const takeDiagnostics = ({ state }: UpdateContext, httpStatus: number | undefined) => {
  const diagnostics = httpStatus === undefined ? {} : state.errorResponseHeaders
  state.errorResponseHeaders = {}
  return diagnostics
}

/**
 * Changes the download address after an HTTP error: a cache that repeats the error would do so for the same address
 * again.
 */
export const rotateCacheBustOnHttpFailure = (
  { clock, state }: UpdateContext,
  httpStatus: number | undefined,
  diagnostics: Readonly<Record<string, string>>,
  failedVersion: string | undefined,
): void => {
  if (!isDeterministicDownloadStatus(httpStatus)) return
  state.repeatingFailureVersion = failedVersion ?? ''
  state.cacheBustCount += 1
  state.cacheBustToken = `${clock.now().toString(36)}${state.cacheBustCount}`
  log.warn('[Updater] Download failed with HTTP status, next attempt bypasses CDN cache', {
    httpStatus,
    cacheBust: state.cacheBustCount,
    cfCacheStatus: diagnostics.cf_cache_status ?? 'none',
  })
}
