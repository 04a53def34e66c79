// Stores a user's records in SQLite: one table of kind, key and JSON value. A write is on the disk when its
// call returns.

import { DatabaseSync } from 'node:sqlite'
import { messageOf } from '#shared/outside-values.ts'

/**
 * Ends the start because the stored data cannot be used. The message is one sentence for the person who
 * started the backend.
 */
export class UnusableData extends Error {
  /** The file or folder that cannot be used. */
  readonly place: string

  constructor(place: string, reason: string, cause: unknown) {
    super(`The local backend cannot use ${place} (${reason}) and has left it as it is.`, { cause })
    this.place = place
  }
}

const SCHEMA = `CREATE TABLE records (
  kind TEXT NOT NULL,
  key TEXT NOT NULL,
  value TEXT NOT NULL CHECK (json_valid(value)),
  PRIMARY KEY (kind, key)
) STRICT`

const BUSY_TIMEOUT_MS = 5000

export class RecordDatabase {
  readonly #database: DatabaseSync

  /** Opens the file, or a database in memory. A damaged or foreign file is never written to. */
  constructor(file = ':memory:') {
    this.#database = openChecked(file)
  }

  read(kind: string, key: string): unknown {
    const row = this.#database.prepare('SELECT value FROM records WHERE kind = ? AND key = ?').get(kind, key)
    return row && JSON.parse(String(row.value))
  }

  /** Returns all values of a kind in the order in which their keys were first written. */
  readAll(kind: string): unknown[] {
    const rows = this.#database.prepare('SELECT value FROM records WHERE kind = ? ORDER BY rowid').all(kind)
    return rows.map(row => JSON.parse(String(row.value)))
  }

  write(kind: string, key: string, value: unknown): void {
    this.#database
      .prepare('INSERT INTO records VALUES (?, ?, ?) ON CONFLICT DO UPDATE SET value = excluded.value')
      .run(kind, key, JSON.stringify(value))
  }

  /** Returns whether there was a record to delete. */
  delete(kind: string, key: string): boolean {
    return this.#database.prepare('DELETE FROM records WHERE kind = ? AND key = ?').run(kind, key).changes > 0
  }

  transaction<Result>(work: () => Result): Result {
    this.#database.exec('SAVEPOINT work')
    try {
      const result = work()
      this.#database.exec('RELEASE work')
      return result
    } catch (error) {
      // On a full disk SQLite has rolled back by itself.
      if (this.#database.isTransaction) this.#database.exec('ROLLBACK TO work; RELEASE work')
      throw error
    }
  }

  close(): void {
    if (this.#database.isOpen) this.#database.close()
  }
}

const openChecked = (file: string): DatabaseSync => {
  const database = new DatabaseSync(file, { open: false, timeout: BUSY_TIMEOUT_MS })
  try {
    database.open()
    if (database.prepare('PRAGMA integrity_check(1)').get()?.integrity_check !== 'ok')
      throw new Error('it is damaged')
    if (!database.prepare('SELECT 1 FROM sqlite_schema').get()) database.exec(SCHEMA)
    // This throws for the database of another program.
    database.prepare('SELECT kind, key, value FROM records')
    database.exec('PRAGMA synchronous = FULL; PRAGMA secure_delete = ON')
    return database
  } catch (error) {
    if (database.isOpen) database.close()
    throw new UnusableData(file, messageOf(error), error)
  }
}
