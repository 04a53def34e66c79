import type { DatabaseSync } from 'node:sqlite'
import type { StoreContext } from '../core/store-context.ts'

/**
 * Moves the journal into the main file without waiting for readers: while a diagnostic bundle is made, one
 * is there for minutes. What a reader holds up stays in the journal, which the bundle then includes.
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
  /** Makes a copy of the main file alone complete, unless somebody reads the file at that moment. */
  checkpoint(): void {
    emptyJournal(store.connection)
  },
})
