import type { DatabaseSync } from 'node:sqlite'
import type { StoreContext } from '../core/store-context.ts'

/**
 * Moves the journal into the main file, and waits for no reader: while a diagnostic bundle is made, one is there for
 * minutes. What it holds up stays in the journal, which the bundle then encloses.
 */
export const emptyJournal = (connection: DatabaseSync): void => {
  const usual = connection.prepare('PRAGMA busy_timeout').get()
  connection.exec('PRAGMA busy_timeout = 0')
  try {
    connection.exec('PRAGMA wal_checkpoint(TRUNCATE)')
  } finally {
    connection.exec(`PRAGMA busy_timeout = ${Number(usual?.timeout)}`)
  }
}

export const checkpoint = (store: StoreContext) => ({
  /** Afterwards a copy of the main file alone is complete, unless somebody reads it at that moment. */
  checkpoint(): void {
    emptyJournal(store.connection)
  },
})
