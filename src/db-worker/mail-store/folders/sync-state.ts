// Stores the progress of the synchronisation: for the whole store, for each account, and in the server's
// feed of changes.

import { configureSnoozeGate, warmSnoozeGate } from '#shared/mail/snooze.ts'
import type { Log } from '#shared/types/log.ts'
import { upsertRow } from '../core/queries.ts'
import { columnText } from '../core/record-fields.ts'
import type { StoreContext } from '../core/store-context.ts'
import { storedRecord } from '../core/stored-json.ts'

/**
 * Progress of the whole store. It is kept in a single row, so there is one such state for all
 * accounts together.
 */
export type GlobalSyncState = Readonly<{
  phase: string | null
  lastIncrementalSync: string | null
  initialSyncComplete: boolean
  initialSyncStartedAt: string | null
  initialSyncCompletedAt: string | null
  initialSyncTargetDays: number
  statsTotalEmailsSynced: number
  statsTotalBodiesSynced: number
  statsStorageUsed: number
}>

/**
 * The same state as stored. The flag is a number here: 1 means complete, and any other value reads
 * back as not complete.
 */
type GlobalSyncRow = Readonly<{
  phase: string | null
  last_incremental_sync: string | null
  initial_sync_complete: number
  initial_sync_started_at: string | null
  initial_sync_completed_at: string | null
  initial_sync_target_days: number
  stats_total_emails_synced: number
  stats_total_bodies_synced: number
  stats_storage_used: number
}>

/** State of one account. The synchronisation may add fields of its own, which are kept as they are. */
export type AccountSyncState = Readonly<
  {
    accountId: string
    historyId?: string | null
    targetDate?: string | null
    oldestSyncedDate?: string | null
    backfillComplete?: boolean
    lastOutlookPoll?: string | null
    lastIncrementalSyncAt?: string | null
    totalIncrementalSyncs?: number
    syncedCount?: number
    folderDeltaLinks?: Readonly<Record<string, unknown>> | null
  } & Record<string, unknown>
>

/**
 * Fields with a column of their own, plus `extras_json` for all others. A new column must be added
 * here and in both converters below; until then its field simply travels within the extras.
 */
type AccountSyncRow = Readonly<{
  account_id: string
  history_id: string | null
  target_date: string | null
  oldest_synced_date: string | null
  backfill_complete: number
  last_outlook_poll: string | null
  last_incremental_sync_at: string | null
  total_incremental_syncs: number
  synced_count: number
  folder_delta_links_json: string | null
  extras_json: string
}>

/**
 * Splits a state into its columns and the rest. For example, `{ accountId: 'a', syncedCount: 5,
 * mode: 'x' }` gives `synced_count` 5 and `extras_json` `{"mode":"x"}`. The row names every
 * column, so a field left out of the state is written as its default, such as 0 for a count.
 */
export const accountSyncStateToRow = (state: AccountSyncState): AccountSyncRow => {
  const {
    accountId,
    historyId,
    targetDate,
    oldestSyncedDate,
    backfillComplete,
    lastOutlookPoll,
    lastIncrementalSyncAt,
    totalIncrementalSyncs,
    syncedCount,
    folderDeltaLinks,
    ...extras
  } = state
  // An empty record of delta links is stored as `{}`, since only a missing or null one becomes
  // NULL. Extras whose value is undefined disappear in the JSON.
  return {
    account_id: accountId,
    history_id: columnText(historyId),
    target_date: columnText(targetDate),
    oldest_synced_date: columnText(oldestSyncedDate),
    backfill_complete: backfillComplete ? 1 : 0,
    last_outlook_poll: columnText(lastOutlookPoll),
    last_incremental_sync_at: columnText(lastIncrementalSyncAt),
    total_incremental_syncs: totalIncrementalSyncs ?? 0,
    synced_count: syncedCount ?? 0,
    folder_delta_links_json: folderDeltaLinks ? JSON.stringify(folderDeltaLinks) : null,
    extras_json: JSON.stringify(extras),
  }
}

/**
 * Spreads the extras first, so that a column wins if they contain a field of the same name. The
 * result has every known field, even those that the saved state lacked: an omitted
 * `backfillComplete` comes back as false. Delta links that are NULL stay null and do not turn into
 * an empty record.
 */
export const accountSyncStateFromRow = (row: AccountSyncRow): AccountSyncState => ({
  ...storedRecord(row.extras_json),
  accountId: row.account_id,
  historyId: row.history_id,
  targetDate: row.target_date,
  oldestSyncedDate: row.oldest_synced_date,
  backfillComplete: row.backfill_complete === 1,
  lastOutlookPoll: row.last_outlook_poll,
  lastIncrementalSyncAt: row.last_incremental_sync_at,
  totalIncrementalSyncs: row.total_incremental_syncs,
  syncedCount: row.synced_count,
  folderDeltaLinks: row.folder_delta_links_json === null ? null : storedRecord(row.folder_delta_links_json),
})

/**
 * Binds the reads and writes to one store. They use three tables: one row for the store, one per
 * account, and one cursor per scope. Nothing is cached here, so each read asks the database again.
 */
export const syncState = (store: StoreContext) => ({
  // Returns null as long as no global state has been saved, which differs from a saved state whose
  // fields are all null or 0.
  getGlobalSyncState(): GlobalSyncState | null {
    const row = store.get<GlobalSyncRow>('SELECT * FROM global_sync_state WHERE id = 1')
    if (!row) return null
    return {
      phase: row.phase,
      lastIncrementalSync: row.last_incremental_sync,
      initialSyncComplete: row.initial_sync_complete === 1,
      initialSyncStartedAt: row.initial_sync_started_at,
      initialSyncCompletedAt: row.initial_sync_completed_at,
      initialSyncTargetDays: row.initial_sync_target_days,
      statsTotalEmailsSynced: row.stats_total_emails_synced,
      statsTotalBodiesSynced: row.stats_total_bodies_synced,
      statsStorageUsed: row.stats_storage_used,
    }
  },

  // Accepts a partial state but does not merge it with the stored one: every column is handed
  // over. Saving only `{ phase: 'x' }` also passes 0 for the completion flag and the statistics,
  // and 30 for the target days. To change one field, read the state first and pass the others
  // along.
  saveGlobalSyncState(state: Partial<GlobalSyncState>): void {
    upsertRow(store, 'global_sync_state', {
      id: 1,
      phase: columnText(state.phase),
      last_incremental_sync: columnText(state.lastIncrementalSync),
      initial_sync_complete: state.initialSyncComplete ? 1 : 0,
      initial_sync_started_at: columnText(state.initialSyncStartedAt),
      initial_sync_completed_at: columnText(state.initialSyncCompletedAt),
      initial_sync_target_days: state.initialSyncTargetDays ?? 30,
      stats_total_emails_synced: state.statsTotalEmailsSynced ?? 0,
      stats_total_bodies_synced: state.statsTotalBodiesSynced ?? 0,
      stats_storage_used: state.statsStorageUsed ?? 0,
    })
  },

  saveAccountSyncState(state: AccountSyncState): void {
    upsertRow(store, 'account_sync_state', accountSyncStateToRow(state))
  },

  // The query has no order, so callers must find an account by its `accountId` and not by
  // position.
  getAllAccountSyncStates(): readonly AccountSyncState[] {
    const rows = store.all<AccountSyncRow>('SELECT * FROM account_sync_state')
    return rows.map(accountSyncStateFromRow)
  },

  // Returns where to continue in the feed for this scope, or null if no position is stored.
  getLongPollCursor(scope: string): Readonly<{ cursor: string }> | null {
    const row = store.get<{ cursor: string }>('SELECT cursor FROM long_poll_cursors WHERE scope = ?', scope)
    return row ? { cursor: row.cursor } : null
  },

  // Also records the time of the save, which the read above does not return.
  saveLongPollCursor(scope: string, cursor: string): void {
    upsertRow(store, 'long_poll_cursors', { scope, cursor, updated_at: store.now() })
  },

  // Makes the next read for this scope return null. A scope without a cursor matches no row, so
  // deleting twice does no harm.
  deleteLongPollCursor(scope: string): void {
    store.run('DELETE FROM long_poll_cursors WHERE scope = ?', scope)
  },

  /** Called by the main process after every opening, once the server has told whether the user has snooze. */
  async setSnoozeEnabled(isEnabled: boolean): Promise<void> {
    // The gate takes a function that delivers the answer, hence the wrapper around a value already
    // known. It has to be set before the warm-up, which would otherwise run with the previous
    // function.
    configureSnoozeGate(async () => isEnabled, store.log)
    await warmSnoozeGate()
  },
})

/** Forgets the answer of the former user. Until the next one arrives, snoozed mail stays protected. */
export const forgetSnoozeAnswer = (log: Log): void =>
  configureSnoozeGate(() => Promise.reject(new Error('The main process has not told yet')), log)
