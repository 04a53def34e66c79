/*
 * Runs the whole mail cache against a database thread, with a clock that moves only when a test
 * moves it. Most checks write through the cache and read back through it or through the storage
 * below. Waiting times are tested one millisecond before their end and exactly at it. Some calls
 * are deliberately left unawaited, so that a removal overlaps with other work.
 */
import { expect, test } from 'vitest'
import { startDatabaseThread } from '#tests/support/database-thread.ts'
import type { WrittenEmail } from './cache-context.ts'
import { createEmailCache } from './email-cache.ts'

const ANN = 'gmail-ann@example.org'

/**
 * Without `labelIds` a message is filed by its `folderId`, so by default it lands in INBOX alone.
 */
const message = (id: string, fields: Partial<WrittenEmail> = {}): WrittenEmail => ({
  id,
  accountId: ANN,
  platform: 'gmail',
  folderId: 'INBOX',
  subject: `About ${id}`,
  from: 'bob@example.org',
  date: '2026-01-01T00:00:00.000Z',
  ...fields,
})

const openCache = async () => {
  const { store: storage } = startDatabaseThread()
  await storage.open('user')
  const clock = { time: Date.now() }
  const cache = createEmailCache({ storage, now: () => clock.time })
  const storedIds = async () => (await cache.getAllEmails()).map(({ id }) => id).sort()
  return { storage, clock, cache, storedIds }
}

test('a removal ends every lease for good, and stops a page between its writes', async () => {
  const { storage, cache, storedIds } = await openCache()
  const before = cache.captureAccountLease(ANN)
  // Registering an account that was not removed starts no new generation, so the lease stays
  // valid.
  cache.registerAccount(ANN)
  expect(before()).toBe(true)

  const page = cache.setEmailListWithPersist(ANN, 'INBOX', [message('page')])
  const news = cache.distributeNewEmails(ANN, [message('news')])
  // Both writes have begun but are not awaited. Their messages still reach the database, but the
  // cursor that would follow is not written, and `news` reports no folders.
  cache.invalidateAccount(ANN)
  const whileRemoved = cache.captureAccountLease(ANN)
  await page
  expect((await news).size).toBe(0)
  await cache.appendUnreadEmails(ANN, 'INBOX', [message('late')], true)
  await cache.distributeNewEmails(ANN, [message('late')])
  await cache.setHasMore(ANN, 'INBOX', true)
  expect(await storedIds()).toEqual(['news', 'page'])
  expect(await storage.getAllFolderCursors()).toEqual([])

  cache.registerAccount(ANN)
  // The first two leases were captured before any generation was counted. Registering after the
  // removal starts generation 1, which only the new lease matches.
  expect([before(), whileRemoved(), cache.captureAccountLease(ANN)()]).toEqual([false, false, true])
})

test('a deleted message stays away for a minute, unless it is restored on purpose', async () => {
  const { clock, cache, storedIds } = await openCache()
  const both = [message('deleted'), message('restored')]
  await cache.setEmails([message('deleted', { textBody: 'Old' }), message('restored')])
  // The removals are called before the page is written, so the page already meets the guard and
  // cannot bring the messages back.
  await Promise.all([
    cache.removeDraft('deleted'),
    cache.removeDraft('restored'),
    cache.setEmailListWithPersist(ANN, 'INBOX', both),
  ])
  clock.time += 59_999
  await cache.setEmail(message('deleted'))
  await cache.setEmails(both)
  await cache.prependEmails(ANN, 'INBOX', both)
  await cache.distributeNewEmails(ANN, both)
  // The body `Old` must be gone as well, from memory and from the database.
  expect([await storedIds(), await cache.getEmailBodyWithFallback('deleted')]).toEqual([[], null])

  // The bypass also ends the guard for this message, so the filter below lets it pass while
  // `deleted` is still held back.
  await cache.setEmail(message('restored'), { bypassPendingGuard: true })
  expect(await storedIds()).toEqual(['restored'])
  expect(cache.filterRecentlyDeleted(both)).toEqual([message('restored')])
  clock.time += 1
  expect(cache.filterRecentlyDeleted(both)).toEqual(both)
})

test('the three lists of a folder keep their cursors apart, also for empty pages', async () => {
  const { storage, clock, cache } = await openCache()
  const readFlags = () =>
    Promise.all(
      [cache.getHasMore, cache.getUnreadHasMore, cache.getFlaggedHasMore].map(read => read(ANN, 'INBOX')),
    )

  await cache.appendEmails(ANN, 'INBOX', [], false)
  await cache.prependEmails(ANN, 'INBOX', [])
  await cache.appendUnreadEmails(ANN, 'INBOX', [], false)
  // The main list still answers true although its empty page came with false, while the unread
  // list takes false from an empty page. Nothing was written for the flagged list, so its true is
  // the default.
  expect(await readFlags()).toEqual([true, false, true])
  await cache.setFlaggedEmailListWithPersist(
    ANN,
    'INBOX',
    [message('a', { labelIds: ['Work', 'INBOX'] })],
    false,
  )
  expect(await readFlags()).toEqual([true, false, false])
  expect((await cache.describeEmail('a'))?.folderIds.toSorted()).toEqual(['INBOX', 'Work'])
  // Filling the unread and flagged lists does not count as fetching the main one.
  expect(await cache.needsRefresh(ANN, 'INBOX')).toBe(true)

  // The account of the call wins over the one that the message carries.
  await cache.appendEmails(ANN, 'INBOX', [message('b', { accountId: 'another' })], true)
  expect(await cache.describeEmail('b')).toEqual({ accountId: ANN, folderIds: ['INBOX'] })
  clock.time += 10_000
  // An empty page renews the fetch time and keeps the stored `hasMore`. The list is therefore
  // fresh for 30,000 ms from here, not from the append 10 seconds earlier.
  await cache.setEmailListWithPersist(ANN, 'INBOX', [])
  expect(await storage.getFolderCursor(ANN, 'INBOX')).toMatchObject({ hasMore: true, initialSyncDone: false })
  clock.time += 29_999
  expect(await cache.needsRefresh(ANN, 'INBOX')).toBe(false)
  clock.time += 1
  expect(await cache.needsRefresh(ANN, 'INBOX')).toBe(true)
  // The list is out of date by now, but while it loads no second refresh is wanted.
  cache.updateListRuntime(ANN, 'INBOX', { isLoading: true })
  expect(await cache.needsRefresh(ANN, 'INBOX')).toBe(false)
})

test('new mail is filed under its own folders, and can be marked, moved and found', async () => {
  const { cache } = await openCache()
  const emails = [message('a', { labelIds: ['INBOX', 'Work'], unread: true }), message('b')]
  // `a` counts under both of its labels and `b` under its folder, which gives two for INBOX and
  // one for Work.
  expect(Object.fromEntries(await cache.distributeNewEmails(ANN, emails))).toEqual({ INBOX: 2, Work: 1 })
  expect(await cache.needsRefresh(ANN, 'Work')).toBe(false)

  // Only the named source folder is left, so `a` stays in Work. The later move to TRASH names no
  // source and takes it out of every other folder.
  await cache.moveEmailToFolder('a', ANN, 'Done', 'INBOX')
  expect((await cache.updateEmailMetadata('a', { isRead: true })).toSorted()).toEqual(['Done', 'Work'])
  expect(await cache.updateEmailMetadata('a', { isRead: null })).toEqual([])
  expect((await cache.getEmailsAsMap(['a', 'unknown'])).get('a')?.unread).toBe(false)
  await cache.moveEmailToFolder('a', ANN, 'TRASH')
  expect((await cache.describeEmail('a'))?.folderIds).toEqual(['TRASH'])

  const filters = { fromSender: 'bob@example.org' }
  // A blank query still searches by its filters. Both messages match, and `maxResults` cuts the
  // answer to one.
  expect(await cache.searchEmails(' ', { filters, maxResults: 1 })).toMatchObject([{ accountId: ANN }])
  expect(await cache.getStats()).toMatchObject({ cachedEmails: 2, emailsWithBody: 0, totalLists: 1 })
})

test('the last hundred bodies are answered from memory, until an account is removed', async () => {
  const { cache } = await openCache()
  const readText = async (id: string) => (await cache.getEmailBodyWithFallback(id))?.text_body
  await cache.setEmails([message('stored', { textBody: 'On disk' })])
  // The database holds none of these messages, so their bodies can only come from memory.
  for (let index = 0; index < 100; index++) {
    await cache.setEmailBodyWithPersist(`m${index}`, { html_body: '<p>', body: `Text ${index}` })
  }
  expect(await readText('m0')).toBe('Text 0')
  await cache.setEmailBodyWithPersist('m1', { textBody: 'Newer' })
  expect(await readText('stored')).toBe('On disk')
  expect(await readText('m0')).toBeUndefined()
  expect(await cache.getEmailBodyWithFallback('m1')).toMatchObject({ htmlBody: '<p>', textBody: 'Newer' })

  // `m1` belongs to no known account, yet it is forgotten too, because a removal clears all
  // remembered bodies.
  await cache.removeAccountData(ANN)
  expect([await readText('m1'), await readText('stored')]).toEqual([undefined, undefined])
  expect(cache.isAccountRemoved(ANN)).toBe(true)
})

test('an account that is being removed as the application ends leaves nothing behind', async () => {
  const { storage, cache, storedIds } = await openCache()
  await storage.setAccount({ id: ANN })
  await storage.setEmails(
    Array.from({ length: 2000 }, (_, n) => ({ email: message(`m${n}`), folders: ['INBOX'] })),
  )
  const removal = cache.removeAccountData(ANN)
  // Some mail is still there, which shows that the removal is under way when `clear` is called.
  expect((await storedIds()).length).toBeGreaterThan(0)
  cache.clear()
  await storage.close()
  // The removal may fail once the database is closed, and that must not fail the test.
  await Promise.allSettled([removal])

  await storage.open('user')
  expect([await storedIds(), await storage.getAccounts()]).toEqual([[], []])
})

test('loading more waits twice as long after each failure, a minute at most', async () => {
  const { clock, cache } = await openCache()
  expect(cache.shouldSkipLoadMore(ANN, 'INBOX')).toBe(false)
  // The wait is 2 to the power of the failures, in seconds: 2 after one and 32 after five. Six
  // would give 64, which is cut to 60.
  for (const [loadMoreFailures, waitMs] of [
    [1, 2000],
    [5, 32_000],
    [6, 60_000],
  ] as const) {
    cache.updateListRuntime(ANN, 'INBOX', { loadMoreFailures, lastFailureAt: clock.time })
    clock.time += waitMs - 1
    expect(cache.shouldSkipLoadMore(ANN, 'INBOX')).toBe(true)
    clock.time += 1
    expect(cache.shouldSkipLoadMore(ANN, 'INBOX')).toBe(false)
  }
})

test('stored accounts serve only when every one has its folders', async () => {
  const { storage, cache } = await openCache()
  expect(await cache.getAccountsMetaWithFallback()).toBeNull()
  // An empty folder list is enough, because only the presence of an array is checked.
  await storage.setAccount({ id: ANN, email: 'ann@example.org', platform: 'gmail', folders: { primary: [] } })
  expect(await cache.getAccountsMetaWithFallback()).toMatchObject([{ id: ANN }])
  await storage.setAccount({ id: 'imap-bob@example.org', email: 'bob@example.org', platform: 'imap' })
  expect(await cache.getAccountsMetaWithFallback()).toBeNull()
})
