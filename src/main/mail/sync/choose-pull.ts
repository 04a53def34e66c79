// Decides how a folder is brought up to date: by its first page, by a refresh of its top, or through the change feed.

import { isRecent } from '#main/foundation/clock.ts'
import { _incrementalSyncAccount, _runAccountIncremental } from './change-cycle.ts'
import { _handleHistoryExpired, _isHistoryExpiredError } from './expired-cursor.ts'
import { _bootstrapFolder, _refreshFolderTopN } from './folder-pull.ts'
import { HELD_BACK, isImapHeldBack, recordRunFailure } from './run-failures.ts'
import { _isFolderLive, _isImapAccount, findProgress, readImapCursor } from './sync-accounts.ts'
import { _emit, _log } from './sync-events.ts'
import type {
  AccountSyncProgress,
  FolderRun,
  IncrementalPass,
  SyncContext,
  SyncResult,
} from './sync-types.ts'
import { assertLease, assertWritable } from './write-guards.ts'

/**
 * Turns the errors of a pull into results. The lease is checked first, because an account that has
 * been removed needs neither a failure record nor a recovery. Of the other errors, only an expired
 * cursor leads to a recovery.
 */
export const runUpdateFolder = async (sync: SyncContext, run: FolderRun): Promise<SyncResult> => {
  try {
    // The `await` is needed: without it a rejected pull would pass by the `catch`.
    return await choosePull(sync, run)
  } catch (error) {
    if (!run.lease()) return { ok: false, reason: 'account_removed' }
    if (!_isHistoryExpiredError(error)) return recordRunFailure(sync, run, error)
    // Hands on the lease of this run. Otherwise the recovery would capture a new one and no longer
    // notice that the run is out of date.
    return _handleHistoryExpired(sync, run.accountId, run.folderId, error, run.lease)
  }
}

/**
 * Bootstraps unless the folder is live and has a cursor. IMAP keeps a cursor for each folder, the
 * others one `historyId` for the account, so a Gmail folder can need a bootstrap although the
 * account has its cursor.
 */
const choosePull = async (sync: SyncContext, run: FolderRun): Promise<SyncResult> => {
  const { accountId, folderId, force, background, lease } = run
  const isLive = await _isFolderLive(sync, accountId, folderId)
  assertWritable(sync, lease)
  const progress = findProgress(sync, accountId)
  const isImap = _isImapAccount(accountId, progress)
  // Only background runs are held back; a caller in the foreground still gets a try.
  if (isImap && background && isImapHeldBack(sync, accountId)) return HELD_BACK

  const cursor = isImap ? readImapCursor(progress, folderId) : progress?.historyId
  if (!isLive || !progress || !cursor)
    return _bootstrapFolder(sync, accountId, folderId, { force, background })
  return force ? refreshTop(sync, run, progress) : followChanges(sync, run, progress)
}

const refreshTop = async (
  sync: SyncContext,
  run: FolderRun,
  progress: AccountSyncProgress,
): Promise<SyncResult> => {
  const { accountId, folderId, background, lease } = run
  if (background && sync.rateLimitGate?.isThrottled(accountId)) return { ok: false, reason: 'throttled' }
  if (_isImapAccount(accountId, progress)) {
    // Changes are taken in first, without waiting for new mail, and the lease is checked again
    // before the top is read.
    await _incrementalSyncAccount(sync, accountId, progress, folderId, { imapWaitForChanges: false })
    assertLease(lease)
  }
  return _refreshFolderTopN(sync, accountId, folderId)
}

/**
 * Follows the change feed. For Gmail and Outlook the folder is only the occasion: the pass advances the whole account.
 */
const followChanges = async (
  sync: SyncContext,
  run: FolderRun,
  progress: AccountSyncProgress,
): Promise<SyncResult> => {
  const { accountId, folderId, background, lease } = run
  // A pause of 120,000 ms that began 119,999 ms ago has 1 ms left, so the feed is not asked.
  // `refreshTop` does not look at storms, which lets a forced update through.
  const storm = sync.resyncStorms.get(accountId)
  if (storm && isRecent(storm.sinceMs, sync.now(), storm.backoffMs)) {
    const where = { accountId, folderId }
    const remainingMs = storm.sinceMs + storm.backoffMs - sync.now()
    _log(sync, 'debug', 'changes skipped', { ...where, reason: 'resync_storm_backoff', remainingMs })
    return HELD_BACK
  }

  // A caller that waits for the result does not want to wait for new mail.
  const options = { imapWaitForChanges: background }
  const { throttled, changes, failure }: IncrementalPass = _isImapAccount(accountId, progress)
    ? {
        throttled: false,
        changes: await _incrementalSyncAccount(sync, accountId, progress, folderId, options),
      }
    : await _runAccountIncremental(sync, accountId)
  assertLease(lease)
  if (failure) return failure
  if (throttled) return HELD_BACK
  _emit(sync, 'complete', { phase: 'incremental', accountId })
  // A count of null is left out of the result, while 0 is reported.
  return { ok: true, kind: 'incremental', ...(changes !== null && { changeCount: changes }) }
}
