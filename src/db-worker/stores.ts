import type { DatabaseSync } from 'node:sqlite'
import type { Log } from '#shared/types/log.ts'

/** The store that owns the user's file. All others are built on its connection. */
export type FileStore = Readonly<{
  /** Null while no file is open. */
  handle: DatabaseSync | null
  open(userId: string): void | Promise<void>
  close(): void | Promise<void>
  deleteDatabase(): void | Promise<void>
  /**
   * Called with the error of each failed operation. Returns true once, when the file must be opened again.
   */
  checkForDamage?(error: unknown): boolean
}>

export type StoreSurroundings = Readonly<{
  /** The application's folder for user data. */
  baseDir: string
  log: Log
  /** Outside production, a mistake of a caller throws instead of only being logged. */
  isProduction?: boolean
  /** Must be called after messages have been written and committed. */
  emailsWritten: () => void
}>

/**
 * The stores of the thread: `file` opens the user's file, and the others are then built on it, in this
 * order.
 */
export type StoreTable<File extends FileStore = FileStore> = Readonly<{
  file: Readonly<{ name: string; build: (surroundings: StoreSurroundings) => File }>
  onConnection: readonly Readonly<{
    name: string
    build: (file: File, surroundings: StoreSurroundings) => object
  }>[]
}>
