// Lets processes that need the same work take turns. They share its result as long as the files do not
// change.

import { createHash } from 'node:crypto'
import { globSync, mkdirSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as sleep } from 'node:timers/promises'

export type Result = Readonly<{ outcome: 'passed' | 'failed' | 'interrupted'; output: string }>

type Turn = Readonly<{
  /**
   * A SQLite file with the last result. A process has its turn while it locks this file, and the system
   * releases the lock when the process dies.
   */
  file: string
  readFingerprint: () => string
  work: () => Promise<Result>
}>

const SQLITE_BUSY = 5
const RETRY_MS = 100

export const runInTurn = async ({ file, readFingerprint, work }: Turn) => {
  const askedAt = Date.now()
  mkdirSync(dirname(file), { recursive: true })
  using database = new DatabaseSync(file)
  while (!tryLock(database)) await sleep(RETRY_MS)
  database.exec('CREATE TABLE IF NOT EXISTS result (fingerprint, outcome, output, finished_at)')

  const fingerprint = readFingerprint()
  // Only runs that were already waiting share a failure. Later ones try again, because the machine may have
  // caused it.
  const known = database
    .prepare(
      `SELECT outcome, output FROM result
       WHERE fingerprint = ? AND (outcome = 'passed' OR finished_at > ?)`,
    )
    .get(fingerprint, askedAt) as Result | undefined
  if (known) return { ...known, isReused: true }

  const result = await work()
  // A result is not stored if files have changed during the work.
  if (result.outcome !== 'interrupted' && readFingerprint() === fingerprint) {
    database.exec('DELETE FROM result')
    database
      .prepare('INSERT INTO result VALUES (?, ?, ?, ?)')
      .run(fingerprint, result.outcome, result.output, Date.now())
    database.exec('COMMIT')
  }
  return { ...result, isReused: false }
}

/** Returns a text that changes whenever one of the files is written, added, renamed or removed. */
export const fingerprintFiles = (folder: string, patterns: readonly string[]): string => {
  const hash = createHash('sha256')
  for (const path of globSync(patterns, { cwd: folder }).toSorted()) {
    const stats = statSync(join(folder, path), { bigint: true, throwIfNoEntry: false })
    if (stats?.isFile()) hash.update(`${path} ${stats.size} ${stats.mtimeNs} ${stats.ctimeNs}\n`)
  }
  return hash.digest('hex')
}

const tryLock = (database: DatabaseSync): boolean => {
  try {
    database.exec('BEGIN EXCLUSIVE')
    return true
  } catch (error) {
    if (error instanceof Error && 'errcode' in error && error.errcode === SQLITE_BUSY) return false
    throw error
  }
}
