// The mail store: owns a user's mail database, and knows which file is open. Its operations are in files by
// subject, which `operations.ts` lists.

import { mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import { userFolderName } from '#shared/config/user-files.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import { serializeError } from '../serialize-error.ts'
import type { FileStore, StoreSurroundings } from '../stores.ts'
import { createQueries } from './core/queries.ts'
import { OFFLINE_STORAGE_CONFIG } from './core/storage-config.ts'
import type { FolderResolver, StoreContext, StoreTime } from './core/store-context.ts'
import { emptyJournal } from './file/checkpoint.ts'
import {
  damagedCopyOf,
  hasDamagedPages,
  isDamage,
  moveDatabaseAside,
  removeDatabase,
} from './file/damaged-file.ts'
import { watchFreeSpace } from './file/free-space.ts'
import { openDatabase } from './file/open-database.ts'
import { OpenFile } from './file/open-file.ts'
import { forgetSnoozeAnswer } from './folders/sync-state.ts'
import { createOperations } from './operations.ts'
import { backfillContactsIfNeeded } from './records/contacts.ts'
import { _scheduleFtsRebuild, renewOldEntries } from './search/full-text-index.ts'

/**
 * `performance.now` is wrapped because it needs its own object as `this`.
 */
const SYSTEM_TIME: StoreTime = { now: Date.now, elapsedMs: () => performance.now() }

/**
 * Has at most one file open, but a single context for its whole life. The context looks up the
 * open file at each use, so operations that were joined once follow every opening and closing.
 */
export class SQLiteStorage implements FileStore {
  readonly #surroundings: StoreSurroundings
  readonly context: StoreContext
  #file: OpenFile | undefined
  /** User and path outlive the connection: the same file can be opened again, or deleted. */
  #userId: string | undefined
  #path: string | undefined
  #folderResolver: FolderResolver | undefined
  /** Undefined until an operation has failed with an error that suggests damage. */
  #isDamaged: boolean | undefined

  constructor(surroundings: StoreSurroundings, time: StoreTime = SYSTEM_TIME) {
    this.#surroundings = surroundings
    // Needs the surroundings, so it comes after their assignment. No file has to be open yet.
    this.context = this.#createContext(time)
  }

  get handle(): DatabaseSync | null {
    return this.#file?.connection ?? null
  }

  /**
   * Without a name it takes the last user, or 'default' if there is none. Asking for the user
   * whose file is already open does nothing.
   */
  open(userId: string = this.#userId ?? 'default'): void {
    if (this.#file && userId === this.#userId) return
    // The old file is closed before the new path is prepared, so after a failure below no file is
    // open.
    this.close()
    const { baseDir, log } = this.#surroundings
    if (!baseDir) throw new Error('[OfflineCache] The main process has to name the base folder of the store')
    const path = join(baseDir, 'cache', userFolderName(userId), OFFLINE_STORAGE_CONFIG.dbFileName)
    mkdirSync(dirname(path), { recursive: true })
    // User and path are set only once the opening has succeeded. If it throws, they still name the
    // previous file.
    this.#file = new OpenFile(openDatabase(path, log), path)
    this.#userId = userId
    this.#path = path
    forgetSnoozeAnswer(log)
    log.info('[OfflineCache] Database opened', { userId: shortHash(userId) })
    // From here on the steps work through the context, which throws unless `#file` is set. A
    // failed renewal or backfill is only logged, and the mail stays usable.
    try {
      renewOldEntries(this.context)
    } catch (error) {
      this.#warn('text index renewal failed', error)
    }
    _scheduleFtsRebuild(this.context)
    watchFreeSpace(this.context)
    try {
      backfillContactsIfNeeded(this.context)
    } catch (error) {
      this.#warn('contacts backfill failed', error)
    }
  }

  close(): void {
    const file = this.#file
    // Comes first, so that the context refuses further work even if one of the next steps fails.
    this.#file = undefined
    try {
      // Needs the connection, so it has to run before the file is closed.
      if (file) emptyJournal(file.connection)
    } catch (error) {
      this.#warn('close-time wal_checkpoint failed', error)
    }
    file?.close()
    try {
      // Only after closing, when this store no longer holds the file. The next opening then finds
      // the path free.
      if (file && this.#isDamaged) moveDatabaseAside(file.path)
    } catch (error) {
      this.#warn('Damaged database stays in its place', error)
    }
    // The verdict belongs to the file that was just closed. The next one has to be judged afresh.
    this.#isDamaged = undefined
  }

  /**
   * Returns true at most once per opened file, for the error that leads to the discovery. The
   * pages are examined only once, and a good result also stands until the file is closed. Nothing
   * is moved here: `close` does that.
   */
  checkForDamage(error: unknown): boolean {
    if (!this.#file || this.#isDamaged !== undefined || !isDamage(error)) return false
    this.#isDamaged = hasDamagedPages(this.#file.connection)
    return this.#isDamaged
  }

  deleteDatabase(): void {
    const path = this.#path
    // If the file was found damaged, this moves it aside, which is why both paths are removed
    // below.
    this.close()
    this.#path = undefined
    // A later `open` without a name starts with 'default' and not with the deleted user.
    this.#userId = undefined
    if (path === undefined) return
    try {
      // Deletes the damaged copy first, since the next opening would take rows out of it.
      removeDatabase(damagedCopyOf(path))
      removeDatabase(path)
    } catch (error) {
      this.#warn('Failed to delete database', error)
    }
  }

  setFolderResolver(resolver: FolderResolver | undefined): void {
    this.#folderResolver = resolver
  }

  #createContext(time: StoreTime): StoreContext {
    const { log, isProduction = true, emailsWritten } = this.#surroundings
    const file = (): OpenFile => {
      if (!this.#file) throw new Error('[OfflineCache] No database is open')
      return this.#file
    }
    // An arrow function, since `this` inside the getters below is the context and not the storage.
    const isOpen = (): boolean => this.#file !== undefined
    return {
      // Getters, so that the value is that of the moment. Spreading the context into another
      // object would freeze them, and would throw for `connection` while no file is open.
      get isOpen() {
        return isOpen()
      },
      get connection() {
        return file().connection
      },
      get databasePath() {
        return file().path
      },
      ...createQueries(sql => file().statement(sql)),
      statement: sql => file().statement(sql),
      // Memory and timers belong to the open file and do not pass to the next one.
      memory: create => file().memory(create),
      later: (delayMs, work) => file().later(delayMs, work),
      log,
      isProduction,
      ...time,
      emailsWritten,
      // Looks up the resolver at each call, so it can be set or replaced after the context was
      // made. A missing resolver and a null name both give undefined.
      folderName: (accountId, folderId) => this.#folderResolver?.(accountId, folderId) ?? undefined,
    }
  }

  #warn(what: string, error: unknown): void {
    this.#surroundings.log.warn(`[OfflineCache] ${what}`, { reason: serializeError(error).message })
  }
}

export const createMailStore = (surroundings: StoreSurroundings, time?: StoreTime) => {
  const storage = new SQLiteStorage(surroundings, time)
  // The operations become properties of the storage object itself. One that was called `open` or
  // `close` would hide the method of the class.
  return Object.assign(storage, createOperations(storage.context))
}

export type MailStore = ReturnType<typeof createMailStore>
