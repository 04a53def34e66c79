// The bytes of downloaded attachments, one file each in the folder of the user who is signed in. After every failure
// the caller downloads the file again. Above the size limit, the least recently used files are deleted.

import { hash } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { mkdir, readdir, readFile, rename, rm, stat, utimes, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { getLogger } from '#main/foundation/logger.ts'
import { userCacheDir } from '#main/foundation/user-cache-dir.ts'
import { recordOf } from '#shared/outside-values.ts'
import { repeatWhileAsked } from '#shared/repeat-while-asked.ts'
import type { LogFacts } from '#shared/types/log.ts'
import type { ImapMessageMove } from '#shared/types/op-queue.ts'
import { MAX_TOTAL_BYTES } from '../../tuning.ts'

type AttachmentCacheOptions = Readonly<{
  /** The user data folder. */
  baseDir: string
  maxTotalBytes?: number
}>

type Entry = Readonly<{ path: string; size: number; usedAtMs: number }>

const TAG = '[AttachmentDiskCache]'
const ENTRY_SUFFIX = '.bin'
const TEMPORARY_MARK = '.tmp-'
const LONGEST_LOGGED_ID = 16

const log = getLogger('main')

export class AttachmentDiskCache {
  readonly #baseDir: string
  readonly #maxTotalBytes: number
  /** Null while nobody is signed in. */
  #folder: string | null = null
  /**
   * Names of the files that are being written now. A sweep takes every other temporary file for the leftover of a
   * crash.
   */
  readonly #inflightTmps = new Set<string>()
  #tmpSeq = 0
  readonly #sweepInTurn = repeatWhileAsked(async () => {
    if (!this.#folder) return
    await this.#sweep(this.#folder).catch(error => {
      if (!isMissing(error)) log.warn(`${TAG} sweep crashed`, error)
    })
  })

  constructor({ baseDir, maxTotalBytes = MAX_TOTAL_BYTES }: AttachmentCacheOptions) {
    this.#baseDir = baseDir
    this.#maxTotalBytes = maxTotalBytes
  }

  openForUser(userId: string): void {
    if (!userId) {
      log.warn(`${TAG} openForUser skipped reason:empty_user_id`)
      return
    }
    const folder = join(userCacheDir(this.#baseDir, userId), 'attachments')
    if (folder === this.#folder) return
    this.#folder = folder
    try {
      mkdirSync(folder, { recursive: true })
    } catch (error) {
      log.warn(`${TAG} mkdir failed`, { userId }, error)
      return
    }
    log.info(`${TAG} Opened`, { userId, dir: folder, capBytes: this.#maxTotalBytes })
    void this.#sweepInTurn()
  }

  /** Ends the use of the cache at a sign-out. The files stay for the user's next sign-in. */
  close(): void {
    this.#folder = null
  }

  async get(accountId: string, messageId: string, attachmentId: string): Promise<Uint8Array | null> {
    const path = this.#entryPath(accountId, messageId, attachmentId)
    if (!path) return null
    try {
      const bytes = await readFile(path)
      await markUsed(path)
      log.info(`${TAG} hit`, { ...describe(accountId, attachmentId), sizeBytes: bytes.byteLength })
      return bytes
    } catch (error) {
      if (!isMissing(error)) log.warn(`${TAG} read failed`, describe(accountId, attachmentId), error)
      return null
    }
  }

  /**
   * Returns the path of a cached attachment, for streaming. The file is complete, but a sweep may delete it before it
   * is opened.
   */
  async entryPathIfExists(
    accountId: string,
    messageId: string,
    attachmentId: string,
  ): Promise<string | null> {
    const path = this.#entryPath(accountId, messageId, attachmentId)
    if (!path) return null
    try {
      await stat(path)
      await markUsed(path)
      return path
    } catch (error) {
      if (!isMissing(error)) log.warn(`${TAG} stat failed`, describe(accountId, attachmentId), error)
      return null
    }
  }

  /** Stores an attachment. Never fails. */
  async put(accountId: string, messageId: string, attachmentId: string, bytes: Uint8Array): Promise<void> {
    const path = this.#entryPath(accountId, messageId, attachmentId)
    if (!path) return
    const temporary = `${path}${TEMPORARY_MARK}${process.pid}-${Date.now()}-${this.#tmpSeq++}`
    this.#inflightTmps.add(basename(temporary))
    try {
      // When the local cache was cleared, the folder is gone although the user is still signed in.
      await mkdir(dirname(path), { recursive: true })
      await writeFile(temporary, bytes)
      await rename(temporary, path)
      log.info(`${TAG} put`, { ...describe(accountId, attachmentId), sizeBytes: bytes.byteLength })
      void this.#sweepInTurn()
    } catch (error) {
      log.warn(`${TAG} write failed`, describe(accountId, attachmentId), error)
      await tryToDelete(temporary)
    } finally {
      this.#inflightTmps.delete(basename(temporary))
    }
  }

  /** Keeps an attachment for an IMAP message that has another id after a move. Never fails. */
  async follow(accountId: string, { oldId, newId }: ImapMessageMove, attachmentId: string): Promise<void> {
    const [from, to] = [oldId, newId].map(id => this.#entryPath(accountId, id, attachmentId))
    if (from && to) await Promise.allSettled([rename(from, to)])
  }

  async clear(): Promise<void> {
    const folder = this.#folder
    if (!folder) return
    try {
      const names = await readdir(folder)
      await Promise.all(names.map(name => tryToDelete(join(folder, name))))
      log.info(`${TAG} cleared`, { count: names.length })
    } catch (error) {
      if (!isMissing(error)) log.warn(`${TAG} clear failed`, error)
    }
  }

  /** The file is named by a digest, because ids run to hundreds of characters and may hold any. */
  #entryPath(accountId: string, messageId: string, attachmentId: string): string | null {
    const name = hash('sha256', `${accountId}|${messageId}|${attachmentId}`) + ENTRY_SUFFIX
    return this.#folder && join(this.#folder, name)
  }

  async #sweep(folder: string): Promise<void> {
    const entries: Entry[] = []
    for (const name of await readdir(folder)) {
      const path = join(folder, name)
      if (name.endsWith(ENTRY_SUFFIX)) {
        const status = await stat(path).catch(() => null)
        if (status) entries.push({ path, size: status.size, usedAtMs: status.mtimeMs })
      } else if (name.includes(TEMPORARY_MARK) && !this.#inflightTmps.has(name)) await tryToDelete(path)
    }
    await evictOldest(entries, this.#maxTotalBytes)
  }
}

const evictOldest = async (entries: readonly Entry[], maxTotalBytes: number): Promise<void> => {
  const totalBefore = entries.reduce((sum, { size }) => sum + size, 0)
  let total = totalBefore
  let evicted = 0
  let freedBytes = 0
  for (const { path, size } of entries.toSorted((one, other) => one.usedAtMs - other.usedAtMs)) {
    if (total <= maxTotalBytes) break
    // An entry that cannot be deleted counts too, so that no newer entry is deleted instead of it.
    total -= size
    if (!(await tryToDelete(path))) continue
    evicted++
    freedBytes += size
  }
  if (evicted === 0) return
  log.info(`${TAG} swept`, { evicted, freedBytes, totalBeforeBytes: totalBefore, totalAfterBytes: total })
}

/** Notes that an entry was used. After a failure the entry is only deleted earlier. */
const markUsed = async (path: string): Promise<void> => {
  const now = new Date()
  await Promise.allSettled([utimes(path, now, now)])
}

const tryToDelete = (path: string): Promise<boolean> =>
  rm(path).then(
    () => true,
    () => false,
  )

const isMissing = (error: unknown): boolean => recordOf(error).code === 'ENOENT'

const describe = (accountId: string, id: string): LogFacts => ({
  accountId,
  attachmentId: id.length > LONGEST_LOGGED_ID ? `${id.slice(0, 8)}…${id.slice(-4)}` : id,
})
