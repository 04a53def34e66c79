/*
 * Checks the store of connection statuses against real files: what it returns for a user, which
 * files it refuses and what becomes of the single legacy file. Every opened folder comes with a
 * new store, because a store remembers that it has moved the legacy file and would not look for it
 * again.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { flushDeferredJsonWritesSync } from '#main/foundation/deferred-json.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { CalendarConnectionCacheStore } from './connection-cache.ts'

const FILE = 'calendar-connection-status.json'
const off = { connected: false, oauthUrl: null }
const status = { google: { ...off, connected: true }, outlook: off, anyConnected: true }

const openFolder = () => {
  const folder = temporaryFolder()
  // Repeats the layout that the store gets from `userCacheDir`; files put here are found only
  // while the two agree.
  const pathOf = (userId: string) => join(folder, 'cache', userId, FILE)
  const put = (path: string, content: unknown) => {
    mkdirSync(dirname(path), { recursive: true })
    // A string is written unchanged, so that a case can supply broken JSON.
    writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content))
  }
  return { cache: new CalendarConnectionCacheStore(folder), legacyPath: join(folder, FILE), pathOf, put }
}
const fileOf = (userId: string, fields: object = {}) => ({
  version: 1,
  userId,
  fetchedAt: 1,
  status,
  ...fields,
})

test('each user gets the last status that was read for them', () => {
  const { cache } = openFolder()
  expect(cache.load('ada')).toBeNull()
  cache.save('ada', { ...status, anyConnected: false })
  cache.save('ada', status)
  // `save` only schedules the write, so `load` would find no file without this flush.
  flushDeferredJsonWritesSync()
  expect(cache.load('ada')).toEqual({ fetchedAt: expect.any(Number), status })
  expect(cache.load('grace')).toBeNull()
})

test.each<[string, unknown]>([
  ['another version', fileOf('ada', { version: 2 })],
  ['half a status', fileOf('ada', { status: { ...status, outlook: undefined } })],
  ['a word for a yes', fileOf('ada', { status: { ...status, anyConnected: 'yes' } })],
  ['the file of somebody else', fileOf('grace')],
  ['a broken file', '{"version":1,'],
])('%s counts as none, and stays', (_words, content) => {
  const { cache, pathOf, put } = openFolder()
  put(pathOf('ada'), content)
  expect(cache.load('ada')).toBeNull()
  expect(existsSync(pathOf('ada'))).toBe(true)
})

test('the single file of earlier versions is given to its user, unless there is a newer one', () => {
  const { cache, legacyPath, pathOf, put } = openFolder()
  put(legacyPath, fileOf('ada'))
  // Loading for Grace already moves the file to Ada's folder, as its owner is read from its
  // content.
  expect(cache.load('grace')).toBeNull()
  expect(cache.load('ada')?.fetchedAt).toBe(1)
  expect([existsSync(legacyPath), existsSync(pathOf('ada'))]).toEqual([false, true])

  // The older file and the broken one are both removed, and Ada's own file with `fetchedAt` 1
  // stays.
  for (const content of [fileOf('ada', { fetchedAt: 0 }), '{"version"']) {
    const next = openFolder()
    next.put(next.pathOf('ada'), fileOf('ada'))
    next.put(next.legacyPath, content)
    expect(next.cache.load('ada')?.fetchedAt).toBe(1)
    expect(existsSync(next.legacyPath)).toBe(false)
  }
})
