import type { DatabaseSync } from 'node:sqlite'

const OUTERMOST = { begin: 'BEGIN IMMEDIATE', commit: 'COMMIT', undo: 'ROLLBACK' }
const NESTED = {
  begin: 'SAVEPOINT nested',
  commit: 'RELEASE nested',
  undo: 'ROLLBACK TO nested; RELEASE nested',
}

type Reader = Readonly<{ connection: DatabaseSync; run(sql: string): unknown }>

/** Runs several reads that all see one state of the file, and locks it for them only once. */
export const inReadTransaction = <Result>({ connection, run }: Reader, work: () => Result): Result => {
  if (connection.isTransaction) return work()
  run('BEGIN')
  try {
    return work()
  } finally {
    if (connection.isTransaction) run('COMMIT')
  }
}

/**
 * Writes all of the work or nothing. Inside another transaction a failure undoes only the inner work, and
 * the caller may go on. The work must be synchronous: whatever it does after a pause is outside.
 */
export const inTransaction = <Result>(connection: DatabaseSync, work: () => Result): Result => {
  const { begin, commit, undo } = connection.isTransaction ? NESTED : OUTERMOST
  connection.exec(begin)
  try {
    const result = work()
    connection.exec(commit)
    return result
  } catch (error) {
    // A full disk and similar failures have already ended the whole transaction.
    if (connection.isTransaction) connection.exec(undo)
    throw error
  }
}
