// The signatures that the server last listed for each user, so that the composer has them without a network.

import { existsSync, mkdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { scheduleDeferredJsonWrite } from '#main/foundation/deferred-json.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { userCacheDir } from '#main/foundation/user-cache-dir.ts'
import { recordOf, textOf } from '#shared/outside-values.ts'
import type { SignaturesPayload } from '#shared/types/signature.ts'
import { CACHE_FILENAME, CACHE_VERSION } from '../../tuning.ts'

type SignatureSnapshot = Readonly<{
  /** Epoch milliseconds. */
  fetchedAt: number
  payload: SignaturesPayload
}>

type CacheRecord = SignatureSnapshot & Readonly<{ version: number; userId: string }>

const TAG = '[SignatureCache]'

const log = getLogger('main')

export class SignatureCacheStore {
  readonly #userDataFolder: string
  #isLegacyFileSettled = false

  constructor(userDataFolder: string) {
    this.#userDataFolder = userDataFolder
  }

  /** Returns null also for a file that is damaged, of another version or of another user. */
  load(userId: string): SignatureSnapshot | null {
    this.#settleLegacyFile()
    const path = this.#pathOf(userId)
    if (!existsSync(path)) return null
    try {
      const record: unknown = JSON.parse(readFileSync(path, 'utf8'))
      if (!isCacheRecord(record)) log.warn(`${TAG} Cache shape invalid`, { path })
      else if (record.userId === userId) return { fetchedAt: record.fetchedAt, payload: record.payload }
      else log.info(`${TAG} Cache user mismatch`, { cached: record.userId, current: userId })
    } catch (error) {
      log.warn(`${TAG} Cache read failed`, { path, reason: error })
    }
    return null
  }

  /** Stores the signatures. Returns before the file is written, and never fails. */
  save(userId: string, payload: SignaturesPayload): void {
    this.#settleLegacyFile()
    const path = this.#pathOf(userId)
    const record: CacheRecord = { version: CACHE_VERSION, userId, fetchedAt: Date.now(), payload }
    try {
      scheduleDeferredJsonWrite(path, record, 'signature-cache')
      log.info(`${TAG} Cache saved`, { userId, signatures: payload.signatures.length })
    } catch (error) {
      log.warn(`${TAG} Cache write failed`, { path, reason: error })
    }
  }

  #pathOf(userId: string): string {
    return join(userCacheDir(this.#userDataFolder, userId), CACHE_FILENAME)
  }

  /**
   * Gives the single file of earlier versions to its user: they kept one for the user who was signed in last. After a
   * failure the next call tries again.
   */
  #settleLegacyFile(): void {
    if (this.#isLegacyFileSettled) return
    const legacyPath = join(this.#userDataFolder, CACHE_FILENAME)
    try {
      if (existsSync(legacyPath)) this.#moveToItsUser(legacyPath)
      this.#isLegacyFileSettled = true
    } catch (error) {
      log.warn(`${TAG} Legacy cache migration failed`, { path: legacyPath, reason: error })
    }
  }

  #moveToItsUser(legacyPath: string): void {
    const owner = readOwner(readFileSync(legacyPath, 'utf8'))
    const target = owner && this.#pathOf(owner)
    if (!target || existsSync(target)) {
      rmSync(legacyPath)
      log.info(`${TAG} Legacy cache removed`, { path: legacyPath })
      return
    }
    mkdirSync(dirname(target), { recursive: true })
    renameSync(legacyPath, target)
    log.info(`${TAG} Legacy cache migrated`, { path: target })
  }
}

const readOwner = (text: string): string | null => {
  try {
    const record: unknown = JSON.parse(text)
    return isCacheRecord(record) ? record.userId : null
  } catch {
    return null
  }
}

const isCacheRecord = (value: unknown): value is CacheRecord => {
  const { version, userId, fetchedAt, payload } = recordOf(value)
  const { signatures, defaultSignatureId, defaultSignaturePerAccount } = recordOf(payload)
  return (
    version === CACHE_VERSION &&
    textOf(userId) !== '' &&
    typeof fetchedAt === 'number' &&
    Array.isArray(signatures) &&
    (defaultSignatureId === null || typeof defaultSignatureId === 'string') &&
    typeof defaultSignaturePerAccount === 'object' &&
    defaultSignaturePerAccount !== null
  )
}
