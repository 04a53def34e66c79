// Gives SQLite fixed statistics for planning its queries. Users' files are never analysed: that would take
// long, and the plans would change from one day to the next. These figures of an ordinary mail account lead
// every list and conversation to its index.

import type { DatabaseSync } from 'node:sqlite'
import type { Log } from '#shared/types/log.ts'
import { serializeError } from '../../serialize-error.ts'
import { inTransaction } from '../../transaction.ts'
import { hasTable } from '../core/tables.ts'

const BAKED_STAT1_VERSION = 4

/**
 * For each index the number of rows, then how many share the first key column, the first two, and so on. The
 * queue counts as empty, which it nearly always is, so that reads that look for waiting changes begin there.
 */
const BAKED_STAT1_ROWS = [
  ['emails', 'idx_emails_thread', '8780 401 2'],
  ['emails', 'idx_emails_thread_id', '8780 2'],
  ['emails', 'idx_emails_unread', '3394 401'],
  ['emails', 'idx_emails_draft', '552 201'],
  ['emails', 'idx_emails_account_date', '8780 401 1'],
  ['emails', 'idx_emails_starred', '2 1'],
  ['emails', 'idx_emails_msgid', '8780 3'],
  ['emails', 'idx_emails_expires', '8780 3'],
  ['emails', 'idx_emails_needs_body', '4 1'],
  ['emails', 'sqlite_autoindex_emails_1', '8780 1'],
  ['email_folders', 'idx_ef_list', '9186 401 134 1 1'],
  ['email_folders', 'idx_ef_email', '9186 2'],
  ['email_folders', 'sqlite_autoindex_email_folders_1', '9186 401 2 1'],
  ['op_queue', 'idx_opq_thread_overlay', '0 0 0 0 0'],
  ['op_queue', 'idx_opq_overlay', '0 0 0 0 0'],
  ['email_bodies', 'sqlite_autoindex_email_bodies_1', '8776 1'],
] as const

export const _applyBakedQueryStats = (connection: DatabaseSync, log: Log): void => {
  try {
    // Only an analysis creates the table of statistics. This one reads a single row.
    if (!hasTable(connection, 'sqlite_stat1')) connection.exec('ANALYZE global_sync_state')
    inTransaction(connection, () => {
      connection.exec('DELETE FROM sqlite_stat1')
      const insert = connection.prepare('INSERT INTO sqlite_stat1 (tbl, idx, stat) VALUES (?, ?, ?)')
      for (const row of BAKED_STAT1_ROWS) insert.run(...row)
    })
    // Makes the connection load the new figures.
    connection.exec('ANALYZE sqlite_schema')
    log.info('[OfflineCache] Baked query stats applied', {
      rows: BAKED_STAT1_ROWS.length,
      version: BAKED_STAT1_VERSION,
    })
  } catch (error) {
    log.warn('[OfflineCache] Baked query stats skipped', { reason: serializeError(error).message })
  }
}
