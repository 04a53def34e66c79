// Finds the files that go into a diagnostic bundle.

import { lstat, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { userFolderName } from '#shared/config/user-files.ts'
import { messageOf } from '#shared/outside-values.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import type { Log, LogFacts } from '#shared/types/log.ts'
import type { BundleEntry } from './bundle-records.ts'

export type DatedEntry = BundleEntry & Readonly<{ mtimeMs: number }>

type DatabaseChoice = Readonly<{ activeUserId: string | null; uploadId: string }>

const DATABASE_FILE = 'offline-mail.db'
const DATABASE_FILES = [DATABASE_FILE, `${DATABASE_FILE}-wal`, `${DATABASE_FILE}-shm`]
const MAX_CACHE_DB_FILE_BYTES = 2 ** 30
const MAX_CACHE_DB_TOTAL_BYTES = 1.5 * 2 ** 30

const ROTATED_LOG = /^(app|renderer|native)\.log\./

export const isLogFile = (name: string): boolean => /\.(log|txt)$/.test(name) || ROTATED_LOG.test(name)
export const isInstallerLog = (name: string): boolean => /\.(log|plist)$/.test(name)
export const isHangReport = (name: string): boolean => /\.(json|cpuprofile)$/.test(name)

/** Leaves out files that cannot be read: the rest may still show what went wrong. */
export const _collectLogFiles = async (
  folder: string,
  archivePrefix: string,
  isWanted: (name: string) => boolean = () => true,
): Promise<readonly DatedEntry[]> => {
  const names = await readdir(folder).catch(() => [])
  const found = names.filter(isWanted).map(async name => {
    const absolutePath = join(folder, name)
    const file = await lstat(absolutePath).catch(() => undefined)
    if (!file?.isFile() || file.size === 0) return []
    return [{ absolutePath, archiveName: archivePrefix + name, bytes: file.size, mtimeMs: file.mtimeMs }]
  })
  return (await Promise.all(found)).flat()
}

export const databaseFileOf = (cacheRootDir: string, userId: string): string =>
  join(cacheRootDir, userFolderName(userId), DATABASE_FILE)

/** Returns the database of the active user with its journal, or nothing. Never a file of anybody else. */
export const collectCacheDbFiles = async (
  cacheRootDir: string,
  log: Log,
  { activeUserId, uploadId }: DatabaseChoice,
): Promise<readonly BundleEntry[]> => {
  const logLine = (level: 'info' | 'warn', event: string, words: LogFacts): void =>
    log[level](`[BundleDatabase] ${event}`, { upload_id: uploadId, ...words })
  const giveUp = (event: string, words: LogFacts): readonly BundleEntry[] => {
    logLine('warn', event, words)
    return []
  }

  const root = await lstat(cacheRootDir).catch(() => undefined)
  if (!root) return []
  if (!activeUserId) return giveUp('skip scan', { reason: 'no_active_user', dir: cacheRootDir })
  const folderName = userFolderName(activeUserId)
  const user_id = shortHash(activeUserId) ?? '-'

  let folders: readonly string[]
  try {
    const inside = await readdir(cacheRootDir, { withFileTypes: true })
    folders = inside.filter(entry => entry.isDirectory()).map(({ name }) => name)
  } catch (error) {
    return giveUp('cache root readdir failed', { dir: cacheRootDir, reason: messageOf(error) })
  }
  for (const name of folders)
    if (name !== folderName) {
      const outline = await outlineFolder(join(cacheRootDir, name)).catch(() => undefined)
      // Logged as a hash: a folder is named after a user's id, which can be their address.
      if (outline) logLine('warn', 'orphan dir skipped', { dir: shortHash(name) ?? '-', ...outline })
    }
  if (!folders.includes(folderName)) return giveUp('active dir missing', { user_id })

  const archivePrefix = `cache/${folderName}/`
  let group: readonly BundleEntry[]
  try {
    group = await listGroup(join(cacheRootDir, folderName), archivePrefix)
  } catch (error) {
    return giveUp('active dir scan failed', { user_id, reason: messageOf(error) })
  }

  const groupBytes = sumBytes(group)
  const skip = (reason: string, words: LogFacts): readonly BundleEntry[] =>
    giveUp('skip db group', { group: DATABASE_FILE, reason, ...words })
  const tooLarge = group.find(({ bytes }) => bytes > MAX_CACHE_DB_FILE_BYTES)
  if (group.length > 0 && !group.some(({ archiveName }) => archiveName === archivePrefix + DATABASE_FILE))
    return skip('missing_db_member', { files: group.length, group_bytes: groupBytes })
  if (tooLarge)
    return skip('file_over_cap', {
      file: tooLarge.archiveName.slice(archivePrefix.length),
      file_bytes: tooLarge.bytes,
      cap: MAX_CACHE_DB_FILE_BYTES,
      group_bytes: groupBytes,
    })
  if (groupBytes > MAX_CACHE_DB_TOTAL_BYTES)
    return skip('group_over_budget', { group_bytes: groupBytes, cap: MAX_CACHE_DB_TOTAL_BYTES })
  logLine('info', 'scan done', { user_id, files: group.length, total_bytes: groupBytes })
  return group
}

export const sumBytes = (entries: readonly Readonly<{ bytes: number }>[]): number =>
  entries.reduce((sum, { bytes }) => sum + bytes, 0)

const listGroup = async (folder: string, archivePrefix: string): Promise<readonly BundleEntry[]> => {
  const names = new Set(await readdir(folder))
  const group: BundleEntry[] = []
  for (const name of DATABASE_FILES.filter(member => names.has(member))) {
    const absolutePath = join(folder, name)
    const file = await lstat(absolutePath)
    if (file.isFile()) group.push({ absolutePath, archiveName: archivePrefix + name, bytes: file.size })
  }
  return group
}

const outlineFolder = async (folder: string) => {
  const { mtime } = await lstat(folder)
  let bytes = 0
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true }))
    if (entry.isFile()) bytes += (await lstat(join(entry.parentPath, entry.name))).size
  return { bytes, mtime: mtime.toISOString() }
}
