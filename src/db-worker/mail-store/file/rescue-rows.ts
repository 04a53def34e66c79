// Rescues from a damaged database what only this device had, as far as it can be read: waiting changes,
// unsaved drafts, and the local mail of IMAP accounts. Servers give back nearly everything else.

import { existsSync } from 'node:fs'
import { DatabaseSync, type SQLInputValue, type SQLOutputValue } from 'node:sqlite'
import type { Log } from '#shared/types/log.ts'
import { sqliteErrorCode } from '../../sqlite-error-code.ts'
import { IS_LOCAL_IMAP_ROW } from '../core/query-conditions.ts'
import { buildInsertion } from '../core/tables.ts'
import { fillTextIndex } from '../search/fill-text-index.ts'
import { damagedCopyOf, isDamage } from './damaged-file.ts'

type Row = Readonly<Record<string, SQLOutputValue>>

/**
 * Must run in the transaction that completes the fresh file, so that it happens completely and only once,
 * even after a crash.
 */
export const rescueRows = (connection: DatabaseSync, path: string, log: Log): void => {
  const copy = damagedCopyOf(path)
  if (!existsSync(copy)) return
  const damaged = openDamaged(copy)
  const rescue = (table: string, condition?: string, ...values: readonly SQLInputValue[]): number =>
    insertRows(connection, table, readableRows(damaged, table, condition, values))
  const idsIn = (table: string, column: string): string =>
    JSON.stringify(
      connection
        .prepare(`SELECT ${column} AS id FROM ${table}`)
        .all()
        .map(row => row.id),
    )
  const listed = 'IN (SELECT value FROM json_each(?))'
  try {
    const operations = rescue('op_queue')
    const drafts = rescue('draft_pending')
    const messages = rescue(
      'emails',
      `draft_state IS NOT NULL OR ${IS_LOCAL_IMAP_ROW} OR id ${listed}`,
      idsIn('draft_pending', 'email_id'),
    )
    const rescued = idsIn('emails', 'id')
    rescue('email_bodies', `email_id ${listed}`, rescued)
    rescue('email_folders', `email_id ${listed}`, rescued)
    connection.exec('UPDATE emails SET has_full_body = 0 WHERE id NOT IN (SELECT email_id FROM email_bodies)')
    fillTextIndex(connection)
    log.warn('[OfflineCache] Damaged database put aside', { operations, drafts, messages })
  } finally {
    damaged.close()
  }
}

/**
 * Opens the damaged copy. Where the end of the file is missing, SQLite reads it only with a writable schema.
 */
const openDamaged = (path: string): DatabaseSync => {
  const damaged = new DatabaseSync(path, { readBigInts: true, defensive: false })
  damaged.exec('PRAGMA writable_schema = ON')
  return damaged
}

const SQLITE_ERROR = 1
const SQLITE_IOERR = 10

/**
 * Whether reading can go on despite an error: damage, a table or column that the old version did not have,
 * or a bad spot of the disk.
 */
const isUnreadable = (error: unknown): boolean => {
  const kind = (sqliteErrorCode(error) ?? 0) & 0xff
  return isDamage(error) || kind === SQLITE_ERROR || kind === SQLITE_IOERR
}

/** Reads rows from the front up to the damage, then from the back down to it. */
const readableRows = (
  damaged: DatabaseSync,
  table: string,
  condition = 'TRUE',
  values: readonly SQLInputValue[] = [],
): readonly Row[] => {
  const found = new Map<SQLOutputValue | undefined, Row>()
  for (const order of ['ASC', 'DESC']) {
    try {
      const query = `SELECT rowid AS position, * FROM ${table} NOT INDEXED WHERE ${condition} ORDER BY rowid ${order}`
      for (const row of damaged.prepare(query).iterate(...values)) found.set(row.position, row)
      break
    } catch (error) {
      if (!isUnreadable(error)) throw error
    }
  }
  return [...found.values()].sort((one, other) => Number(one.position) - Number(other.position))
}

const insertRows = (connection: DatabaseSync, table: string, rows: readonly Row[]): number => {
  const { columns, sql } = buildInsertion(connection, table, Object.keys(rows[0] ?? {}), () => '?')
  if (columns.length === 0) return 0
  const insert = connection.prepare(sql)
  const written = rows.map(row => insert.run(...columns.map(column => row[column] ?? null)).changes)
  return written.reduce<number>((sum, changes) => sum + Number(changes), 0)
}
