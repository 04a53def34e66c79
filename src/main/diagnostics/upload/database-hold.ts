// Keeps a database file unchanged while it is copied, although mail is still being written: as long as a reader is in
// the middle of a transaction, nothing that is written later moves from the journal into the file.

import { spawn } from 'node:child_process'
import { DatabaseSync } from 'node:sqlite'
import { Readable } from 'node:stream'

export type DatabaseHold = Disposable &
  Readonly<{
    /**
     * False when the file is complete without its journal. The next change then overwrites the journal from its
     * beginning, and a copy taken at that moment would put old pages over newer ones.
     */
    needsJournal: boolean
  }>

export const holdDatabase = (path: string): DatabaseHold => {
  const reader = new DatabaseSync(path, { readOnly: true })
  try {
    // The transaction begins with its first read.
    reader.exec('BEGIN; SELECT count(*) FROM sqlite_schema')
    return { needsJournal: !isJournalSpent(path), [Symbol.dispose]: () => reader.close() }
  } catch (error) {
    reader.close()
    throw error
  }
}

const isJournalSpent = (path: string): boolean => {
  using visitor = new DatabaseSync(path, { readOnly: true })
  const journal = visitor.prepare('PRAGMA wal_checkpoint(NOOP)').get()
  return journal?.log === journal?.checkpointed
}

const READER = `
const [path, bytes] = process.argv.slice(1)
require('node:fs').createReadStream(path, { end: Number(bytes) - 1 }).pipe(process.stdout)`

/**
 * Reads the file in another process. Closing it in this one would end all locks that this process has on it, also those
 * of the open database, and another program could then damage it.
 */
export const readDatabaseFile = (path: string, bytes: number, signal: AbortSignal): Readable =>
  Readable.from(readInChild(path, bytes, signal), { objectMode: false })

async function* readInChild(path: string, bytes: number, signal: AbortSignal): AsyncGenerator<Buffer> {
  if (bytes === 0) return
  const child = spawn(process.execPath, ['-e', READER, path, String(bytes)], {
    stdio: ['ignore', 'pipe', 'ignore'],
    signal,
  })
  const ended = new Promise<unknown>(resolve => child.once('error', resolve).once('close', resolve))
  try {
    yield* child.stdout
    const outcome = await ended
    if (outcome !== 0) throw new Error('The database could not be read', { cause: outcome })
  } finally {
    child.kill()
  }
}
