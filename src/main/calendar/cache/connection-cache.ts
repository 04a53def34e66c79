// Remembers for each user whether a calendar is connected, so that the calendar knows what to show first, also without
// a network.

import { existsSync, mkdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { scheduleDeferredJsonWrite } from '#main/foundation/deferred-json.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { userCacheDir } from '#main/foundation/user-cache-dir.ts'
import { errorNameOf, isRecord } from '#shared/outside-values.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import type { CalendarConnectionStatus } from '#shared/types/calendar-accounts.ts'

type StoredStatus = Readonly<{ fetchedAt: number; status: CalendarConnectionStatus }>
type CacheFile = StoredStatus & Readonly<{ version: number; userId: string }>

const FILE_NAME = 'calendar-connection-status.json'
const VERSION = 1

const log = getLogger('main')
const note = (level: 'info' | 'warn', words: string) => log[level](`[CalendarConnectionCache] ${words}`)

export class CalendarConnectionCacheStore {
  readonly #userDataFolder: string
  #isLegacyFileMoved = false

  constructor(userDataFolder: string) {
    this.#userDataFolder = userDataFolder
  }

  /** Null when nothing is stored for this user. A status never expires: it holds until the server sends another one. */
  load(userId: string): StoredStatus | null {
    this.#moveLegacyFile()
    const path = this.#pathOf(userId)
    if (!existsSync(path)) return null
    try {
      const stored = readCacheFile(path)
      if (!stored) {
        note('warn', `Cache shape invalid path:${this.#loggedPath(userId)}`)
        return null
      }
      if (stored.userId !== userId) {
        note('warn', `Cache user mismatch cached:${shortHash(stored.userId)} current:${shortHash(userId)}`)
        return null
      }
      return { fetchedAt: stored.fetchedAt, status: stored.status }
    } catch (error) {
      note('warn', `Cache read failed path:${this.#loggedPath(userId)} reason:${errorNameOf(error)}`)
      return null
    }
  }

  /** Returns before the file is written. */
  save(userId: string, status: CalendarConnectionStatus): void {
    this.#moveLegacyFile()
    const content: CacheFile = { version: VERSION, userId, fetchedAt: Date.now(), status }
    try {
      scheduleDeferredJsonWrite(this.#pathOf(userId), content, 'calendar-connection-cache')
      note('info', `Cache saved user_id:${shortHash(userId)} any_connected:${status.anyConnected}`)
    } catch (error) {
      note('warn', `Cache write failed path:${this.#loggedPath(userId)} reason:${errorNameOf(error)}`)
    }
  }

  /** Earlier versions had one file for all users. It becomes the file of its user, unless there is a newer one. */
  #moveLegacyFile(): void {
    if (this.#isLegacyFileMoved) return
    const legacyPath = join(this.#userDataFolder, FILE_NAME)
    try {
      if (existsSync(legacyPath)) this.#giveToItsUser(legacyPath)
      this.#isLegacyFileMoved = true
    } catch (error) {
      note('warn', `Legacy cache migration failed path:${legacyPath} reason:${errorNameOf(error)}`)
    }
  }

  #giveToItsUser(legacyPath: string): void {
    const stored = readIfWhole(legacyPath)
    const path = stored && this.#pathOf(stored.userId)
    if (!path || existsSync(path)) {
      rmSync(legacyPath, { force: true })
      note('info', `Legacy cache removed path:${legacyPath}`)
      return
    }
    mkdirSync(dirname(path), { recursive: true })
    renameSync(legacyPath, path)
    note('info', `Legacy cache migrated path:${this.#loggedPath(stored.userId)}`)
  }

  #pathOf(userId: string): string {
    return join(userCacheDir(this.#userDataFolder, userId), FILE_NAME)
  }

  /** The path with the user's folder as a hash, because its name can be the user's address. */
  #loggedPath(userId: string): string {
    return join(userCacheDir(this.#userDataFolder, shortHash(userId) ?? ''), FILE_NAME)
  }
}

/** Null when the file has another form. Throws when it cannot be read or is not JSON. */
const readCacheFile = (path: string): CacheFile | null => {
  const content: unknown = JSON.parse(readFileSync(path, 'utf8'))
  return isCacheFile(content) ? content : null
}

const readIfWhole = (path: string): CacheFile | null => {
  try {
    return readCacheFile(path)
  } catch (error) {
    if (error instanceof SyntaxError) return null
    throw error
  }
}

const isCacheFile = (content: unknown): content is CacheFile => {
  if (!isRecord(content) || !isRecord(content.status)) return false
  const { version, userId, fetchedAt, status } = content
  return (
    version === VERSION &&
    typeof userId === 'string' &&
    userId !== '' &&
    typeof fetchedAt === 'number' &&
    typeof status.anyConnected === 'boolean' &&
    isRecord(status.google) &&
    isRecord(status.outlook)
  )
}
