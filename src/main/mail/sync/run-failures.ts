// Turns the failure of a request into a back-off of its account, and into the result that callers get.

import { isProviderOutageError } from '#main/foundation/provider-outage.ts'
import { classifyImapFailure, isIdentityFailure } from '#main/mail-api/direct/classify-failure.ts'
import { isMissingFolder } from '#main/mail-api/direct/imap/open-folder.ts'
import { messageOf, recordOf, textOf } from '#shared/outside-values.ts'
import { INVALID_CERTIFICATE } from '#shared/types/mail-events.ts'
import { _isImapAccount, findProgress, toFolderKey } from './sync-accounts.ts'
import { _emit, _log } from './sync-events.ts'
import type { FolderRef, SyncContext, SyncFailure, SyncResult } from './sync-types.ts'
import { _isStorageValid, StorageClosedError } from './write-guards.ts'

/** The back-off after a rate limit that names no delay, whichever provider sent it. */
const OUTLOOK_DELTA_DEFAULT_BACKOFF_MS = 60_000

const IMAP_RETRY_BASE_MS = 30_000
const IMAP_RETRY_MAX_MS = 300_000
const IMAP_RETRY_MAX_FAILURES = 5

/** The result of a run that a back-off has kept from the server. */
export const HELD_BACK: SyncResult = { ok: true, kind: 'throttled', throttleKind: 'backoff' }

/**
 * Starts the back-off that the failure calls for. Must be called only while the account's lease holds: a removed
 * account gets none.
 */
export const recordRunFailure = (sync: SyncContext, folder: FolderRef, error: unknown): SyncFailure => {
  const { accountId, folderId } = folder
  const where = { accountId, folderId }

  const rateMs = _rateLimitBackoffMs(error)
  if (rateMs !== null) {
    sync.rateLimitGate?.recordThrottle(accountId, rateMs)
    _log(sync, 'warn', 'updateFolder throttled', { ...where, backoffMs: rateMs })
    return { ok: false, reason: 'throttled' }
  }

  const outageMs = _noteProviderOutage(sync, accountId, error)
  if (outageMs !== null) {
    _log(sync, 'warn', 'updateFolder provider_outage', { ...where, backoffMs: outageMs })
    return { ok: false, reason: 'provider_outage' }
  }

  if (_isImapAccount(accountId, findProgress(sync, accountId))) noteImapFailure(sync, folder, error)
  if (isMissingFolder(error)) _emit(sync, 'folderVanished', folder)
  // When the database thread dies, a call that it has left unanswered fails with another error.
  const isStorageClosed = error instanceof StorageClosedError || !_isStorageValid(sync)
  _log(sync, isStorageClosed ? 'warn' : 'error', 'updateFolder failed', { ...where, reason: error })
  return { ok: false, reason: isStorageClosed ? 'storage_closed' : messageOf(error) }
}

/** Returns null when the error is no rate limit. */
export const _rateLimitBackoffMs = (error: unknown): number | null => {
  const { code, httpStatus, status } = recordOf(error)
  if (code !== 'rate_limited' && httpStatus !== 429 && status !== 429) return null
  return readAdvisedDelayMs(error) ?? OUTLOOK_DELTA_DEFAULT_BACKOFF_MS
}

/** Records an outage on the gate and returns the back-off. Null when the error is no outage of the provider. */
export const _noteProviderOutage = (sync: SyncContext, accountId: string, error: unknown): number | null => {
  if (!isProviderOutageError(error)) return null
  sync.outagesNoted.set(accountId, (sync.outagesNoted.get(accountId) ?? 0) + 1)
  const { provider, reason } = recordOf(error)
  const report = {
    provider: textOf(provider),
    reason: textOf(reason),
    retryAfterMs: readAdvisedDelayMs(error),
  }
  return sync.rateLimitGate?.recordProviderOutage(accountId, report) ?? 0
}

/** Starts the back-off for a request whose failure ends no run. Returns whether the account was paused. */
export const noteProviderBackoff = (sync: SyncContext, accountId: string, error: unknown): boolean => {
  const rateMs = _rateLimitBackoffMs(error)
  if (rateMs === null) return _noteProviderOutage(sync, accountId, error) !== null
  sync.rateLimitGate?.recordThrottle(accountId, rateMs)
  return true
}

export const readAdvisedDelayMs = (error: unknown): number | null => {
  const { retryAfterMs } = recordOf(error)
  return typeof retryAfterMs === 'number' && retryAfterMs > 0 ? retryAfterMs : null
}

export const isImapHeldBack = (sync: SyncContext, accountId: string): boolean => {
  const leftMs = (sync.imapRetry.get(accountId)?.retryAt ?? 0) - sync.now()
  // A rest that is longer than any back-off means that the system's clock was set back.
  return leftMs > 0 && leftMs <= IMAP_RETRY_MAX_MS
}

const noteImapFailure = (sync: SyncContext, { accountId, folderId }: FolderRef, error: unknown): void => {
  // Such an account gets no mail until its server has a valid certificate again, and nobody would learn why.
  if (isIdentityFailure(error))
    sync.rateLimitGate?.recordProviderOutage(accountId, { reason: INVALID_CERTIFICATE, backoff: false })
  const { classification } = classifyImapFailure(error)
  if (classification !== 'transport' && classification !== 'timeout') return
  const run = sync.updateFolderInFlight.get(toFolderKey(accountId, folderId))
  if (run && sync.cutOffRuns.has(run)) return
  const failures = Math.min(IMAP_RETRY_MAX_FAILURES, (sync.imapRetry.get(accountId)?.failures ?? 0) + 1)
  const delayMs = Math.min(IMAP_RETRY_MAX_MS, IMAP_RETRY_BASE_MS * 2 ** (failures - 1))
  sync.imapRetry.set(accountId, { failures, retryAt: sync.now() + delayMs })
}
