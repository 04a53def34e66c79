// Moves a database that SQLite cannot read aside, under one fixed name, so that the user can go on with a
// fresh one.

import { existsSync, renameSync, rmSync } from 'node:fs'
import type { DatabaseSync } from 'node:sqlite'
import { sqliteErrorCode } from '../../sqlite-error-code.ts'

const SQLITE_CORRUPT = 11
const SQLITE_NOTADB = 26

/** Thrown for a file of the present version whose tables are not those of that version. */
export class DamagedDefinitionsError extends Error {}

/**
 * Whether an error means that the file is damaged. A locked file, a full disk or a missing permission is no
 * damage: the same file can be opened later.
 */
export const isDamage = (error: unknown): boolean => {
  if (error instanceof DamagedDefinitionsError) return true
  const code = sqliteErrorCode(error) ?? 0
  return code === SQLITE_NOTADB || (code & 0xff) === SQLITE_CORRUPT
}

/**
 * Checks every page of the tables and their indexes. Does not compare the text index with its mail, which
 * would take minutes.
 */
export const hasDamagedPages = (connection: DatabaseSync): boolean => {
  try {
    const findDamage = `SELECT 1 FROM sqlite_schema, pragma_quick_check(name)
      WHERE type = 'table' AND rootpage > 0 AND quick_check <> 'ok'`
    return connection.prepare(findDamage).get() !== undefined
  } catch (error) {
    return isDamage(error)
  }
}

export const damagedCopyOf = (path: string): string => path.replace(/\.db$/, '.damaged.db')

/** Endings of the files that SQLite writes beside a database. */
const COMPANIONS = ['-wal', '-shm'] as const

export const removeDatabase = (path: string): void => {
  for (const ending of ['', ...COMPANIONS]) rmSync(`${path}${ending}`, { force: true })
}

export const moveDatabaseAside = (path: string): void => {
  const copy = damagedCopyOf(path)
  removeDatabase(copy)
  renameSync(path, copy)
  finishMovingAside(path)
}

/**
 * Moves the companions of the old file too. Must run before a fresh file is created: SQLite would delete
 * them, or take them for its own.
 */
export const finishMovingAside = (path: string): void => {
  const copy = damagedCopyOf(path)
  if (existsSync(path) || !existsSync(copy)) return
  for (const ending of COMPANIONS) {
    if (existsSync(`${path}${ending}`)) renameSync(`${path}${ending}`, `${copy}${ending}`)
  }
}
