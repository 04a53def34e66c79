import type { DatabaseSync, StatementSync } from 'node:sqlite'
import type { Log } from '#shared/types/log.ts'
import type { Queries } from './queries.ts'

/** Returns the name by which log lines call a folder. */
export type FolderResolver = (accountId: string, folderId: string) => string | null | undefined

export type StoreTime = Readonly<{
  /** Epoch milliseconds. */
  now(): number
  /** Only goes forward, even when the system's clock is set back. */
  elapsedMs(): number
}>

/**
 * The context that all files of operations share. Connection, path, statements, memory and timers belong to
 * the file that is open at the moment and fail while none is: ask for them in each call and keep none.
 */
export type StoreContext = Queries &
  StoreTime &
  Readonly<{
    isOpen: boolean
    /** For use with `inTransaction`. */
    connection: DatabaseSync
    databasePath: string
    /**
     * Returns a statement that is prepared at its first use and kept, like those behind the queries. For a
     * write that is repeated in a loop.
     */
    statement(sql: string): StatementSync
    /**
     * Returns what operations remember about the open file. It is created at the first use and forgotten
     * when the file closes.
     */
    memory<Memory extends object>(create: () => Memory): Memory
    /** Runs the work between two calls, unless the file has closed. */
    later(delayMs: number, work: () => void): void
    log: Log
    /** Outside production, a mistake of a caller throws instead of only being logged. */
    isProduction: boolean
    /** Must be called after messages have been written and committed. */
    emailsWritten(): void
    /** For log lines. Undefined when nobody has set a resolver, and so always on the database thread. */
    folderName(accountId: string, folderId: string): string | undefined
  }>
