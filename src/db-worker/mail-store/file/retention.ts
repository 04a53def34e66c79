// Deletes old mail from the cache. Its server brings it back when the user scrolls to it, so mail that no
// server has must stay.

import { isSnoozeEnabledSync } from '#shared/mail/snooze.ts'
import { serializeError } from '../../serialize-error.ts'
import { inTransaction } from '../../transaction.ts'
import { OVERLAY_ACTIVE_STATUSES } from '../core/overlay-sql.ts'
import { IS_LOCAL_IMAP_ROW } from '../core/query-conditions.ts'
import type { StoreContext } from '../core/store-context.ts'
import { _invalidateBaseCounts } from '../folders/folder-counters.ts'

const DEFAULT_LIMIT = 500

/**
 * The message's conversation is snoozed. An Outlook conversation counts in any account, since its id exists
 * only once.
 */
const IS_SNOOZED = `EXISTS (
  SELECT 1 FROM thread_snooze s WHERE s.thread_id = emails.thread_id
    AND (s.account_id = emails.account_id OR lower(emails.platform) = 'outlook'))`

/**
 * Selects expired messages. One that is dated after its arrival stays, since the lists would have to end
 * above it.
 */
const EXPIRED_SQL = `
  SELECT id, rowid FROM emails
  WHERE expires_at <= :cutoff AND draft_state IS NULL AND NOT ${IS_LOCAL_IMAP_ROW}
    AND (unixepoch(date) > unixepoch(cached_at)) IS NOT TRUE
    AND NOT EXISTS (SELECT 1 FROM draft_pending WHERE email_id = emails.id)
    AND id NOT IN (
      SELECT email_id FROM op_queue WHERE status IN (${OVERLAY_ACTIVE_STATUSES}) AND email_id IS NOT NULL)
    AND NOT (:keepsSnoozed AND ${IS_SNOOZED})
  LIMIT :limit`

/**
 * Ends lists above the deleted rows. A list is complete down to its cursor's floor, so the floor rises, and
 * the server has more.
 */
const endAboveExpiredSql = (cursors: string, isListed: string): string => `
  UPDATE ${cursors} AS cursor SET synced_oldest_date_ts = gap.newest + 1, has_more = 1
  FROM (
    SELECT ef.account_id, ef.folder_id, max(ef.date_ts) AS newest FROM json_each(:expired) expired
    CROSS JOIN emails e ON e.id = expired.value CROSS JOIN email_folders ef ON ef.email_id = e.id
    WHERE ${isListed} GROUP BY ef.account_id, ef.folder_id) gap
  WHERE cursor.account_id = gap.account_id AND cursor.folder_id = gap.folder_id`

const END_LISTS_SQL = [
  `${endAboveExpiredSql('folder_cursors', 'true')} AND (cursor.synced_oldest_date_ts > gap.newest) IS NOT TRUE`,
  `${endAboveExpiredSql('unread_folder_cursors', 'e.unread = 1')} AND cursor.synced_oldest_date_ts <= gap.newest`,
  `${endAboveExpiredSql('flagged_folder_cursors', 'e.is_starred = 1')} AND cursor.synced_oldest_date_ts <= gap.newest`,
]

const CLEARED_TABLES = [
  'email_fts',
  'email_bodies',
  'emails',
  'accounts',
  'folder_cursors',
  'account_sync_state',
  'global_sync_state',
] as const

export const retention = (store: StoreContext) => ({
  /** Deletes a limited number at once, because every call of the user waits behind this one. */
  deleteExpiredEmails(
    cutoffIso: string,
    limit = DEFAULT_LIMIT,
  ): Readonly<{ deleted: number; more: boolean }> {
    const deleted = inTransaction(store.connection, () => {
      const expired = store.all<{ id: string; rowid: number }>(EXPIRED_SQL, {
        cutoff: cutoffIso,
        keepsSnoozed: isSnoozeEnabledSync() ? 1 : 0,
        limit,
      })
      const ids = JSON.stringify(expired.map(({ id }) => id))
      if (expired.length > 0) for (const sql of END_LISTS_SQL) store.run(sql, { expired: ids })
      for (const { id, rowid } of expired) {
        store.run('DELETE FROM email_fts WHERE rowid = ?', rowid)
        store.run('DELETE FROM emails WHERE id = ?', id)
      }
      return expired.length
    })
    if (deleted > 0) {
      store.log.info('[OfflineCache] Expired-email sweep', { deleted, limit })
      _invalidateBaseCounts(store)
    }
    return { deleted, more: deleted > 0 && deleted === limit }
  },

  /** Clears the cache, except for unsent mail, waiting changes and contacts. */
  clearAll(): void {
    if (!store.isOpen) {
      store.log.warn('[OfflineCache] Database not open, skipping clearAll')
      return
    }
    inTransaction(store.connection, () => {
      for (const table of CLEARED_TABLES) clearTable(store, table)
    })
    _invalidateBaseCounts(store)
    store.log.info('[OfflineCache] All data cleared')
  },
})

const clearTable = (store: StoreContext, table: string): void => {
  try {
    store.connection.exec(`DELETE FROM ${table}`)
  } catch (error) {
    store.log.warn('[OfflineCache] Failed to clear', { table, reason: serializeError(error).message })
  }
}
