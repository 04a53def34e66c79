import type { DatabaseSync, StatementSync } from 'node:sqlite'
import type { Log } from '#shared/types/log.ts'
import type { Queries } from './queries.ts'

/** The name by which log lines call a folder. */
export type FolderResolver = (accountId: string, folderId: string) => string | null | undefined

export type StoreTime = Readonly<{
  /** Milliseconds since the epoch. */
  now(): number
  /** Only goes forward, also when the system's clock is set back. */
  elapsedMs(): number
}>

/**
 * What every file of operations receives. Connection, path, statements, memory and timers belong to the file that is open
 * at the moment and fail while none is: ask for them in each call and keep none.
 */
export type StoreContext = Queries &
  StoreTime &
  Readonly<{
    isOpen: boolean
    /** For `inTransaction`. */
    connection: DatabaseSync
    databasePath: string
    /** Prepared at its first use and kept, like those behind the queries. For a write that is repeated in a loop. */
    statement(sql: string): StatementSync
    /** What operations remember of the open file: made at the first use and forgotten when the file closes. */
    memory<Memory extends object>(create: () => Memory): Memory
    /** Runs between two calls, unless the file has closed. */
    later(delayMs: number, work: () => void): void
    log: Log
    /** Outside production a mistake of a caller fails where it is otherwise only logged. */
    isProduction: boolean
    /** To be called after messages have been written and committed. */
    emailsWritten(): void
    /** For log lines. Undefined when nobody has installed a resolver, and so always on the database thread. */
    folderName(accountId: string, folderId: string): string | undefined
  }>
