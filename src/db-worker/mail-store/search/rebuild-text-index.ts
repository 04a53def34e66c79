import type { DatabaseSync } from 'node:sqlite'
import type { Log } from '#shared/types/log.ts'
import { IS_LOCAL_IMAP_ROW } from '../core/query-conditions.ts'
import { hasTable } from '../core/tables.ts'
import { EMAIL_FTS_DDL } from '../file/schema.ts'
import { fillTextIndex } from './fill-text-index.ts'

const PROGRESS_ROWS = 50_000

/** Condition: the user is working on the message, or no server has it. */
const keptWhenExpiredSql = (connection: DatabaseSync): string =>
  [
    'draft_state IS NOT NULL',
    IS_LOCAL_IMAP_ROW,
    hasTable(connection, 'draft_pending') && 'id IN (SELECT email_id FROM draft_pending)',
    hasTable(connection, 'op_queue') &&
      `EXISTS (SELECT 1 FROM op_queue WHERE email_id = emails.id AND status IN ('queued', 'running', 'confirmed'))`,
  ]
    .filter(Boolean)
    .join(' OR ')

/** Ends lists above the deleted mail, so that scrolling asks the server for it. */
const END_LISTS_SQL = `
  UPDATE folder_cursors AS cursor SET synced_oldest_date_ts = gone.newest + 1, has_more = 1
  FROM (
    SELECT account_id, folder_id, max(date_ts) AS newest FROM email_folders
    WHERE email_id NOT IN (SELECT id FROM emails) GROUP BY account_id, folder_id) gone
  WHERE cursor.account_id = gone.account_id AND cursor.folder_id = gone.folder_id
    AND (cursor.synced_oldest_date_ts > gone.newest) IS NOT TRUE`

/**
 * Deletes expired mail. Foreign keys are off during the migrations, so bodies and folders are deleted here
 * too.
 */
const purgeExpired = (connection: DatabaseSync): number => {
  const expired = `DELETE FROM emails WHERE expires_at <= ? AND NOT (${keptWhenExpiredSql(connection)})`
  const { changes } = connection.prepare(expired).run(new Date().toISOString())
  if (hasTable(connection, 'folder_cursors')) connection.exec(END_LISTS_SQL)
  connection.exec(`
    DELETE FROM email_bodies WHERE email_id NOT IN (SELECT id FROM emails);
    DELETE FROM email_folders WHERE email_id NOT IN (SELECT id FROM emails);`)
  return Number(changes)
}

/**
 * Rebuilds the index of a file from the time when its entries had row ids of their own. Now they have those
 * of their messages.
 */
export const rebuildTextIndex = (connection: DatabaseSync, log: Log): void => {
  const start = performance.now()
  const purged = purgeExpired(connection)
  connection.exec(`DROP TABLE IF EXISTS email_fts; ${EMAIL_FTS_DDL}`)
  const rebuilt = fillTextIndex(connection, rows => {
    if (rows % PROGRESS_ROWS === 0) log.info('[OfflineCache] v26→v27 FTS rebuild progress', { rows })
  })
  const duration = Math.round(performance.now() - start)
  log.info('[OfflineCache] v26→v27 FTS rowid rebuild', { purged, rebuilt, durationMs: duration })
}
