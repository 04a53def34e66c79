/*
 * Runs the credential store on real folders and checks both what `load` returns and which files
 * remain. A second store over the same folder shares no memory with the first, so what it loads
 * must come from the file. Some tests switch the keychain off or keep it pending, because a save
 * waits for it while a deletion does not, and a later deletion can therefore overtake an earlier
 * save.
 */
import { createHash } from 'node:crypto'
import { copyFileSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { exampleCredentials } from '#tests/support/mail-servers/mail-credentials.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { testKeychain } from '#tests/support/test-keychain.ts'
import { deleteAllCredentials, MailCredentialStore } from './credential-store.ts'

const ada = exampleCredentials()
/**
 * The dots and slashes must not reach the file system: the file name is the SHA-256 of the id.
 */
const bob = exampleCredentials({ account_id: 'imap-../../bob@mail.test' })

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex')

const openStore = (keychain = testKeychain) => {
  const userData = temporaryFolder()
  const folder = join(userData, 'mail-credentials', sha256('user'))
  const fileOf = ({ account_id }: typeof ada) => join(folder, `${sha256(account_id)}.enc`)
  return { userData, folder, fileOf, store: new MailCredentialStore(userData, 'user', keychain) }
}

test('a login is stored encrypted, readable by its owner only, and used only for its own user and account', async () => {
  const { store, userData, folder, fileOf } = openStore()
  await store.save({ ...ada, password: 'older' })
  await store.save(ada)
  expect(await new MailCredentialStore(userData, 'user', testKeychain).load(ada.account_id)).toEqual(ada)
  expect(readdirSync(folder)).toEqual([basename(fileOf(ada))])
  expect(readFileSync(fileOf(ada), 'utf8')).not.toContain(ada.password)
  // The mask drops the file type bits, which `mode` also holds.
  expect([folder, fileOf(ada)].map(path => statSync(path).mode & 0o777)).toEqual([0o700, 0o600])

  expect(await new MailCredentialStore(userData, 'other', testKeychain).load(ada.account_id)).toBeNull()
  // The copy still names ada inside, so parsing it for bob's id fails, and `load` turns that into
  // null.
  copyFileSync(fileOf(ada), fileOf(bob))
  expect(await store.load(bob.account_id)).toBeNull()
  writeFileSync(fileOf(ada), JSON.stringify(ada))
  expect(await store.load(ada.account_id)).toBeNull()
})

test('if nobody is signed in, all logins are deleted', async () => {
  const { store, userData } = openStore()
  await deleteAllCredentials(userData, testKeychain)
  await store.save(ada)
  await new MailCredentialStore(userData, 'other', testKeychain).save(bob)
  // The keychain may answer late, and the user is then signed in again.
  await deleteAllCredentials(userData, { isAvailable: () => false })
  expect(await store.load(ada.account_id)).toEqual(ada)
  await deleteAllCredentials(userData, testKeychain)
  expect(readdirSync(userData)).toEqual([])
})

test('without a keychain nothing is written or read, but files are still deleted', async () => {
  let isAvailable = false
  const { store, userData, folder } = openStore({ ...testKeychain, isAvailable: () => isAvailable })
  await store.save(ada)
  // The save returned before `mkdir`, so there is no folder, and `clear` treats ENOENT as an empty
  // list.
  await store.clear()
  expect(readdirSync(userData)).toEqual([])

  isAvailable = true
  await store.save(ada)
  isAvailable = false
  expect(await store.load(ada.account_id)).toBeNull()
  await store.remove(ada.account_id)
  expect(readdirSync(folder)).toEqual([])
})

// The last column is what `load` then returns for ada and bob. Removal raises only ada's
// generation, from undefined to 1, so bob's save is still written. Clearing raises the generation
// that both saves compare.
test.each([
  ['removal', (store: MailCredentialStore) => store.remove(ada.account_id), [null, bob]],
  ['clearing', (store: MailCredentialStore) => store.clear(), [null, null]],
])('a %s wins over saves that still wait for the keychain', async (_, deleteFiles, left) => {
  const { promise: ready, resolve: unlock } = Promise.withResolvers<void>()
  let isAvailable = false
  const { store } = openStore({ ...testKeychain, ready, isAvailable: () => isAvailable })
  // Both saves note their generations before their first await, so they count as earlier than the
  // deletion.
  const saves = [store.save(ada), store.save(bob)]
  await deleteFiles(store)
  isAvailable = true
  unlock()
  await Promise.all(saves)
  expect([await store.load(ada.account_id), await store.load(bob.account_id)]).toEqual(left)
})

test('clearing waits for a save that is being written, and leaves other files alone', async () => {
  const { store, folder } = openStore()
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'notes.enc'), '')
  const saving = store.save(ada)
  // Lets the save pass its generation check. Otherwise `clear` would raise the generation first,
  // and the save would write nothing that has to be waited for.
  await nextTurn()
  await Promise.all([store.clear(), saving])
  expect(readdirSync(folder)).toEqual(['notes.enc'])
})

test('a failed save is reported to its caller, leaves nothing behind and does not stop the next', async () => {
  const { store, folder, fileOf } = openStore()
  // A folder in the place of the file makes the replacement fail.
  mkdirSync(fileOf(ada), { recursive: true })
  await expect(store.save(ada)).rejects.toThrow()
  await store.save(bob)
  expect(readdirSync(folder).toSorted()).toEqual([ada, bob].map(login => basename(fileOf(login))).toSorted())
})
