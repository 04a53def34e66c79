// The passwords of the user's IMAP mailboxes. Only encrypted ones are stored: without a key they are in memory, and gone
// after a restart.

import { setTimeout as pause } from 'node:timers/promises'
import { messageOf } from '#shared/outside-values.ts'
import { keptRecords } from '../../store/kept.ts'
import type { Subject, UserStore } from '../../store/user-store.ts'
import type { PasswordKey } from './password-key.ts'

/** How a user's key is opened, which can ask them for the password of their keychain. Absent for a user without one. */
export const passwordKey: Subject<{ open?: (() => PasswordKey) | undefined }> = () => ({})

/** By account id, in base64. */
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
    void key?.ready.then(encryptWhatIsKnown)
    return key
  }
  store.onClose(() => {
    key?.close()
    key = undefined
  })

  const encryptWhatIsKnown = (): void => {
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
      // Another key than before. The user is asked for the password again.
      console.warn(`[Local backend] A stored password cannot be read: ${messageOf(error)}`)
      kept.delete(accountId)
      return undefined
    }
  }

  const find = (accountId: string): string | undefined => {
    const password = known.get(accountId) ?? decrypt(accountId)
    if (password !== undefined) known.set(accountId, password)
    // On a slow machine the keychain comes when nobody waits for it any more.
    encryptWhatIsKnown()
    return password
  }

  const prepare = async (): Promise<void> => {
    await Promise.race([openKey()?.ready, pause(KEY_LIMIT_MS, undefined, { ref: false })])
  }

  return {
    find,

    /** Before a new password arrives: with the key at hand, it is on the disk as soon as it is set. */
    prepare,

    /**
     * Before `isLost` is asked for the user: only with the key it shows that a stored password cannot be read any more. A
     * keychain that stays locked holds up only the first look.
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
      encryptWhatIsKnown()
    },

    /** Whether only the user can tell it. */
    isLost: (accountId: string): boolean =>
      find(accountId) === undefined && (kept.get(accountId) === undefined || !key?.isAwaited()),

    delete(accountId: string): void {
      known.delete(accountId)
      kept.delete(accountId)
    },
  }
}
