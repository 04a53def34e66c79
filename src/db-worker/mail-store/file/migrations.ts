// Brings a file from an earlier version to the present one. Tables and indexes that are merely new need no
// step: the schema text creates them afterwards. What has shipped never changes here, neither a step nor the
// order.

import type { DatabaseSync } from 'node:sqlite'
import type { Log } from '#shared/types/log.ts'
import { serializeError } from '../../serialize-error.ts'
import { sqliteErrorCode } from '../../sqlite-error-code.ts'
import { OUTLOOK_WELL_KNOWN_LITERALS } from '../core/outlook-folder-names.ts'
import { hasTable, rebuildTable } from '../core/tables.ts'
import { rebuildTextIndex } from '../search/rebuild-text-index.ts'
import { _migrateImapThreadIdsToV2, _splitPlaceholderImapThreads } from './imap-thread-migrations.ts'
import { REMOVED_TABLES } from './schema.ts'

/** Table that holds the waiting changes while their own table is rebuilt. */
export const QUEUE_STASH = 'op_queue_pre49'

/**
 * One change of the file. `migrate` takes the steps in the order of their list and runs those
 * whose range contains the stored version.
 */
type Step = Readonly<{
  /** The first version that needs the step. `to` is the version that introduced the change. */
  from: number
  /**
   * Exclusive: a file stored at this version has the change already.
   */
  to: number
  /** Logged before the work begins. */
  says?: string
  /**
   * Asked when the step's turn comes, so it sees what the steps before it have dropped or renamed.
   * Without it the step depends on the version alone.
   */
  when?(connection: DatabaseSync): boolean
  run(connection: DatabaseSync, log: Log, versions: string): void
  /** Set when the step leaves so much unused space that the file should be compacted. */
  freesSpace?: true
}>

/**
 * Messages that exist when the column is added get NULL, which a CHECK lets pass.
 */
const DRAFT_STATE = `draft_state TEXT CHECK (draft_state IN ('editing', 'sending', 'send_failed', 'discarded'))`

const EMAIL_BODIES = `
  email_id TEXT PRIMARY KEY NOT NULL REFERENCES emails (id) ON DELETE CASCADE ON UPDATE CASCADE,
  html_body TEXT, text_body TEXT, fetched_at TEXT NOT NULL`

/**
 * The key is a parameter because two steps rebuild this table with the same columns: the step to 9
 * without the account in the key, the step to 38 with it. A file at version 4 to 8 goes through
 * both.
 */
const emailFoldersColumnsSql = (key: string): string => `
  email_id TEXT NOT NULL REFERENCES emails (id) ON DELETE CASCADE ON UPDATE CASCADE,
  account_id TEXT NOT NULL, folder_id TEXT NOT NULL, date_ts INTEGER NOT NULL, PRIMARY KEY (${key})`

/**
 * Describes the table as the step to 11 leaves it. `synced_oldest_date_ts` is absent because the
 * step to 13 adds it afterwards.
 */
const FOLDER_CURSORS = `
  account_id TEXT NOT NULL, folder_id TEXT NOT NULL, has_more INTEGER DEFAULT 0, last_fetched_at TEXT,
  initial_sync_done INTEGER NOT NULL DEFAULT 0, PRIMARY KEY (account_id, folder_id)`

const ACCOUNT_SYNC_STATE = `
  account_id TEXT PRIMARY KEY NOT NULL, history_id TEXT, target_date TEXT, oldest_synced_date TEXT,
  backfill_complete INTEGER DEFAULT 0, last_outlook_poll TEXT, last_incremental_sync_at TEXT,
  total_incremental_syncs INTEGER DEFAULT 0, synced_count INTEGER DEFAULT 0, folder_delta_links_json TEXT,
  extras_json TEXT NOT NULL DEFAULT '{}'`

/**
 * Relies on foreign keys being off. With them on, SQLite deletes the rows of a dropped table
 * first, and dropping `emails` would cascade into the tables that refer to it.
 */
const dropTables = (connection: DatabaseSync, tables: readonly string[]): void =>
  connection.exec(tables.map(table => `DROP TABLE IF EXISTS ${table};`).join(''))

const drops =
  (...tables: readonly string[]): Step['run'] =>
  connection =>
    dropTables(connection, tables)

/**
 * Continues when SQLite refuses a column that exists already, or a table that the schema text has yet to
 * create.
 */
const tolerateSchemaRefusal = (work: () => void, whenRefused: (reason: string) => void): void => {
  try {
    work()
  } catch (error) {
    // Code 1 is SQLite's general error, which covers a duplicate column and a missing table. Other
    // failures, such as a full disk, must go on to the caller, or the file would get its new
    // version number with half of the work done.
    const isRefusal = sqliteErrorCode(error) === 1
    if (!isRefusal) throw error
    whenRefused(serializeError(error).message)
  }
}

const addColumns =
  (table: string, ...columns: readonly string[]): Step['run'] =>
  (connection, log, versions) => {
    // Each column is tried by itself, so one that exists already does not keep the later ones from
    // being added.
    for (const column of columns) {
      tolerateSchemaRefusal(
        () => connection.exec(`ALTER TABLE ${table} ADD COLUMN ${column}`),
        reason => log.info(`[OfflineCache] ${versions} ALTER skipped`, { reason }),
      )
    }
  }

/**
 * The column has to exist before it can be filled. Unlike the ALTER, the UPDATE tolerates no
 * missing table, which is why the step is listed with a condition on `op_queue`.
 */
const addSourceFolder: Step['run'] = (connection, log, versions) => {
  addColumns('op_queue', 'source_folder TEXT')(connection, log, versions)
  // Only empty values are filled, so one that is there already stays. Rows with malformed JSON are
  // left out, as `json_extract` would fail on them and end the migration.
  connection.exec(`
    UPDATE op_queue SET source_folder = json_extract(payload_json, '$.sourceFolder')
    WHERE source_folder IS NULL AND op_type IN ('archive', 'delete-soft', 'delete-permanent', 'move')
      AND json_valid(payload_json)`)
}

/**
 * SQLite cannot change the foreign key of an existing table in place, so both are built anew.
 */
const rebuildMessageTables: Step['run'] = connection => {
  rebuildTable(connection, 'email_folders', emailFoldersColumnsSql('email_id, folder_id'))
  rebuildTable(connection, 'email_bodies', EMAIL_BODIES)
}

/**
 * Has to run before the step that adds `synced_oldest_date_ts`, since the definition used here
 * does not have that column.
 */
const rebuildCursorTables: Step['run'] = connection => {
  rebuildTable(connection, 'folder_cursors', FOLDER_CURSORS)
  rebuildTable(connection, 'account_sync_state', ACCOUNT_SYNC_STATE)
}

/**
 * Deletes entries under Outlook's names of folders. These were never ids: the folders exist a second time
 * under their own.
 */
const deleteOutlookNames: Step['run'] = (connection, log, versions) => {
  // The names travel as one JSON array in a single parameter, which `json_each` turns back into
  // rows. The SQL therefore stays the same however many names there are.
  const names = JSON.stringify([...OUTLOOK_WELL_KNOWN_LITERALS])
  const deleteFrom = (table: string) =>
    connection.prepare(`DELETE FROM ${table} WHERE folder_id IN (SELECT value FROM json_each(?))`).run(names)
      .changes
  tolerateSchemaRefusal(
    () => {
      // The order matters when `reconcile_segments` does not exist yet: the entries in
      // `email_folders` are deleted by then and stay deleted, and only the line with the counts is
      // replaced by the warning.
      const counts = [deleteFrom('email_folders'), deleteFrom('reconcile_segments')]
      log.info(`[OfflineCache] ${versions} outlook literal folder_id cleanup`, {
        emailFoldersDeleted: counts[0],
        reconcileSegmentsDeleted: counts[1],
      })
    },
    reason => log.warn(`[OfflineCache] ${versions} cleanup skipped`, { reason }),
  )
}

const addAgentTimes: Step['run'] = (connection, log, versions) => {
  // SQLite adds a NOT NULL column only with a default other than NULL, so existing rows start at 0
  // in both columns.
  for (const column of ['last_ended_at', 'last_viewed_at']) {
    tolerateSchemaRefusal(
      () => connection.exec(`ALTER TABLE agent_recents ADD COLUMN ${column} INTEGER NOT NULL DEFAULT 0`),
      reason => log.info(`[OfflineCache] ${versions} ALTER ${column} skipped`, { reason }),
    )
  }
  // Carries the old unread mark over into the two times: an unread row goes from 0 and 0 to 1 and
  // 0, so that its end lies after its last viewing. Rows that have a time already are not touched.
  tolerateSchemaRefusal(
    () =>
      connection.exec(`
        UPDATE agent_recents SET last_ended_at = 1
        WHERE unread = 1 AND last_ended_at = 0 AND last_viewed_at = 0`),
    reason => log.info(`[OfflineCache] ${versions} unread backfill skipped`, { reason }),
  )
}

const clearPlainHtml: Step['run'] = (connection, log, versions) => {
  // A message with `Hi` in both columns loses its HTML, one with `<p>Hi</p>` and `Hi` keeps it.
  // Where there is no text the comparison yields NULL, so HTML that is the only body is never
  // cleared.
  const clear =
    'UPDATE email_bodies SET html_body = NULL WHERE html_body IS NOT NULL AND html_body = text_body'
  const { changes } = connection.prepare(clear).run()
  log.info(`[OfflineCache] ${versions} cleared plain-text html_body`, { rows: changes })
}

/** Renames the queue's table. The rows come back as soon as the schema text has created the new one. */
const setQueueAside: Step['run'] = connection =>
  connection.exec(`ALTER TABLE op_queue RENAME TO ${QUEUE_STASH}`)

/**
 * Builds a condition for steps whose SQL would fail on a missing table.
 */
const has =
  (...tables: readonly string[]) =>
  (connection: DatabaseSync): boolean =>
    tables.every(table => hasTable(connection, table))

/**
 * The list runs from top to bottom, not by `to`: 10 comes before 9, 39 before 38 and 53 before 49.
 * The step that renames the queue has to stay behind the one to 47, which still looks for the
 * waiting changes under `op_queue`. Steps that drop the queue discard its rows, so waiting changes
 * survive only from version 39 on.
 */
const STEPS: readonly Step[] = [
  {
    from: 0,
    to: 4,
    says: 'mail-state reset: rebuild emails/email_bodies/email_fts/folder_cursors/account_sync_state/global_sync_state',
    run: drops(
      'emails',
      'email_bodies',
      'email_folders',
      'email_fts',
      'draft_pending',
      'folder_cursors',
      'account_sync_state',
      'global_sync_state',
    ),
  },
  {
    from: 4,
    to: 5,
    says: 'folder_cursors reset: drop and rebuild for initial_sync_done column',
    run: drops('folder_cursors'),
  },
  {
    from: 4,
    to: 6,
    says: 'add global_sync_state.contacts_backfilled_at',
    run: addColumns('global_sync_state', 'contacts_backfilled_at TEXT'),
  },
  { from: 4, to: 7, says: 'add emails.draft_state', run: addColumns('emails', DRAFT_STATE) },
  {
    from: 7,
    to: 8,
    says: 'add op_queue.dispatch_group_id',
    run: addColumns('op_queue', 'dispatch_group_id TEXT'),
  },
  {
    from: 7,
    to: 10,
    says: 'add op_queue.source_folder + backfill',
    when: has('op_queue'),
    run: addSourceFolder,
  },
  {
    from: 4,
    to: 9,
    says: 'rebuild email_folders/email_bodies for ON UPDATE CASCADE',
    run: rebuildMessageTables,
  },
  {
    from: 5,
    to: 11,
    says: 'drop folder_cursors.page_token/sync_token + account_sync_state.backfill_page_token',
    run: rebuildCursorTables,
  },
  {
    from: 5,
    to: 13,
    says: 'add folder_cursors.synced_oldest_date_ts',
    run: addColumns('folder_cursors', 'synced_oldest_date_ts INTEGER'),
  },
  {
    from: 4,
    to: 14,
    says: 'add emails.reply_to_message_id',
    run: addColumns('emails', 'reply_to_message_id TEXT'),
  },
  { from: 5, to: 15, says: 'add op_queue.confirmed_at', run: addColumns('op_queue', 'confirmed_at INTEGER') },
  { from: 5, to: 19, run: deleteOutlookNames },
  {
    from: 20,
    to: 23,
    says: 'add agent_recents.unread',
    run: addColumns('agent_recents', 'unread INTEGER NOT NULL DEFAULT 0'),
  },
  { from: 20, to: 24, says: 'add agent_recents.last_ended_at/last_viewed_at', run: addAgentTimes },
  {
    from: 4,
    to: 25,
    says: 'rebuild op_queue for thread-move op_type + thread_id column',
    run: drops('op_queue'),
  },
  { from: 4, to: 27, when: has('emails', 'email_bodies'), run: rebuildTextIndex, freesSpace: true },
  {
    from: 4,
    to: 29,
    says: 'rebuild op_queue for thread-archive/thread-trash op_types',
    run: drops('op_queue'),
  },
  {
    from: 4,
    to: 30,
    says: 'rebuild op_queue for retired flag op_type + drop idx_emails_flagged',
    // Written out because `drops` handles tables only.
    run: connection =>
      connection.exec('DROP TABLE IF EXISTS op_queue; DROP INDEX IF EXISTS idx_emails_flagged'),
  },
  {
    from: 4,
    to: 31,
    says: 'add emails.provider_category',
    run: addColumns('emails', 'provider_category TEXT'),
  },
  { from: 4, to: 32, says: 'add accounts.send_as_json', run: addColumns('accounts', 'send_as_json TEXT') },
  {
    from: 4,
    to: 33,
    says: 'add op_queue.last_error_code',
    run: addColumns('op_queue', 'last_error_code TEXT'),
  },
  { from: 4, to: 34, says: 'add emails.sending_since', run: addColumns('emails', 'sending_since TEXT') },
  {
    from: 4,
    to: 35,
    says: 'add accounts authorization snapshot columns',
    run: addColumns(
      'accounts',
      'has_email_scope INTEGER',
      'has_calendar_scope INTEGER',
      'has_contacts_scope INTEGER',
      'is_shared INTEGER',
      'shared_owner_email TEXT',
    ),
  },
  { from: 4, to: 36, says: 'rebuild op_queue for mark-spam/not-spam op_types', run: drops('op_queue') },
  { from: 4, to: 39, says: 'rebuild op_queue for mark-folder-read op_type', run: drops('op_queue') },
  {
    from: 4,
    to: 38,
    says: 'rebuild email_folders for account-scoped PRIMARY KEY',
    when: has('email_folders'),
    // Only the key differs from the table that the step to 9 builds: the account is now part of
    // it, so the same pair of message and folder can occur once for each account.
    run: connection =>
      rebuildTable(connection, 'email_folders', emailFoldersColumnsSql('account_id, email_id, folder_id')),
  },
  { from: 4, to: 40, says: 'add accounts.display_email', run: addColumns('accounts', 'display_email TEXT') },
  {
    from: 4,
    to: 41,
    says: 'add thread_snooze.acknowledged',
    run: addColumns('thread_snooze', 'acknowledged INTEGER NOT NULL DEFAULT 0'),
  },
  {
    from: 4,
    to: 42,
    says: 'add thread_snooze.snoozed_at + version',
    run: addColumns('thread_snooze', 'snoozed_at TEXT', 'version INTEGER'),
  },
  {
    from: 4,
    to: 43,
    says: 'add thread_snooze.resurfaced_at',
    run: addColumns('thread_snooze', 'resurfaced_at TEXT'),
  },
  {
    from: 4,
    to: 45,
    says: 'add emails.unified_category',
    run: addColumns('emails', 'unified_category TEXT'),
  },
  {
    from: 4,
    to: 46,
    says: 'add calendar_events.search_text',
    run: addColumns('calendar_events', 'search_text TEXT'),
  },
  { from: 4, to: 47, run: _migrateImapThreadIdsToV2 },
  { from: 4, to: 48, when: has('email_bodies'), run: clearPlainHtml },
  { from: 4, to: 53, run: _splitPlaceholderImapThreads },
  {
    from: 4,
    to: 49,
    says: 'rebuild op_queue for report-phishing op_type',
    // A stash that exists already holds the rows of an earlier queue, and its name is taken, so a
    // second rename would fail. `op_queue` itself is missing when a previous step has dropped it;
    // the schema text then creates it empty.
    when: connection => hasTable(connection, 'op_queue') && !hasTable(connection, QUEUE_STASH),
    run: setQueueAside,
  },
]

/**
 * Runs the steps that a stored version needs. Must run inside one transaction, with foreign keys off.
 * Returns whether the file should be compacted.
 */
export const migrate = (connection: DatabaseSync, storedVersion: number, log: Log): boolean => {
  // Depends on no version, so these tables go in every migration.
  dropTables(connection, REMOVED_TABLES)
  let freedSpace = false
  for (const { from, to, says, when, run, freesSpace } of STEPS) {
    // A file at version 26 skips the step to 25, because 26 is not below it, and begins with the
    // step to 27. One at version 3 runs just the first step, as the others start at 4 or later.
    // The comparison with `false` lets steps without a condition through.
    if (storedVersion < from || storedVersion >= to || when?.(connection) === false) continue
    // Names the version that brought the change, not the one stored: the step to 10 logs `v9→v10`
    // even for a file at version 7.
    const versions = `v${to - 1}→v${to}`
    if (says) log.info(`[OfflineCache] ${versions} ${says}`)
    run(connection, log, versions)
    // Once set, it stays set through the later steps. The caller compacts after the transaction,
    // since VACUUM cannot run inside one.
    freedSpace ||= freesSpace === true
  }
  return freedSpace
}
