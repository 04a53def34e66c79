/*
 * Checks what survives a restart of the backend for the password of an IMAP mailbox. A restart is
 * played by closing one `Users` and opening another on the same folder, so what was only in memory
 * is gone and only the store file remains. Fake keys stand for the states of the keychain, and the
 * tests compare the password found afterwards with whether the user must sign in again.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { testKeychain } from '#tests/support/test-keychain.ts'
import { Users } from '../../users.ts'
import { needsSignIn, removeAccount } from '../accounts.ts'
import { imapAccounts } from './imap-accounts.ts'
import { imapPasswords } from './imap-passwords.ts'
import type { PasswordKey } from './password-key.ts'

const SERVER = { host: 'mail.example', port: 993, tls: 'implicit' } as const
const PASSWORD = 'correct horse'
const LOGIN = { address: 'ann@mail.example', username: 'ann', imap: SERVER, smtp: SERVER, password: PASSWORD }

const OPEN: PasswordKey = { ...testKeychain, isAwaited: () => false, close: () => {} }
/**
 * Not available but awaited: a stored password stays unknown without counting as lost. `MISSING`
 * differs only in `isAwaited`, and that alone makes the same stored password count as lost.
 */
const LOCKED: PasswordKey = { ...OPEN, isAvailable: () => false, isAwaited: () => true }
const MISSING: PasswordKey = { ...LOCKED, isAwaited: () => false }
/**
 * The failing `decrypt` makes `imapPasswords` delete the stored record, so the password is lost
 * although the key is available.
 */
const OF_ANOTHER_KEYCHAIN: PasswordKey = {
  ...OPEN,
  decrypt: () => {
    throw new Error('another key')
  },
}

/**
 * Close the first result before opening the same folder again, as a restart would.
 */
const openOwn = (dataFolder: string, key: PasswordKey) => {
  const users = new Users({ dataFolder, openPasswordKey: () => key })
  afterUse(() => users.close())
  if (!users.own) throw new Error('No own user on this system')
  return { own: users.own, accounts: users.own.of(imapAccounts), close: () => users.close() }
}

test.for<[string, PasswordKey, PasswordKey, string | undefined, boolean]>([
  ['with the same keychain it is known', OPEN, OPEN, PASSWORD, false],
  ['while the keychain is locked it is unknown, and nobody is asked', OPEN, LOCKED, undefined, false],
  ['when the keychain has gone, the user is asked', OPEN, MISSING, undefined, true],
  ['with another key the user is asked', OPEN, OF_ANOTHER_KEYCHAIN, undefined, true],
  ['when there was no keychain, the user is asked', MISSING, OPEN, undefined, true],
])('after a restart, %s', ([, before, after, password, isAsked]) => {
  const folder = temporaryFolder()
  const first = openOwn(folder, before)
  const { accountId } = first.accounts.put(LOGIN)
  // This holds in each row, even without a keychain, because `put` also keeps the password in
  // memory.
  expect([first.accounts.passwordOf(accountId), needsSignIn(first.own, { accountId })]).toEqual([
    PASSWORD,
    false,
  ])
  first.close()
  expect(readFileSync(join(folder, 'store.sqlite')).includes(PASSWORD)).toBe(false)
  const { own, accounts } = openOwn(folder, after)
  expect([accounts.passwordOf(accountId), needsSignIn(own, { accountId })]).toEqual([password, isAsked])
})

test('a password that was entered before the keychain was available is stored later', async () => {
  const folder = temporaryFolder()
  let isThere = false
  const first = openOwn(folder, { ...OPEN, isAvailable: () => isThere })
  const { accountId } = first.accounts.put(LOGIN)
  // Lets the attempt that waits for `ready` run while the key is still unavailable, so it stores
  // nothing. Only a later lookup can then encrypt the password.
  await OPEN.ready
  isThere = true
  expect(needsSignIn(first.own, { accountId })).toBe(false)
  first.close()
  expect(openOwn(folder, OPEN).accounts.passwordOf(accountId)).toBe(PASSWORD)
})

test('a keychain that stays locked delays only the first list of mailboxes', async () => {
  const folder = temporaryFolder()
  const first = openOwn(folder, OPEN)
  first.accounts.put(LOGIN)
  first.close()
  // This promise never settles, so the first `prepareStored` ends only through its limit of 3000
  // ms.
  const { promise: ready } = Promise.withResolvers<void>()
  const passwords = openOwn(folder, { ...LOCKED, ready }).own.of(imapPasswords)
  await passwords.prepareStored()
  // The immediate fires after all pending promise callbacks, so `true` wins only if the second
  // call starts no new wait.
  expect(await Promise.race([passwords.prepareStored().then(() => true), nextTurn(false)])).toBe(true)
})

test('the password of a removed mailbox is deleted', () => {
  const folder = temporaryFolder()
  const first = openOwn(folder, OPEN)
  const { accountId } = first.accounts.put(LOGIN)
  removeAccount(first.own, accountId)
  first.close()
  expect(openOwn(folder, OPEN).accounts.passwordOf(accountId)).toBeUndefined()
})
