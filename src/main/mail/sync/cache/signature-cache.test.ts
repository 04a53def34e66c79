/*
 * Checks that the signature store returns only a well-formed record of the user who asks, and that
 * it hands the old single file to its owner or drops it. Each test lays out files in a fresh
 * folder, opens a store on it, and looks at what `load` returns and what is left on disk. The
 * first `load` already deals with the single file, so the order of calls matters.
 */
import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { SignatureCacheStore } from './signature-cache.ts'

const LEGACY_FILE = 'signatures-cache.json'
const fileOf = (user: string) => `cache/${user}/${LEGACY_FILE}`

const payload = { signatures: [], defaultSignatureId: '', defaultSignaturePerAccount: {} }
/**
 * Fields in `more` replace those of a valid record, so each case can break one thing.
 */
const recordText = (more: object = {}) =>
  JSON.stringify({ version: 1, userId: 'ada', fetchedAt: 7, payload, ...more })

const openStoreWith = (files: Readonly<Record<string, string>>) => {
  // The data folder sits one level down, so a file that climbs out of it, as `cache/../../x`
  // would, shows up in `outside`.
  const outside = temporaryFolder()
  const folder = join(outside, 'data')
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), text)
  }
  return { store: new SignatureCacheStore(folder), folder, outside }
}

test.each([
  ['of another user', recordText({ userId: 'ben' })],
  ['of another version', recordText({ version: 2 })],
  ['that is cut off', recordText().slice(0, -9)],
  ['without its time', recordText({ fetchedAt: '7' })],
  ['without a list', recordText({ payload: { ...payload, signatures: {} } })],
  ['whose default is a number', recordText({ payload: { ...payload, defaultSignatureId: 1 } })],
  ['without defaults by account', recordText({ payload: { ...payload, defaultSignaturePerAccount: null } })],
])('a file %s is not used', (_, text) => {
  expect(openStoreWith({ [fileOf('ada')]: text }).store.load('ada')).toBeNull()
})

test('the single file of earlier versions goes to the user whom it names', () => {
  const { store, folder } = openStoreWith({ [LEGACY_FILE]: recordText() })
  // Ben asks first and gets nothing, yet his call already moves the file to Ada.
  expect(store.load('ben')).toBeNull()
  expect(readdirSync(folder)).toEqual(['cache'])
  expect(store.load('ada')).toEqual({ fetchedAt: 7, payload })
})

test.each([
  ['is corrupt', '{'],
  ['is older than the file of its user', recordText({ fetchedAt: 1 })],
  ['names a path as its user', recordText({ userId: '../x' })],
  ['names a path out of the user data', recordText({ userId: '../../x' })],
])('a single file that %s is not used, and nothing lands outside the cache folder', (_, text) => {
  const { store, folder, outside } = openStoreWith({ [LEGACY_FILE]: text, [fileOf('ada')]: recordText() })
  expect([store.load('ada')?.fetchedAt, store.load('x')]).toEqual([7, null])
  expect([readdirSync(outside), readdirSync(folder)]).toEqual([['data'], ['cache']])
})

test('a single file that cannot be moved stays for the next call', () => {
  // A plain file named `cache` blocks the folder of that name. Once it is gone, the same store
  // must try the move again.
  const { store, folder } = openStoreWith({ [LEGACY_FILE]: recordText(), cache: 'in the way' })
  expect(store.load('ada')).toBeNull()
  expect(existsSync(join(folder, LEGACY_FILE))).toBe(true)
  rmSync(join(folder, 'cache'))
  expect(store.load('ada')?.fetchedAt).toBe(7)
})
