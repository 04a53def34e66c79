// The passwords of the user's IMAP mailboxes. They are only stored encrypted. Without a key they are in
// memory, and lost after a restart.

import { setTimeout as pause } from 'node:timers/promises'
import { messageOf } from '#shared/outside-values.ts'
import { keptRecords } from '../../store/kept.ts'
import type { Subject, UserStore } from '../../store/user-store.ts'
import type { PasswordKey } from './password-key.ts'

/**
 * Opens the user's key, which may ask for the password of the keychain. Undefined for a user without a key.
 */
export const passwordKey: Subject<{ open?: (() => PasswordKey) | undefined }> = () => ({})

/** The encrypted passwords in base64, by account id. */
const encryptedPasswords = keptRecords<string>('imap-password')

const KEY_LIMIT_MS = 3000

export const imapPasswords = (store: UserStore) => {
  const kept = store.of(encryptedPasswords)
  const known = new Map<string, string>()
  let key: PasswordKey | undefined
  let firstLook: Promise<void> | undefined

  const openKey = (): PasswordKey | undefined => {
    if (key) return key
    key = store.of(passwordKey).open?.()
    void key?.ready.then(encryptKnownPasswords)
    return key
  }
  store.onClose(() => {
    key?.close()
    key = undefined
  })

  const encryptKnownPasswords = (): void => {
    if (!key?.isAvailable()) return
    for (const [accountId, password] of known)
      if (kept.get(accountId) === undefined)
        kept.set(accountId, Buffer.from(key.encrypt(password)).toString('base64'))
  }

  const decrypt = (accountId: string): string | undefined => {
    const encrypted = kept.get(accountId)
    if (encrypted === undefined || !openKey()?.isAvailable()) return undefined
    try {
      return key?.decrypt(Buffer.from(encrypted, 'base64'))
    } catch (error) {
      // The key is a different one than before, so the user has to enter the password again.
      console.warn(`[Local backend] A stored password cannot be read: ${messageOf(error)}`)
      kept.delete(accountId)
      return undefined
    }
  }

  const find = (accountId: string): string | undefined => {
    const password = known.get(accountId) ?? decrypt(accountId)
    if (password !== undefined) known.set(accountId, password)
    // On a slow machine the keychain may become available after we have stopped waiting for it.
    encryptKnownPasswords()
    return password
  }

  const prepare = async (): Promise<void> => {
    await Promise.race([openKey()?.ready, pause(KEY_LIMIT_MS, undefined, { ref: false })])
  }

  return {
    find,

    /** Opens the key before a new password is set, so that the password is stored at once. */
    prepare,

    /**
     * Opens the key if there are stored passwords. Call it before `isLost`, which needs the key to notice
     * that a password can no longer be read. Only the first call waits for a locked keychain.
     */
    async prepareStored(): Promise<void> {
      if (kept.all().length === 0) return
      firstLook ??= prepare()
      await firstLook
    },

    set(accountId: string, password: string): void {
      known.set(accountId, password)
      kept.delete(accountId)
      openKey()
      encryptKnownPasswords()
    },

    /** Whether the password is gone, so that the user has to enter it again. */
    isLost: (accountId: string): boolean =>
      find(accountId) === undefined && (kept.get(accountId) === undefined || !key?.isAwaited()),

    delete(accountId: string): void {
      known.delete(accountId)
      kept.delete(accountId)
    },
  }
}
