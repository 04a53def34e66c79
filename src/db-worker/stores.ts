import type { DatabaseSync } from 'node:sqlite'
import type { Log } from '#shared/types/log.ts'

/** The store that owns the user's file. All others are built on its connection. */
export type FileStore = Readonly<{
  /** Null while no file is open. */
  handle: DatabaseSync | null
  open(userId: string): void | Promise<void>
  close(): void | Promise<void>
  deleteDatabase(): void | Promise<void>
  /** Hears of each operation that has failed. True once, when the file has to be opened anew. */
  noticeDamage?(error: unknown): boolean
}>

export type StoreSurroundings = Readonly<{
  /** The application's user data folder. */
  baseDir: string
  log: Log
  /** Outside production a mistake of a caller fails where it is otherwise only logged. */
  isProduction?: boolean
  /** To be called after messages have been written and committed. */
  emailsWritten: () => void
}>

/** The first line opens the file; the others are built behind it, in this order. */
export type StoreTable<File extends FileStore = FileStore> = Readonly<{
  file: Readonly<{ name: string; build: (surroundings: StoreSurroundings) => File }>
  onConnection: readonly Readonly<{
    name: string
    build: (file: File, surroundings: StoreSurroundings) => object
  }>[]
}>
