/*
 * Checks which pages readAhead requests before they are asked for, and when it discards one and
 * requests it again. A fake page reader logs each request in `asked`, whether the caller or the
 * read-ahead made it, so the tests compare the order of that log. The clock and the change counter
 * are plain variables behind closures, so time and user changes move only when a test says so.
 */
import { expect, test } from 'vitest'
import type { NativeListPage, NativeListParams } from '../native-imap.ts'
import { readAhead } from './read-ahead.ts'

/** Five pages, whose tokens are their numbers. */
const openFolder = () => {
  const asked: string[] = []
  const failures = new Set<string>()
  let nowMs = 0
  let changeCount = 0
  const list = readAhead(
    async ({ folderId, pageToken = '1', syncToken }: NativeListParams) => {
      const name = `${folderId} ${pageToken}`
      asked.push(name)
      // Deleting the name makes a planned failure happen once, so a second request for the same
      // page succeeds.
      if (failures.delete(name)) throw new Error('The connection is lost')
      const next = Number(pageToken) + 1
      const emails: NativeListPage['emails'] = []
      const deleted: NativeListPage['deleted'] = syncToken === 'with news' ? ['gone'] : []
      const page = { total: asked.length, pageToken: next > 5 ? null : `${next}`, emails, deleted }
      return page as NativeListPage
    },
    () => changeCount,
    () => nowMs,
  )
  const read = (pageToken?: string, folderId = 'Work', more: NativeListParams = {}) =>
    list({ folderId, includeBody: false, ...(pageToken && { pageToken }), ...more })
  const wait = (ms: number) => {
    nowMs += ms
  }
  const change = () => {
    changeCount++
  }
  return { asked, failures, read, wait, change }
}

test('from the second page on, each next page is requested once in advance, and none after the last', async () => {
  const { asked, read } = openFolder()
  await read()
  expect(asked).toEqual(['Work 1'])
  await read('2')
  expect(asked).toEqual(['Work 1', 'Work 2', 'Work 3'])
  // A sync looks for new mail in between.
  await read()
  // The read without a page token left page 3 in place, so only pages 4 and 5 are new requests.
  for (const page of ['3', '4', '5']) await read(page)
  expect(asked.slice(3)).toEqual(['Work 1', 'Work 4', 'Work 5'])
})

test('a page is requested again if it has failed, waited too long or belongs to another folder', async () => {
  const { asked, failures, read, wait } = openFolder()
  failures.add('Work 3')
  await read('2')
  expect(await read('3')).toMatchObject({ pageToken: '4' })
  // The second 'Work 3' is the retry by the read that took the failed page.
  expect(asked).toEqual(['Work 2', 'Work 3', 'Work 3', 'Work 4'])
  wait(60_000)
  await read('4')
  expect(asked.slice(4)).toEqual(['Work 4', 'Work 5'])
  await read('5', 'Other')
  expect(asked.slice(6)).toEqual(['Other 5'])
  // No page is held after the last one, so this request is made directly and its error reaches the
  // caller.
  failures.add('Other 3')
  await expect(read('3', 'Other')).rejects.toThrow('lost')
})

test('a page read before a change, here or on another device, is requested again', async () => {
  const { asked, read, change } = openFolder()
  await read('2')
  await read(undefined, 'Work', { syncToken: 'without news' })
  await read('3')
  expect(asked).toEqual(['Work 2', 'Work 3', 'Work 1', 'Work 4'])
  await read(undefined, 'Work', { syncToken: 'with news' })
  await read('4')
  expect(asked.slice(4)).toEqual(['Work 1', 'Work 4', 'Work 5'])
  // Page 5 was requested under the earlier count, so it no longer matches.
  change()
  await read('5')
  expect(asked.slice(7)).toEqual(['Work 5'])
})

test.each([{ includeBody: true }, { query: 'report' }])(
  'nothing is requested in advance with %o',
  async more => {
    const { asked, read } = openFolder()
    await read('2', 'Work', more)
    expect(asked).toEqual(['Work 2'])
  },
)
