// The two pulls of a folder's newest mail: the bootstrap, which makes the folder live and captures the cursor of its
// change feed, and the refresh, which touches neither. Both answer a failure as a result.

import { isGroupFolderId } from '#shared/mail/folder-ids.ts'
import { messageOf } from '#shared/outside-values.ts'
import { _fetchOutlookDeltaLink, _outlookHasMissingBootstrapDeltaLinks } from './outlook/delta-links.ts'
import { readFeedCursor } from './pull/cursor-capture.ts'
import { clearNoTokenBackoff, isInNoTokenBackoff, noteNoToken } from './pull/no-token-backoff.ts'
import { _fetchAndApplyTopN, type FolderPull } from './pull/page-loop.ts'
import { HELD_BACK, recordRunFailure } from './run-failures.ts'
import { _isOutlookAccount, _resolveAccount, findProgress } from './sync-accounts.ts'
import { _emit, _log } from './sync-events.ts'
import { _createAccountProgress, _persistState } from './sync-state.ts'
import type {
  AccountSnapshot,
  AccountSyncProgress,
  SyncContext,
  SyncFailure,
  SyncResult,
  UpdateFolderOptions,
} from './sync-types.ts'
import { _isStorageValid, assertLease, assertWritable } from './write-guards.ts'

/**
 * Makes a folder live with one page of its newest mail. Failures come back as results: a closed
 * storage, a running backoff and an unknown account are answered before any request, and what is
 * thrown later goes through `failPull`.
 */
export const _bootstrapFolder = async (
  sync: SyncContext,
  accountId: string,
  folderId: string,
  { force, background }: Pick<UpdateFolderOptions, 'force' | 'background'> = {},
): Promise<SyncResult> => {
  // Taken before the first await, so that every later check notices if the account was removed in
  // the meantime.
  const lease = sync.cache.captureAccountLease(accountId)
  if (!_isStorageValid(sync)) return { ok: false, reason: 'storage_closed' }
  // A forced pull in the background still respects the backoff; only a forced one in the
  // foreground skips it.
  const isUserInitiated = force && !background
  if (!isUserInitiated && isInNoTokenBackoff(sync, { accountId, folderId })) return HELD_BACK
  const account = _resolveAccount(sync, accountId, findProgress(sync, accountId))
  if (!account) return { ok: false, reason: 'unknown_account' }

  try {
    assertLease(lease)
    const progress = findProgress(sync, accountId) ?? startProgress(sync, account)
    // The `await` is needed here: without it a rejection would pass by the catch below.
    return await bootstrap(sync, { accountId, folderId, account, progress, lease })
  } catch (error) {
    return failPull(sync, 'bootstrap', { accountId, folderId, lease }, error)
  }
}

/**
 * Pulls the newest mail without `markLive`, so the folder's state and the feed cursor stay as they
 * are. Unlike the bootstrap it creates no progress, and an account without any is answered as
 * unknown.
 */
export const _refreshFolderTopN = async (
  sync: SyncContext,
  accountId: string,
  folderId: string,
): Promise<SyncResult> => {
  if (!_isStorageValid(sync)) return { ok: false, reason: 'storage_closed' }
  const progress = findProgress(sync, accountId)
  const account = _resolveAccount(sync, accountId, progress)
  if (!progress || !account) return { ok: false, reason: 'unknown_account' }

  const pull = { accountId, folderId, account, progress, lease: sync.cache.captureAccountLease(accountId) }
  try {
    const { enrichedCount, hasMore, newThreadCount } = await _fetchAndApplyTopN(sync, pull)
    _log(sync, 'info', 'folder refresh done', {
      accountId,
      folderId,
      count: enrichedCount,
      hasMore,
      newThreads: newThreadCount,
    })
    return { ok: true, kind: 'refresh', newThreadCount }
  } catch (error) {
    return failPull(sync, 'refresh', pull, error)
  }
}

/**
 * Registers fresh progress in the shared state, in memory only until `bootstrap` persists it.
 * `setDate` rolls over month ends: 30 days before 10 March is 8 February in a year without a leap
 * day.
 */
const startProgress = (sync: SyncContext, account: AccountSnapshot): AccountSyncProgress => {
  const targetDate = new Date(sync.now())
  targetDate.setDate(targetDate.getDate() - sync.config.defaultSyncDays)
  const progress = _createAccountProgress(account, targetDate.toISOString())
  sync.state.initialSync.accounts[account.id] = progress
  return progress
}

const bootstrap = async (sync: SyncContext, pull: FolderPull): Promise<SyncResult> => {
  const { accountId, folderId, progress, lease } = pull
  // The links are fetched before the page, so that their feed has what changes while the page is on its way.
  if (needsDeltaLinks(sync, pull)) await _fetchOutlookDeltaLink(sync, accountId, progress)
  // Fetching the links may have taken a while, and the account or the database can be gone since.
  assertWritable(sync, lease)
  const { hasMore, enrichedCount, oldestEmailDateMs, newThreadCount } = await _fetchAndApplyTopN(sync, pull, {
    markLive: true,
  })
  assertLease(lease)

  // A group folder has no part in the account's feed, so its pages neither lengthen nor end a
  // streak of bootstraps without a cursor.
  if (!isGroupFolderId(folderId, accountId)) {
    if (readFeedCursor(pull)) clearNoTokenBackoff(sync, pull)
    else noteNoToken(sync, pull, pull.account.platform)
  }
  // Only the first bootstrap that finds a date sets this; later folders leave it alone, and a page
  // without a usable date gives null.
  if (oldestEmailDateMs !== null) progress.oldestSyncedDate ??= new Date(oldestEmailDateMs).toISOString()
  // The state is persisted before the event goes out, so whoever hears of the bootstrap finds it
  // saved. The lease is checked once more, as a removed account must not be announced.
  await _persistState(sync)
  assertLease(lease)

  _log(sync, 'info', 'folder bootstrap done', { accountId, folderId, count: enrichedCount, hasMore })
  _emit(sync, 'bootstrapComplete', { accountId, folderId, oldestEmailDateMs })
  return { ok: true, kind: 'initial', newThreadCount }
}

/**
 * True for an Outlook folder outside the groups when the account has a target date and lacks
 * either its cursor or some of its links. Once both are there, further bootstraps skip the fetch.
 */
const needsDeltaLinks = (sync: SyncContext, { accountId, folderId, progress }: FolderPull): boolean =>
  _isOutlookAccount(accountId, progress) &&
  !isGroupFolderId(folderId) &&
  Boolean(progress.targetDate) &&
  (!progress.historyId || _outlookHasMissingBootstrapDeltaLinks(sync, accountId, progress))

const failPull = (
  sync: SyncContext,
  kind: 'bootstrap' | 'refresh',
  { accountId, folderId, lease }: Pick<FolderPull, 'accountId' | 'folderId' | 'lease'>,
  error: unknown,
): SyncFailure => {
  const reason = messageOf(error)
  _log(sync, 'error', `folder ${kind} failed`, { accountId, folderId, reason })
  // While the lease holds, the failure is recorded for the account, which is how a rate limit arms
  // the gate. After it has lapsed only the reason is returned, so nothing is written for an
  // account that is gone.
  return lease() ? recordRunFailure(sync, { accountId, folderId }, error) : { ok: false, reason }
}
