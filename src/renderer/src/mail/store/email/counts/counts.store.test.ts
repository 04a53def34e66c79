/*
 * Checks how the store's counts, unread overrides, failed drafts and sticky rows behave when
 * answers come late, fail or are out of date. Each test opens its own store, then replaces or
 * holds answers of the main process, calls store actions and compares the resulting state. Held
 * answers set the order of a race: a test waits until the answer is there, changes the state, and
 * only then releases it. Actions that return no promise are followed by polling or by stepping
 * fake timers.
 */
import { expect, test, vi } from 'vitest'
import { maskedFolderKey } from '#shared/mail/folder-ids.ts'
import { findFolderByKey } from '#shared/mail/folder-tree.ts'
import { MAX_STICKY_IDS } from '#shared/mail/limits.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { FAILURE, openReadingStore } from '#tests/support/store/open-reading-store.ts'

test('the latest count of an inbox wins and is shown above the list; an answer without a number changes nothing', async () => {
  const { store, main, world, accountId, deliverThread } = await openReadingStore()
  // The first count is held back and released only after the second is stored. Were the order of
  // arrival decisive, the older number would overwrite the newer one.
  const held = main.holdNext('countInboxUnread')
  const early = store.refreshInboxUnread(accountId)
  await held.answered
  await deliverThread(2)
  const [unread] = world.query('SELECT COUNT(*) FROM emails WHERE unread = 1 AND account_id = ?', accountId)
  await store.refreshInboxUnread(accountId)
  held.release()
  await early
  // A failure, an answer without data and a null count each leave the stored number alone, since
  // refreshCount stores only a real number.
  for (const answer of [FAILURE, { success: true }, { success: true, data: { count: null } }]) {
    main.intercept('countInboxUnread', () => answer)
    await store.refreshInboxUnread(accountId)
  }
  expect([store.inboxUnreadByAccount.get(accountId), store.folderUnread]).toEqual([unread, unread])

  store.activeCategory = 'primary'
  await store.refreshCategoryUnread()
  expect(store.categoryUnread).toBeGreaterThanOrEqual(2)
  store.setAccountScope(null)
  // Another tab must not show the previous tab's number: it is null until read, and then 0, which
  // is a counted result.
  store.activeCategory = 'social'
  expect(store.categoryUnread).toBeNull()
  await store.refreshCategoryUnread()
  expect(store.categoryUnread).toBe(0)
})

test('the numbers above the list belong to the folder that is viewed', async () => {
  const { store, main, accountId } = await openReadingStore()
  await store.refreshInboxUnread(accountId)
  const view = async (
    activeFolderKey: typeof store.activeFolderKey,
    activeFolderId: string | null = null,
  ) => {
    // Key and id are patched together, so no half-changed folder is ever viewed. The numbers are
    // read after the refresh has settled.
    store.$patch({ activeFolderKey, activeFolderId })
    await store.refreshFolderStats()
    return [store.folderUnread, store.folderFlagged]
  }
  // Each folder gets the same answer of 7 and 3, so differences come from the store: the inbox
  // shows its own count, spam shows 7, and sent and the group show no unread number.
  main.intercept('folderStats', () => ({ success: true, data: { unread: 7, flagged: 3 } }))
  expect([await view('inbox'), await view('sent'), await view('spam'), await view(null, 'group-g1')]).toEqual(
    [
      [store.inboxUnreadByAccount.get(accountId), 3],
      [null, 3],
      [7, 3],
      [null, 3],
    ],
  )

  // The call runs up to its first await at once, so the request for spam is under way when the
  // folder becomes trash. Its 7 must not appear there.
  const late = view('spam')
  store.activeFolderKey = 'trash'
  expect(await late).toEqual([null, 3])
  // Unlike the inbox count, a failed read of the folder's numbers gives zeros.
  main.intercept('folderStats', () => FAILURE)
  expect(await view('spam')).toEqual([0, 0])
})

test('overrides are read one at a time, and only a newer revision replaces them', async () => {
  const { store, main } = await openReadingStore()
  await store.refreshMaskedFolderUnread()
  // Revisions run 100, 100, 101, and only the first answer carries an override. The second is not
  // newer, so its empty list must not erase the 4; the third is, so it does.
  const overrides = [{ accountId: 'a', folderId: 'f', unread: 4 }]
  const answers = [100, 100, 101].map((revision, index) => ({
    revision,
    overrides: index === 0 ? overrides : [],
  }))
  main.intercept('maskedFolderUnread', () => ({ success: true, data: answers.shift() }))

  // Four calls at once cause two reads: the running one and a single repeat for all that asked
  // meanwhile. That uses two of the three answers and leaves one.
  await Promise.all([1, 2, 3, 4].map(() => store.refreshMaskedFolderUnread()))
  expect([answers.length, [...store.maskedFolderUnread]]).toEqual([1, [[maskedFolderKey('a', 'f'), 4]]])
  await store.refreshMaskedFolderUnread()
  expect(store.maskedFolderUnread.size).toBe(0)
})

test('the server’s counts replace the roster and keep the promotional flag; after a sign-out no count arrives', async () => {
  const { store, main, server, accountId } = await openReadingStore()
  const account = () => store.accounts.find(({ id }) => id === accountId)
  // Gives this account a flag that differs from the others, so a roster replaced without
  // reconciling would show up below.
  store.applyPromoSignatureSettings(true, [accountId])
  server.deliver({ folderIds: ['SPAM'] })
  store.triggerUnreadCountsRefresh()
  await expect.poll(() => findFolderByKey(account(), 'spam')?.unreadCount).toBe(1)
  expect(store.accounts.map(({ promoSignatureEnabled }) => promoSignatureEnabled)).toEqual(
    store.accounts.map(({ id }) => id !== accountId),
  )

  const held = (['refreshUnreadCounts', 'countDrafts', 'folderStats'] as const).map(main.holdNext)
  store.triggerUnreadCountsRefresh()
  const running = [store.refreshDraftsCount(accountId), store.refreshFolderStats()]
  // All answers must be waiting before the sign-out. Released afterwards, they meet the fence of a
  // user who is gone, so roster and counts stay empty.
  await Promise.all(held.map(({ answered }) => answered))
  main.signOut()
  for (const { release } of held) release()
  await Promise.all(running)
  expect([store.accounts, store.draftsCountByAccount.size, store.folderUnread]).toEqual([[], 0, null])
})

test('the servers are asked once, 2 s after the last change, and a closed mailbox empties no roster', async () => {
  const { store, main } = await openReadingStore()
  const { accounts } = store
  // An empty account list is what a closed mailbox answers; the last line checks that the roster
  // is still the same array.
  main.intercept('refreshUnreadCounts', () => ({ success: true, data: [] }))
  // Only the timeout functions are faked. setImmediate stays real, because the loop uses it to let
  // pending promises finish.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  afterUse(() => void vi.useRealTimers())
  // Each step lists the requests made so far. The second call restarts the 2000 ms, so 1999 ms
  // later there is still none, and 1 ms more brings the first. The last step cancels the waiting
  // refresh, so only the forced request is added.
  const steps = [
    [store.scheduleUnreadCountsRefresh, 1999, []],
    [store.scheduleUnreadCountsRefresh, 1999, []],
    [() => {}, 1, [{}]],
    [store.scheduleUnreadCountsRefresh, 1, [{}]],
    [store.triggerUnreadCountsRefresh, 2000, [{}, { force: true }]],
  ] as const
  for (const [step, waitMs, requests] of steps) {
    step()
    vi.advanceTimersByTime(waitMs)
    await new Promise(setImmediate)
    expect(main.callsOf('refreshUnreadCounts')).toEqual(requests)
  }
  expect(store.accounts).toBe(accounts)
})

test('drafts that could not be saved stay marked in the view of all accounts, whichever account has changed', async () => {
  const { store, main, accountId } = await openReadingStore()
  // Each answer names the account it was asked for, so the resulting set shows which accounts were
  // read.
  main.intercept('listFailedDraftIds', (_answer, query) => ({
    success: true,
    data: [`draft of ${(query as { accountId: string }).accountId}`],
  }))
  const detach = store.attachEventBus()
  afterUse(detach)
  const allDrafts = store.accounts.map(({ id }) => `draft of ${id}`)
  store.setAccountScope(null)
  // The set is replaced as a whole, so reading only the changed account would drop the marks of
  // the others.
  main.push('onEmailsUpdated', { accountId, folderId: null })
  await expect.poll(() => [...store.failedDraftIds]).toEqual(allDrafts)
  store.setAccountScope(accountId)
  await store.refreshFailedDraftIds()
  // A failed read keeps the last set.
  main.intercept('listFailedDraftIds', () => FAILURE)
  await store.refreshFailedDraftIds()
  expect([...store.failedDraftIds]).toEqual([`draft of ${accountId}`])
})

test('the number on the icon adds up all inboxes, and prefers the counts of the cache', async () => {
  const { store, accountId } = await openReadingStore()
  store.accounts = store.accounts.map(account => {
    const primary = account.folders?.primary?.map(folder => ({ ...folder, unreadCount: 5 }))
    return { ...account, folders: { ...account.folders, primary } }
  })
  // The cached 2 replaces the folder's 5 for this account, and the other two accounts fall back to
  // their 5. The 100 is not added, because the sum runs over the roster and not over this map.
  store.inboxUnreadByAccount = new Map([
    [accountId, 2],
    ['gmail-removed', 100],
  ])
  expect([store.accounts.length, store.dockBadgeCount]).toEqual([3, 2 + 5 + 5])
})

test('when there are too many sticky rows, those in the list window are kept longest', async () => {
  const { store, deliverThread } = await openReadingStore()
  store.emails = await deliverThread(1)
  store.noteUnreadStickyRead('read in the whole list', null)
  store.activeFilter = 'unread'
  for (const { id, threadId } of store.emails) store.noteUnreadStickyRead(id, threadId)
  // The row in the window is older than all of these, so dropping the oldest first would lose it.
  // Instead e0 goes, and e1 comes right after the row.
  for (let count = 0; count < MAX_STICKY_IDS; count++) store.noteUnreadStickyRead(`e${count}`, `t${count}`)

  expect([...store.unreadStickyEmailIds].slice(0, 2)).toEqual([store.emails[0]?.id, 'e1'])
  expect([...store.unreadStickyThreadIds].slice(0, 2)).toEqual([store.emails[0]?.threadId, 't1'])
  expect(store.unreadStickyEmailIds.size).toBe(MAX_STICKY_IDS)
})

test('all loaded rows of a long unread list stay there when they are marked as read at once', async () => {
  const { store, main, deliverThread } = await openReadingStore()
  const [row] = await deliverThread(1)
  if (!row) throw new Error('No message was delivered')
  store.activeFilter = 'unread'
  // Copies of one delivered row with distinct message and thread ids, so that each takes its own
  // place in both sticky sets.
  store.emails = Array.from({ length: 500 }, (_, n) => ({
    ...row,
    id: `e${n}`,
    threadId: `t${n}`,
    unread: true,
  }))
  const ids = store.emails.map(({ id }) => id)
  main.intercept('markReadBatch', () => ({ success: true, data: true }))
  await store.bulkMarkRead({ ids, isRead: true })
  // Comparing the whole list also checks the order, and that no loaded row was pushed out by a
  // later one.
  expect([...store.unreadStickyEmailIds]).toEqual(ids)
  expect(store.unreadStickyThreadIds.size).toBe(ids.length)
})
