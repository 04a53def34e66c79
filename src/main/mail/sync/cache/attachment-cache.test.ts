/*
 * Runs the disk cache on real files in a temporary folder, and checks its answers as well as the
 * files it leaves. Each test opens its own cache, bound to the user `ada` at first. Sweeps run in
 * the background after an opening or a write, so the tests poll the folder for their effect.
 */
import { existsSync, mkdirSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { AttachmentDiskCache } from './attachment-cache.ts'

const openCache = (maxTotalBytes = 1e9) => {
  const baseDir = temporaryFolder()
  const cache = new AttachmentDiskCache({ baseDir, maxTotalBytes })
  cache.openForUser('ada')
  return {
    cache,
    baseDir,
    folder: join(baseDir, 'cache/ada/attachments'),
    put: (id: string, text: string) => cache.put('account', 'mail', id, Buffer.from(text)),
    read: async (id: string) => (await cache.get('account', 'mail', id))?.toString(),
    locate: (id: string) => cache.entryPathIfExists('account', 'mail', id),
  }
}

test('ids of any length and with any character name one file in the folder of the user', async () => {
  const { put, read, folder, baseDir } = openCache()
  const ids = ['x'.repeat(500), `${'x'.repeat(499)}y`, '../../../a/b', 'C:\\a\0', '']
  // The second round overwrites the first. Two ids that shared a file would show here, because the
  // later text would be read for both. The first two ids differ only in their 500th character.
  for (const id of ids) await put(id, 'first')
  for (const id of ids) await put(id, id)
  expect(await Promise.all(ids.map(read))).toEqual(ids)
  expect(readdirSync(folder)).toEqual(ids.map(() => expect.stringMatching(/^[0-9a-f]{64}\.bin$/)))
  expect(readdirSync(baseDir)).toEqual(['cache'])
})

test('entries belong to the user who is bound; without one nothing is read, written or cleared', async () => {
  const { cache, put, read, locate } = openCache()
  await put('a', 'of Ada')
  cache.close()
  await put('a', 'of nobody')
  await cache.clear()
  expect([await read('a'), await locate('a')]).toEqual([undefined, null])
  cache.openForUser('ben')
  expect([await read('a'), await locate('a')]).toEqual([undefined, null])
  cache.openForUser('ada')
  // An empty user id is ignored, so Ada stays bound. Her entry also survived the `clear` that ran
  // while nobody was.
  cache.openForUser('')
  expect(await read('a')).toBe('of Ada')
  await cache.clear()
  expect(await read('a')).toBeUndefined()
})

test.each(['read', 'locate'] as const)('above the cap the entry that was used last stays (%s)', async use => {
  const opened = openCache(10)
  const { put, read, locate, folder } = opened
  for (const [second, id] of ['old', 'newer'].entries()) {
    await put(id, '1234')
    // `locate` marks the entry as used now, so the fixed times must be set after it: 1 and 2
    // seconds after the epoch.
    utimesSync(`${await locate(id)}`, second + 1, second + 1)
  }
  await opened[use]('old')
  // The third entry makes 12 bytes where 10 are allowed. Deleting `newer` leaves 8, so the sweep
  // stops there.
  await put('newest', '1234')
  await waitFor('the sweep', () => readdirSync(folder).length === 2)
  expect(await Promise.all(['old', 'newer', 'newest'].map(read))).toEqual(['1234', undefined, '1234'])
})

test('a sweep removes what a crash has left half written, but no write that is under way', async () => {
  const { cache, baseDir, put, read } = openCache()
  const leftover = join(baseDir, 'cache/ben/attachments/abc.bin.tmp-1-2-0')
  mkdirSync(join(leftover, '..'), { recursive: true })
  writeFileSync(leftover, 'half')
  cache.openForUser('ben')
  await waitFor('the sweep', () => !existsSync(leftover))

  // The small writes end first, and their sweeps meet the large one.
  const large = 'x'.repeat(20_000_000)
  // If a sweep took the large temporary file for a leftover, its rename would fail and the read
  // would find nothing.
  await Promise.all([put('large', large), put('a', 'a'), put('b', 'b')])
  expect((await read('large'))?.length).toBe(large.length)
})

test('a write creates the folder again after the local cache was cleared, and a failed one leaves nothing', async () => {
  const { put, read, locate, folder, baseDir } = openCache()
  rmSync(join(baseDir, 'cache/ada'), { recursive: true })
  await put('a', 'again')
  expect(await read('a')).toBe('again')

  const path = `${await locate('a')}`
  rmSync(path)
  // A folder in the entry's place makes the rename fail after the temporary file is written. Only
  // this folder may remain.
  mkdirSync(path)
  await put('a', 'no place')
  expect(await read('a')).toBeUndefined()
  expect(readdirSync(folder)).toHaveLength(1)
})
