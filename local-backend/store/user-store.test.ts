/*
 * Checks what a user's store keeps across a restart, how far it is separated from other users and
 * accounts, and how the backend treats a database it cannot use. Most tests open `Users` on a
 * temporary folder and work on the stores directly. Closing these and opening the same folder
 * again plays the part of a restart. The last test damages the database file and starts a real
 * backend process on it.
 */
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, test, vi } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { runBackendProcess } from '#tests/support/app/backend-process.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { removeAccount } from '../mail/accounts.ts'
import { imapAccounts } from '../mail/imap/imap-accounts.ts'
import { snoozes } from '../mail/snoozes.ts'
import { sessions } from '../sessions.ts'
import { Users } from '../users.ts'
import { keptRecords } from './kept.ts'

const notes = keptRecords<string>('note', ({ user }) => ({ greeting: `Hello ${user.name}` }))

const SERVER = { host: 'mail.example', port: 993, tls: 'implicit' } as const
const LOGIN = {
  address: 'ann@mail.example',
  imap: SERVER,
  smtp: SERVER,
  username: 'ann',
  password: 'hunter2',
}

/**
 * A test may call `close` itself to simulate a restart. `afterUse` then closes the same `Users` a
 * second time.
 */
const openUsers = (dataFolder: string) => {
  const users = new Users({ dataFolder })
  afterUse(() => users.close())
  if (!users.own) throw new Error('No own user on this system')
  return { own: users.own, sample: users.sample, close: () => users.close() }
}

test('"Your own mail" survives a restart without its secrets, and the sample user starts again', async () => {
  const folder = join(temporaryFolder(), 'backend')
  const first = openUsers(folder)
  const sessionId = first.own.of(sessions).open()
  // Both calls describe the same account with different passwords. The second one replaces the
  // credentials under the same id, which is why `credentialGeneration` is 2 after the restart.
  const { accountId } = first.own.of(imapAccounts).put({ ...LOGIN, password: 'old' })
  first.own.of(imapAccounts).put(LOGIN)
  expect(first.own.of(imapAccounts).passwordOf(accountId)).toBe(LOGIN.password)
  const upload = await first.own.uploads.add(Buffer.from('bytes'))
  for (const store of [first.own, first.sample])
    for (const key of ['z', 'a', 'z']) store.of(notes).set(key, key)
  const account = { accountId, provider: 'imap', address: LOGIN.address } as const
  // The clock is moved ahead by 120 seconds below. By then the snooze of 60 seconds has run out,
  // while the one of 600 seconds still has 480 left.
  first.own.of(snoozes).start(account, 'due', Date.now() + 60_000)
  first.own.of(snoozes).start(account, 'later', Date.now() + 600_000)
  first.close()

  // The argument still reads the real time, because a fresh spy calls through to the original.
  // From then on the clock stands still, and `using` restores it when the test ends.
  using _later = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 120_000)
  const { own, sample } = openUsers(folder)
  expect(own.user).toEqual(first.own.user)
  expect(own.of(sessions).isOpen(sessionId)).toBe(true)
  expect(own.of(imapAccounts).all()).toMatchObject([{ accountId, imap: SERVER, credentialGeneration: 2 }])
  expect(String(await own.uploads.read(upload))).toBe('bytes')
  expect(own.of(snoozes).listOf(account)).toMatchObject([{ threadId: 'later' }])
  // Writing `z`, `a`, `z` leaves two records, with `z` still in its first place. The sample user
  // has lost these notes and has only the greeting again.
  expect([own.of(notes).all(), sample.of(notes).all()]).toEqual([['z', 'a'], ['Hello Mara Ellison']])

  const file = join(folder, 'store.sqlite')
  // The filter keeps each secret whose plain text occurs in the file, so an empty list means that
  // neither was written there.
  expect([sessionId, LOGIN.password].filter(secret => readFileSync(file).includes(secret))).toEqual([])
  expect([folder, file].map(path => statSync(path).mode & 0o777)).toEqual([0o700, 0o600])
})

test('removing an account deletes its snoozes and keeps those of others', () => {
  const { own } = openUsers(temporaryFolder())
  const accounts = ['ann@mail.example', 'ben@mail.example'].map(address => {
    const { accountId } = own.of(imapAccounts).put({ ...LOGIN, address })
    return { accountId, provider: 'imap', address } as const
  })
  // Both snoozes use the same thread id, so only the account can tell them apart.
  for (const account of accounts) own.of(snoozes).start(account, 'thread', Date.now() + 60_000)
  removeAccount(own, accounts[0]?.accountId ?? '')
  expect(accounts.map(account => own.of(snoozes).listOf(account).length)).toEqual([0, 1])
})

test('an upload id cannot lead to another user’s file or out of the folder', async () => {
  const { own, sample } = openUsers(temporaryFolder())
  const id = await own.uploads.add(Buffer.from('bytes'))
  expect(await sample.uploads.read(id)).toBeUndefined()
  // This path names a file that does exist beside the uploads folder. The result is undefined
  // because of the id's form, not because nothing was found.
  expect(await own.uploads.read('../store.sqlite')).toBeUndefined()
  // Joined to the folder, this path would lead back to the very file that was just added. That the
  // file can still be read shows that the form is checked before deleting.
  await own.uploads.delete(`../uploads/${id}`)
  expect(await own.uploads.read(id)).toBeDefined()
  await own.uploads.delete(id)
  expect(await own.uploads.read(id)).toBeUndefined()
})

test('a failed transaction changes nothing', () => {
  const { own } = openUsers(temporaryFolder())
  const fail = () => {
    own.of(notes).set('half', 'done')
    throw new Error('midway')
  }
  expect(() => own.transaction(fail)).toThrow('midway')
  expect(own.of(notes).all()).toEqual([])
})

// Each case spoils a working database differently. The second overwrites bytes 4096 to 8191 and
// leaves the header intact, the third keeps only the first 5000 bytes, and the last is valid
// SQLite without the expected table.
test.for<[string, (file: string) => void]>([
  ['no database', file => writeFileSync(file, 'Dear diary, '.repeat(100))],
  ['a file with a damaged page', file => writeFileSync(file, readFileSync(file).fill(0xff, 4096, 8192))],
  ['a file that was cut', file => writeFileSync(file, readFileSync(file).subarray(0, 5000))],
  [
    'the database of another program',
    file => {
      using database = new DatabaseSync(file)
      database.exec('ALTER TABLE records RENAME TO recipes')
    },
  ],
])('%s stops the start with one sentence and stays as it is', async ([, damage]) => {
  const folder = temporaryFolder()
  const file = join(folder, 'store.sqlite')
  openUsers(folder).close()
  damage(file)
  // Read after the damage, so that the comparison below covers only what the start itself does to
  // the file.
  const before = readFileSync(file)
  await expect(runBackendProcess(folder)).rejects.toThrow(
    /^Ended with code 1: The local backend cannot use .*store\.sqlite .* left it as it is\.\n$/,
  )
  expect(readFileSync(file).equals(before)).toBe(true)
  // Nothing else may be left in the folder either, such as a journal of SQLite.
  expect(readdirSync(folder).sort()).toEqual(['store.sqlite', 'uploads'])
})
