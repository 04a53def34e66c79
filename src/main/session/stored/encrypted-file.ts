import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { getLogger } from '#main/foundation/logger.ts'
import { syncFolderNow } from '#main/foundation/sync-folder.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import type { Keychain } from '#platform/keychain/keychain.ts'

type Cipher = Pick<Keychain, 'isAvailable' | 'encrypt' | 'decrypt'>

const log = getLogger('main')

/**
 * Stores one small secret text in an encrypted file. Nothing here throws: if a secret cannot be stored, the caller
 * keeps it in memory.
 */
export class KeychainStorage {
  readonly #path: string
  readonly #cipher: Cipher

  constructor(path: string, cipher: Cipher) {
    this.#path = path
    this.#cipher = cipher
  }

  /** Returns whether the text was stored. */
  save(text: string): boolean {
    if (!this.#cipher.isAvailable()) {
      log.warn('[KeychainStorage] No encryption available, the value stays in memory only')
      return false
    }
    try {
      mkdirSync(dirname(this.#path), { recursive: true })
      const temporaryPath = `${this.#path}.tmp`
      writeFileSync(temporaryPath, this.#cipher.encrypt(text), { mode: 0o600, flush: true })
      renameSync(temporaryPath, this.#path)
      syncFolderNow(dirname(this.#path))
      log.info('[KeychainStorage] Saved', { bytes: text.length })
      return true
    } catch (error) {
      reportFailure('save', 'Save failed', error)
      return false
    }
  }

  /** A file that cannot be read is kept, because the right key may be there at another start. */
  load(): string | undefined {
    if (!this.exists() || !this.#cipher.isAvailable()) return undefined
    try {
      const text = this.#cipher.decrypt(readFileSync(this.#path))
      log.info('[KeychainStorage] Loaded', { bytes: text.length })
      return text
    } catch (error) {
      reportFailure('load', 'Load failed (corrupt?)', error)
      return undefined
    }
  }

  delete(): void {
    if (!this.exists()) return
    try {
      rmSync(this.#path)
      log.info('[KeychainStorage] Deleted')
    } catch (error) {
      reportFailure('delete', 'Delete failed', error)
    }
  }

  exists(): boolean {
    return existsSync(this.#path)
  }
}

const reportFailure = (operation: 'save' | 'load' | 'delete', words: string, error: unknown): void => {
  log.error(`[KeychainStorage] ${words}`, error)
  trackEvent('error_keychain_failed', { operation, error: String(error).slice(0, 200) })
}
