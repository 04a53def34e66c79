// A database that SQLite cannot read is put aside under one fixed name, and the user goes on with a fresh one.

import { existsSync, renameSync, rmSync } from 'node:fs'
import type { DatabaseSync } from 'node:sqlite'
import { sqliteErrorCode } from '../../sqlite-error-code.ts'

const SQLITE_CORRUPT = 11
const SQLITE_NOTADB = 26

/** A file of the present version whose tables are not those of that version. */
export class DamagedDefinitionsError extends Error {}

/** A locked file, a full disk or a missing right is no damage: the same file opens again later. */
export const isDamage = (error: unknown): boolean => {
  if (error instanceof DamagedDefinitionsError) return true
  const code = sqliteErrorCode(error) ?? 0
  return code === SQLITE_NOTADB || (code & 0xff) === SQLITE_CORRUPT
}

/**
 * Looks at every page of the tables and their indexes. Leaves out whether the text index fits its mail, which would take
 * minutes.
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

/** What SQLite writes beside a database. */
const COMPANIONS = ['-wal', '-shm'] as const

export const removeDatabase = (path: string): void => {
  for (const ending of ['', ...COMPANIONS]) rmSync(`${path}${ending}`, { force: true })
}

export const putAside = (path: string): void => {
  const copy = damagedCopyOf(path)
  removeDatabase(copy)
  renameSync(path, copy)
  finishPuttingAside(path)
}

/** Before a fresh file is made: SQLite would delete the companions of the old one, or take them for its own. */
export const finishPuttingAside = (path: string): void => {
  const copy = damagedCopyOf(path)
  if (existsSync(path) || !existsSync(copy)) return
  for (const ending of COMPANIONS) {
    if (existsSync(`${path}${ending}`)) renameSync(`${path}${ending}`, `${copy}${ending}`)
  }
}
