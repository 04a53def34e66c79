// Mirrors the engine's state into the database, so that every account goes on after a restart where it stopped.

import { isRecord } from '#shared/outside-values.ts'
import { filledText, finiteNumber, omitUndefined } from '#shared/read-fields.ts'
import type { SqliteStorageProxy } from '../database/store-proxies.ts'
import { _defaultTargetDate } from './sync-accounts.ts'
import { _log } from './sync-events.ts'
import type { AccountSnapshot, AccountSyncProgress, OfflineSyncState, SyncContext } from './sync-types.ts'
import { _isStorageValid } from './write-guards.ts'

type StoredProgress = Parameters<SqliteStorageProxy['saveAccountSyncState']>[0]

export const _createAccountProgress = (
  account: AccountSnapshot,
  targetDate: string,
): AccountSyncProgress => ({
  accountId: account.id,
  email: account.email || '',
  platform: account.platform || 'gmail',
  historyId: null,
  targetDate,
  oldestSyncedDate: null,
  backfillComplete: false,
  lastOutlookPoll: null,
  syncedCount: 0,
})

/**
 * Reads the stored state. Must run after the database has opened and before the first update: otherwise every folder
 * bootstraps again.
 */
export const hydrate = async (sync: SyncContext): Promise<void> => {
  if (!_isStorageValid(sync)) return _log(sync, 'warn', 'hydrate skipped — storage not open')
  const state = await _loadState(sync)
  if (!state) return _log(sync, 'info', 'hydrate found no persisted state — starting fresh')
  sync.state = state
  _log(sync, 'info', 'hydrate loaded persisted state', {
    accounts: Object.keys(state.initialSync.accounts).length,
  })
}

/**
 * Forgets the account. Runs that are on their way for it stop before their next write. The cache removes its stored
 * data.
 */
export const removeAccount = (sync: SyncContext, accountId: string): void => {
  if (!accountId) return
  sync.cache.invalidateAccount(accountId)
  delete sync.state.initialSync.accounts[accountId]
  sync.mailboxAccounts = sync.mailboxAccounts.filter(({ id }) => id !== accountId)
  sync.outlookDeltaState.delete(accountId)
  sync.rateLimitGate?.clear(accountId)
  sync.imapRetry.delete(accountId)
  _persistState(sync).catch(error =>
    _log(sync, 'debug', 'state persist failed after removal', { accountId, reason: error }),
  )
}

/** Writes the whole state. An account that is removed meanwhile is not written back. */
export const _persistState = async (sync: SyncContext): Promise<void> => {
  const { phase, initialSync, lastIncrementalSync, stats } = sync.state
  const accounts = Object.values(initialSync.accounts).map(progress => ({
    progress,
    lease: sync.cache.captureAccountLease(progress.accountId),
  }))
  if (!_isStorageValid(sync)) return _log(sync, 'warn', 'Skipping state persist - storage not available')

  await sync.storage.saveGlobalSyncState({
    phase,
    lastIncrementalSync,
    initialSyncComplete: initialSync.isComplete,
    initialSyncStartedAt: initialSync.startedAt,
    initialSyncCompletedAt: initialSync.completedAt,
    initialSyncTargetDays: initialSync.targetDays,
    statsTotalEmailsSynced: stats.totalEmailsSynced,
    statsTotalBodiesSynced: stats.totalBodiesSynced,
    statsStorageUsed: stats.storageUsed,
  })
  for (const { progress, lease } of accounts) {
    if (lease()) await sync.storage.saveAccountSyncState(toStoredProgress(progress))
  }
}

const _loadState = async (sync: SyncContext): Promise<OfflineSyncState | null> => {
  const stored = await sync.storage.getGlobalSyncState()
  if (!stored) return null
  const targetDays = stored.initialSyncTargetDays ?? sync.config.defaultSyncDays
  const targetDate = _defaultTargetDate(sync, targetDays)
  const accounts = await sync.storage.getAllAccountSyncStates()
  return {
    phase: stored.phase ?? 'idle',
    initialSync: {
      isComplete: stored.initialSyncComplete,
      startedAt: stored.initialSyncStartedAt,
      completedAt: stored.initialSyncCompletedAt,
      targetDays,
      accounts: Object.fromEntries(accounts.map(row => [row.accountId, readProgress(row, targetDate)])),
    },
    lastIncrementalSync: stored.lastIncrementalSync,
    stats: {
      totalEmailsSynced: stored.statsTotalEmailsSynced ?? 0,
      totalBodiesSynced: stored.statsTotalBodiesSynced ?? 0,
      storageUsed: stored.statsStorageUsed ?? 0,
    },
  }
}

const toStoredProgress = (progress: AccountSyncProgress): StoredProgress => ({
  ...progress,
  folderDeltaLinks: progress.folderDeltaLinks ?? null,
  lastSyncedAt: progress.lastSyncedAt ?? null,
  lastIncrementalChangesCount: progress.lastIncrementalChangesCount ?? null,
  lastReconcileAt: progress.lastReconcileAt ?? null,
})

const readProgress = (row: StoredProgress, defaultTargetDate: string): AccountSyncProgress =>
  omitUndefined({
    accountId: row.accountId,
    email: filledText(row.email) ?? '',
    platform: filledText(row.platform) ?? 'gmail',
    historyId: row.historyId ?? null,
    imapFolderCursors: readTextsByKey(row.imapFolderCursors),
    targetDate: row.targetDate ?? defaultTargetDate,
    oldestSyncedDate: row.oldestSyncedDate ?? null,
    backfillComplete: row.backfillComplete ?? false,
    lastOutlookPoll: row.lastOutlookPoll ?? null,
    syncedCount: row.syncedCount ?? 0,
    folderDeltaLinks: readTextsByKey(row.folderDeltaLinks),
    outlookDeltaPageTokens: readTextsByKey(row.outlookDeltaPageTokens),
    outlookFailedDeltaFolders: readTexts(row.outlookFailedDeltaFolders),
    lastIncrementalSyncAt: row.lastIncrementalSyncAt ?? null,
    lastIncrementalChangesCount: finiteNumber(row.lastIncrementalChangesCount) ?? null,
    totalIncrementalSyncs: row.totalIncrementalSyncs ?? 0,
    lastSyncedAt: filledText(row.lastSyncedAt) ?? row.lastIncrementalSyncAt ?? null,
    lastReconcileAt: filledText(row.lastReconcileAt) ?? null,
  })

const readTexts = (value: unknown): string[] | undefined =>
  Array.isArray(value) ? value.filter(entry => typeof entry === 'string') : undefined

const readTextsByKey = (value: unknown): Record<string, string> | undefined =>
  isRecord(value)
    ? Object.fromEntries(
        Object.entries(value).flatMap(([key, text]) => (typeof text === 'string' ? [[key, text]] : [])),
      )
    : undefined
