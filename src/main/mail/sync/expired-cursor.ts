// Recovers when a server no longer accepts a cursor: it is deleted and the folder is synced from its first page again,
// while cached mail stays.

import { isAuthBlockErrorCode } from '#main/mail-api/direct/auth-failure-gate.ts'
import { recordOf } from '#shared/outside-values.ts'
import { _bootstrapFolder } from './folder-pull.ts'
import { HELD_BACK, readAdvisedDelayMs } from './run-failures.ts'
import { _isImapAccount, findProgress, readImapCursor, toFolderKey } from './sync-accounts.ts'
import { _log, requestReconcile } from './sync-events.ts'
import { _persistState } from './sync-state.ts'
import type { AccountLease, AccountSyncProgress, FolderRef, SyncContext, SyncResult } from './sync-types.ts'
import { assertLease, assertWritable } from './write-guards.ts'

const RESYNC_STORM_DEFAULT_BACKOFF_MS = 10 * 60_000

/**
 * Whether the server has dropped the cursor. A refused grant is another failure, whatever its status: a new cursor
 * would not help.
 */
export const _isHistoryExpiredError = (error: unknown): boolean => {
  const { code, status, statusCode, httpStatus, data, message } = recordOf(error)
  if (isAuthBlockErrorCode(code)) return false
  if (code === 'history_expired') return true
  const statuses = [status, statusCode, httpStatus, recordOf(data).status]
  if (statuses.includes(404) || statuses.includes(410)) return true
  if (typeof message !== 'string') return false
  return /historyId|history_expired/.test(message) || /history id expired/i.test(message)
}

/** The pause that the server demands of an account that recovers too often. Null when it demands none. */
export const _historyExpiredBackoffMs = (error: unknown): number | null =>
  recordOf(error).resyncStorm === true ? (readAdvisedDelayMs(error) ?? RESYNC_STORM_DEFAULT_BACKOFF_MS) : null

/**
 * Drops the cursor and bootstraps the folder. When the bootstrap fails, the cursor stays dropped, so the next update
 * bootstraps again.
 */
export const _handleHistoryExpired = async (
  sync: SyncContext,
  accountId: string,
  folderId: string,
  error: unknown,
  lease: AccountLease = sync.cache.captureAccountLease(accountId),
): Promise<SyncResult> => {
  assertLease(lease)
  const advisedMs = _historyExpiredBackoffMs(error)
  if (advisedMs !== null) {
    sync.resyncStorms.set(accountId, { sinceMs: sync.now(), backoffMs: advisedMs })
    _log(
      sync,
      'warn',
      `history_expired resync_storm account_id:${accountId} folder_id:${folderId} backoff_ms:${advisedMs} — deferring recovery, /changes gated`,
    )
    return HELD_BACK
  }

  sync.resyncStorms.delete(accountId)
  const progress = findProgress(sync, accountId)
  return progress && _isImapAccount(accountId, progress)
    ? recoverImapFolder(sync, { accountId, folderId }, progress, lease)
    : recoverAccount(sync, { accountId, folderId }, progress, lease)
}

/** Clears the cursors of a folder, which then counts as not bootstrapped. */
export const clearFolderCursors = async (
  sync: SyncContext,
  { accountId, folderId }: FolderRef,
  lease: AccountLease,
): Promise<void> => {
  const { clearFolderCursor, clearUnreadFolderCursor, clearFlaggedFolderCursor } = sync.storage
  for (const clear of [clearFolderCursor, clearUnreadFolderCursor, clearFlaggedFolderCursor]) {
    assertWritable(sync, lease)
    await clear(accountId, folderId)
  }
  assertLease(lease)
}

const clearAccountCursors = async (
  sync: SyncContext,
  accountId: string,
  lease: AccountLease,
): Promise<void> => {
  for (const clear of [
    sync.storage.clearAllFolderCursorsForAccount,
    sync.storage.clearAllUnreadFolderCursorsForAccount,
    sync.storage.clearAllFlaggedFolderCursorsForAccount,
  ]) {
    assertWritable(sync, lease)
    await clear(accountId)
  }
  assertLease(lease)
}

/** Forgets the cursors of an IMAP folder. The next update bootstraps it, should there be a folder of that name. */
export const forgetImapFolder = async (
  sync: SyncContext,
  folder: FolderRef,
  lease: AccountLease,
): Promise<void> => {
  const { accountId, folderId } = folder
  await clearFolderCursors(sync, folder, lease)
  delete findProgress(sync, accountId)?.imapFolderCursors?.[folderId]
  sync.firstPageNoTokenAt.delete(toFolderKey(accountId, folderId))
  await _persistState(sync)
  assertLease(lease)
}

const recoverImapFolder = async (
  sync: SyncContext,
  folder: FolderRef,
  progress: AccountSyncProgress,
  lease: AccountLease,
): Promise<SyncResult> => {
  const { accountId, folderId } = folder
  const describeCursor = () => (readImapCursor(progress, folderId) ? 'present' : '-')
  const oldCursor = describeCursor()
  await forgetImapFolder(sync, folder, lease)
  const result = await _bootstrapFolder(sync, accountId, folderId, { force: true })
  _log(sync, 'warn', 'IMAP cursor recovery', {
    accountId,
    folderId,
    oldCursor,
    newCursor: describeCursor(),
    bootstrapOk: Number(result.ok),
  })
  return result
}

/**
 * Drops the cursors of the account and bootstraps this folder. The others are bootstrapped when an update next names
 * them.
 */
const recoverAccount = async (
  sync: SyncContext,
  { accountId, folderId }: FolderRef,
  progress: AccountSyncProgress | undefined,
  lease: AccountLease,
): Promise<SyncResult> => {
  const where = `account_id:${accountId} folder_id:${folderId}`
  const oldId = progress?.historyId
  _log(sync, 'warn', `history_expired ${where} → resetting cursors`)
  await clearAccountCursors(sync, accountId, lease)
  if (progress) {
    progress.historyId = null
    progress.folderDeltaLinks = {}
    await _persistState(sync)
  }

  assertLease(lease)
  for (const key of sync.firstPageNoTokenAt.keys()) {
    if (key.startsWith(toFolderKey(accountId, ''))) sync.firstPageNoTokenAt.delete(key)
  }
  const result = await _bootstrapFolder(sync, accountId, folderId, { force: true })
  const newId = findProgress(sync, accountId)?.historyId
  const isAdopted = Boolean(newId) && newId !== oldId
  _log(sync, 'warn', `history_expired recovery ${where}`, {
    oldHistoryId: oldId || '-',
    newHistoryId: newId || '-',
    adopted: Number(isAdopted),
    bootstrapOk: Number(result.ok),
  })
  if (result.ok && result.kind === 'initial') requestReconcile(sync, accountId, 'history_expired')
  return result
}
