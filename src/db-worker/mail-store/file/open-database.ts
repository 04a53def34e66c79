// Opens a user's file of any version, and brings it to the present schema.

import { DatabaseSync } from 'node:sqlite'
import type { Log } from '#shared/types/log.ts'
import { listOpTypes } from '#shared/types/op-kinds.ts'
import { serializeError } from '../../serialize-error.ts'
import { sqliteErrorCode } from '../../sqlite-error-code.ts'
import { inTransaction } from '../../transaction.ts'
import { _backfillFolderKinds } from '../core/folder-kinds.ts'
import { columnsOf, copyRows, hasTable } from '../core/tables.ts'
import { beginRebuild } from '../search/full-text-index.ts'
import { emptyJournal } from './checkpoint.ts'
import { DamagedDefinitionsError, finishMovingAside, isDamage, moveDatabaseAside } from './damaged-file.ts'
import { migrate, QUEUE_STASH } from './migrations.ts'
import { _applyBakedQueryStats } from './planner-stats.ts'
import { rescueRows } from './rescue-rows.ts'
import { SCHEMA_SQL, SCHEMA_VERSION } from './schema.ts'
import { probeTableDefinitions } from './table-definitions.ts'

const LOCK_WAIT_MS = 5_000
const SQLITE_ERROR = 1
/** `SQLITE_IOERR_SHMOPEN` and `SQLITE_IOERR_SHMSIZE`: there is no space for the index of the journal. */
const JOURNAL_INDEX_FAILURES = [4618, 4874]
const AUTO_VACUUM_INCREMENTAL = 2

const PRAGMAS = `
PRAGMA journal_mode = WAL;
PRAGMA synchronous = NORMAL;
PRAGMA cache_size = -65536;
PRAGMA mmap_size = 268435456;
PRAGMA journal_size_limit = 67108864;
`

/** Columns that were added to `accounts` after its first version. */
const LATER_ACCOUNT_COLUMNS = [
  'send_as_json TEXT',
  'has_email_scope INTEGER',
  'has_calendar_scope INTEGER',
  'has_contacts_scope INTEGER',
  'is_shared INTEGER',
  'shared_owner_email TEXT',
  'display_email TEXT',
  'preferred_from_address TEXT',
  'sender_name TEXT',
  'is_global_default INTEGER',
  'groups_json TEXT',
  'promo_signature_enabled INTEGER',
] as const

export const openDatabase = (path: string, log: Log): DatabaseSync => {
  finishMovingAside(path)
  try {
    return openFile(path, log)
  } catch (error) {
    if (!isDamage(error)) throw error
    moveDatabaseAside(path)
    return openFile(path, log)
  }
}

const openFile = (path: string, log: Log): DatabaseSync => {
  const connection = connect(path, log)
  try {
    // Must be set outside a transaction, where alone it has an effect. The migrations drop and rebuild
    // tables to which others refer.
    connection.exec('PRAGMA foreign_keys = OFF')
    const hasFreeSpace = inTransaction(connection, () => bringUpToDate(connection, path, log))
    connection.exec('PRAGMA foreign_keys = ON')
    if (hasFreeSpace) tidyOrWarn('VACUUM', log, () => compact(connection, log))
    refreshFolderKinds(connection, log)
    tidyOrWarn('wal_checkpoint', log, () => emptyJournal(connection))
    _applyBakedQueryStats(connection, log)
    return connection
  } catch (error) {
    connection.close()
    throw error
  }
}

/**
 * Connects to the file. The first connection creates a file with the index of the journal; where there is no
 * space for that, an exclusive connection needs none.
 */
const connect = (path: string, log: Log): DatabaseSync => {
  try {
    return connectWith(path, 'NORMAL')
  } catch (error) {
    if (!JOURNAL_INDEX_FAILURES.includes(sqliteErrorCode(error) ?? 0)) throw error
    log.warn('[OfflineCache] No space for the index of the journal, keeping it in memory')
    return connectWith(path, 'EXCLUSIVE')
  }
}

const connectWith = (path: string, lockingMode: 'NORMAL' | 'EXCLUSIVE'): DatabaseSync => {
  const connection = new DatabaseSync(path, { timeout: LOCK_WAIT_MS })
  try {
    connection.exec(`PRAGMA locking_mode = ${lockingMode}`)
    // Must come before the journal, or it has no effect on a new file. Only set when needed, since it writes
    // even where it changes nothing.
    if (readNumericPragma(connection, 'auto_vacuum') !== AUTO_VACUUM_INCREMENTAL)
      connection.exec('PRAGMA auto_vacuum = INCREMENTAL')
    connection.exec(PRAGMAS)
    return connection
  } catch (error) {
    connection.close()
    throw error
  }
}

/** Logs a failure of work that only tidies: it needs free space, and mail can be read without it. */
const tidyOrWarn = (what: string, log: Log, tidy: () => void): void => {
  try {
    tidy()
  } catch (error) {
    if (isDamage(error)) throw error
    log.warn(`[OfflineCache] open-time ${what} failed`, { reason: serializeError(error).message })
  }
}

/** Returns whether much of the file is unused afterwards. */
const bringUpToDate = (connection: DatabaseSync, path: string, log: Log): boolean => {
  const storedVersion = readNumericPragma(connection, 'user_version')
  if (storedVersion === SCHEMA_VERSION) {
    checkPresentFile(connection, log)
    return false
  }
  log.info('[OfflineCache] Schema migration', { from: storedVersion, to: SCHEMA_VERSION, mode: 'additive' })
  const hasFreeSpace = migrate(connection, storedVersion, log)
  completeSchema(connection, log)
  if (storedVersion === 0) rescueRows(connection, path, log)
  connection.exec(`PRAGMA user_version = ${SCHEMA_VERSION}`)
  return hasFreeSpace
}

/**
 * Checks a file of the present version. Writes nothing to a complete one, so that it opens on a full disk.
 */
const checkPresentFile = (connection: DatabaseSync, log: Log): void => {
  try {
    completeSchema(connection, log)
    probeTableDefinitions(connection)
  } catch (error) {
    if (sqliteErrorCode(error) !== SQLITE_ERROR) throw error
    throw new DamagedDefinitionsError(serializeError(error).message, { cause: error })
  }
}

const completeSchema = (connection: DatabaseSync, log: Log): void => {
  setOldTextIndexAside(connection)
  setOldQueueAside(connection)
  freeIndexNames(connection)
  connection.exec(SCHEMA_SQL)
  restoreStashedQueue(connection, log)
  addAccountColumns(connection)
}

const readNumericPragma = (connection: DatabaseSync, pragma: string): number =>
  Number(connection.prepare(`PRAGMA ${pragma}`).get()?.[pragma])

/** Keeps an index without recipients readable while the new one is filled in the background, row by row. */
const setOldTextIndexAside = (connection: DatabaseSync): void => {
  if (!hasTable(connection, 'email_fts') || columnsOf(connection, 'email_fts').includes('recipients')) return
  connection.exec('ALTER TABLE email_fts RENAME TO email_fts_legacy')
  beginRebuild(connection)
}

/**
 * Renames a queue's table that would refuse newer kinds of changes. Its rows return once the schema text has
 * created the new one.
 */
const setOldQueueAside = (connection: DatabaseSync): void => {
  const definition = connection.prepare(`SELECT sql FROM sqlite_schema WHERE name = 'op_queue'`).get()?.sql
  if (typeof definition !== 'string' || hasTable(connection, QUEUE_STASH)) return
  if (listOpTypes(() => true).every(opType => definition.includes(`'${opType}'`))) return
  connection.exec(`ALTER TABLE op_queue RENAME TO ${QUEUE_STASH}`)
}

/** Drops the indexes of the renamed table. The schema text would take them for those of the new queue. */
const freeIndexNames = (connection: DatabaseSync): void => {
  const indexes = connection
    .prepare(`SELECT name FROM sqlite_schema WHERE type = 'index' AND tbl_name = ? AND sql IS NOT NULL`)
    .all(QUEUE_STASH)
  for (const { name } of indexes) connection.exec(`DROP INDEX "${name}"`)
}

const restoreStashedQueue = (connection: DatabaseSync, log: Log): void => {
  if (!hasTable(connection, QUEUE_STASH)) return
  const stashed = connection.prepare(`SELECT count(*) AS rows FROM ${QUEUE_STASH}`).get()?.rows
  const copied = copyRows(connection, QUEUE_STASH, 'op_queue')
  connection.exec(`DROP TABLE ${QUEUE_STASH}`)
  log.info('[OfflineCache] v48→v49 op_queue rows restored', { copied, stashed })
}

const addAccountColumns = (connection: DatabaseSync): void => {
  const present = new Set(columnsOf(connection, 'accounts'))
  for (const column of LATER_ACCOUNT_COLUMNS) {
    const [name = ''] = column.split(' ')
    if (!present.has(name)) connection.exec(`ALTER TABLE accounts ADD COLUMN ${column}`)
  }
}

/** Compacts the file. Keeps the row ids of the messages, by which the text index finds them. */
const compact = (connection: DatabaseSync, log: Log): void => {
  const start = performance.now()
  const megabytes = () =>
    (
      (readNumericPragma(connection, 'page_count') * readNumericPragma(connection, 'page_size')) /
      2 ** 20
    ).toFixed(1)
  const before = megabytes()
  connection.exec('PRAGMA auto_vacuum = INCREMENTAL; VACUUM')
  const duration = Math.round(performance.now() - start)
  log.info('[OfflineCache] v27 post-migration VACUUM', {
    sizeBeforeMb: before,
    sizeAfterMb: megabytes(),
    durationMs: duration,
  })
}

const refreshFolderKinds = (connection: DatabaseSync, log: Log): void => {
  try {
    _backfillFolderKinds(connection, log)
  } catch (error) {
    log.warn('[OfflineCache] folder_kinds backfill failed', { reason: serializeError(error).message })
  }
}
