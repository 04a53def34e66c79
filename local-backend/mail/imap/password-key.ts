// Opens the key that encrypts stored mailbox passwords. The key is only in the system's keychain.

import { setTimeout as pause } from 'node:timers/promises'
import type { Keychain } from '#platform/keychain/keychain.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { Log } from '#shared/types/log.ts'

export type PasswordKey = Pick<Keychain, 'isAvailable' | 'encrypt' | 'decrypt' | 'close'> &
  Readonly<{
    /** Settles when the key is available, or when it is clear that there will be none. */
    ready: Promise<void>
    /** Whether the key may still become available, as while the keychain is locked. */
    isAwaited(): boolean
  }>

const LOOK_AGAIN_MS = 5000

// The application logs the same about the same keychain.
const NO_LOG: Log = { debug: () => {}, info: () => {}, warn: () => {}, error: () => {} }

/** Opens the key of a data folder. Each folder has one of its own. */
export const openPasswordKey = (dataFolder: string): PasswordKey => {
  const end = new AbortController()
  let keychain: Keychain | undefined
  let isAwaited = true

  const open = async (): Promise<void> => {
    const { askWhetherLocked, openKeychain } = await import('#platform/keychain/keychain.ts')
    const { openMessageBus } = await import('#platform/system/message-bus.ts')
    if (end.signal.aborted) return
    const sessionBus = openMessageBus('session')
    end.signal.addEventListener('abort', () => sessionBus.close())
    const isLocked = async () => !end.signal.aborted && (await askWhetherLocked(sessionBus)) === true
    do {
      const wasLocked = await isLocked()
      keychain = openKeychain({ userDataFolder: dataFolder, sessionBus, log: NO_LOG })
      await keychain.ready
      // The keychain may have been unlocked right after this attempt.
      if (keychain.isAvailable() || !(wasLocked || (await isLocked()))) return
      // The user has closed the password prompt, but may still unlock the keychain for another program.
      while (await isLocked()) await pause(LOOK_AGAIN_MS, undefined, { ref: false })
    } while (!end.signal.aborted)
  }

  const ready = open()
    .catch(error => console.error(`[Local backend] The keychain has failed: ${messageOf(error)}`))
    .finally(() => {
      isAwaited = false
    })
  const openKeychainOrThrow = (): Keychain => {
    if (!keychain) throw new Error('The keychain is not open')
    return keychain
  }
  return {
    ready,
    isAwaited: () => isAwaited,
    isAvailable: () => keychain?.isAvailable() ?? false,
    encrypt: text => openKeychainOrThrow().encrypt(text),
    decrypt: bytes => openKeychainOrThrow().decrypt(bytes),
    close() {
      end.abort()
      keychain?.close()
    },
  }
}
