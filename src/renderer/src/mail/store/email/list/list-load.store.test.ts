/*
 * Drives the store's list loads against a test mailbox and checks the rows, the error and the
 * loading flags that result. Where timing matters, a test holds back a call to the main process,
 * lets something else happen, and then releases it. Tests that push account or sync events call
 * `attachEventBus` first. Much of the work goes on after `loadEmails` has returned, which is why
 * many results are polled for.
 */
import { expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { refusal } from '#local-backend/answers.ts'
import { dismissAllToasts } from '#renderer/core/toasts.ts'
import { CHANGES_ROUTE, LIST_ROUTE } from '#tests/support/mailbox/open-sync.ts'
import { failureOf, numberedIds, openList } from '#tests/support/store/open-list.ts'
import { createEmailState } from '../state.ts'

test('the cached page shows before the server has answered, and stays when it fails', async () => {
  const { main, store, shownIds } = await openList(60)
  const server = Promise.withResolvers<unknown>()
  main.intercept('listFromNetwork', () => server.promise)
  store.selectedEmailId = 'm1'
  // Not awaited: `loadEmails` clears the selection and turns loading on before its first wait, so
  // both can be checked in the same tick.
  const loading = store.loadEmails()
  expect([store.selectedEmailId, store.listLoading]).toEqual([null, true])
  await expect.poll(shownIds).toEqual(numberedIds(0, 50))

  // The failed server read sets only the error, so the 50 cached rows stay.
  server.resolve(failureOf('HTTP_503'))
  await loading
  expect([store.emails.length, store.listError, store.listLoading]).toEqual([50, 'HTTP_503', false])
})

// Each row pairs a call to the main process with the store action that waits for it. Every pair
// runs four rounds: the call succeeds or fails, and the user changes the folder or signs out
// meanwhile.
test.each([
  ['listFromCache', 'loadEmails'],
  ['listFromNetwork', 'loadEmails'],
  ['listWindowRead', 'reloadListFromCache'],
  ['updateFolder', 'refreshList'],
] as const)('a slow %s shows nothing in the next folder, nor to the next user', async (operation, action) => {
  const { main, store, folder } = await openList(60)
  for (const fails of [false, true]) {
    for (const leave of ['folder', 'user']) {
      // The round before may have ended with a sign-out, so the accounts are loaded afresh.
      await store.loadAccounts()
      Object.assign(store, { activeAccountId: folder.accountId, activeFolderKey: 'trash' })
      const [asked, released] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
      const stop = main.intercept(operation, async answer => {
        // Only the first call is held. The next folder's load may use the same operation, and
        // would otherwise wait for a release that comes after it.
        stop()
        // The answer is made before the wait, so what arrives late is a real result for the folder
        // that was left.
        const result = fails ? failureOf('HTTP_503') : await answer()
        asked.resolve()
        await released.promise
        return result
      })
      const slow = store[action]()
      await asked.promise

      if (leave === 'user') main.signOut()
      else {
        // The next folder's own reads end before the release, so any later change comes from the
        // slow call.
        store.activeFolderKey = 'spam'
        await store.loadEmails({ source: 'cache' })
        await store.reloadListFromCache()
      }
      released.resolve()
      await slow
      // Both ways of leaving must end in a blank list, so a fresh state supplies the expected
      // values.
      const { emails, threadsMetadata, listError, listLoading, windowTotal, windowLaneBusy } =
        createEmailState()
      await expect
        .poll(() => store.$state)
        .toMatchObject({ emails, threadsMetadata, listError, listLoading, windowTotal, windowLaneBusy })
      expect(main.toastTexts()).toEqual([])
    }
  }
})

test('an empty folder waits for its first sync, also for one that ends during the cache read', async () => {
  const { main, store, folder, load, cacheRows, shownIds } = await openList()
  store.attachEventBus()
  const held = main.holdNext('listFromCache')
  const loading = load()
  await held.answered
  // The sync ends before the list is marked as waiting. `showCachedPage` notices it by comparing
  // `viewSyncSettledCount` from before and after the read, and settles the wait itself.
  main.push('onFolderSyncCompleted', { ...folder, ok: false })
  held.release()
  await loading
  expect([store.listAwaitingFirstSync, store.listError]).toEqual([false, 'Initial folder sync failed'])

  await load()
  // Another folder's sync must not end the wait.
  main.push('onFolderSyncCompleted', { ...folder, folderId: 'INBOX', ok: true })
  expect([store.listAwaitingFirstSync, store.listError]).toEqual([true, null])
  await cacheRows(0, 2)
  main.push('onFolderSyncCompleted', { ...folder, ok: true })
  // `settleFirstSync` reloads the rows before it drops the flag, so they can be checked right
  // after this.
  await expect.poll(() => store.listAwaitingFirstSync).toBe(false)
  expect(shownIds()).toEqual(['m0', 'm1'])
})

test.each([
  ['unread', { activeFilter: 'unread' }, { unread: true }],
  ['flagged', { filterFlagged: true }, { starred: true }],
] as const)('an empty %s list asks the server, unless it is searched', async (_, filter, fields) => {
  const { world, main, store, folder, load, shownIds } = await openList(3)
  const { id } = world.mail.of('gmail').deliver({ folderIds: [folder.folderId], ...fields })
  // A search term turns "swr" into "cache" and also rules out the question to the server for an
  // empty page.
  Object.assign(store, filter, { listSearchTerm: 'nothing' })
  await load({ source: 'swr' })
  expect([main.callsOf('listFromNetwork'), store.listAwaitingFirstSync]).toEqual([[], false])

  // A blank term counts as no search. Even with `noNetwork` the empty filtered page then leads to
  // a server read.
  store.listSearchTerm = ' '
  await load({ noNetwork: true })
  expect(shownIds()).toContain(id)
})

test('a list with a filter that no server knows loads further pages by itself until it finds mail', async () => {
  const { world, store, folder, load, shownIds } = await openList()
  const gmail = world.mail.of('gmail')
  const withFile = gmail.messages.find(({ attachments }) => attachments.length > 0)?.attachments
  const attachments = withFile ?? [{ filename: 'a.txt', mimeType: 'text/plain', content: Buffer.from('a') }]
  for (const { id } of gmail.messages) gmail.remove(id)
  const deliver = (daysAgo: number, fields: object) =>
    gmail.deliver({ folderIds: [folder.folderId], date: Date.now() - daysAgo * 86_400_000, ...fields })
  // Sixty newer messages without files are more than the first page of 50, so the one with a file,
  // 61 days old, is found only by loading on.
  for (let day = 0; day < 60; day++) deliver(day, { attachments: [] })
  const { id } = deliver(61, { attachments })
  store.activeFilter = 'with-attachments'
  await load({ source: 'swr' })
  await expect.poll(shownIds).toEqual([id])
})

test('an account without the viewed folder shows no other one, and its list loads when its folders are known', async () => {
  const { main, store, load } = await openList(3)
  store.attachEventBus()
  const { accounts } = store
  // Without folders the account has no list view: nothing is read, loading stays off, and the load
  // is remembered until a view exists.
  main.push('onAccountsUpdated', { accounts: accounts.map(account => ({ ...account, folders: {} })) })
  await load()
  expect([main.callsOf('listFromCache'), store.listLoading]).toEqual([[], false])
  main.push('onAccountsUpdated', { accounts })
  await expect.poll(() => main.callsOf('listFromNetwork')).toHaveLength(1)
})

test('all accounts: the mail of a new account appears as soon as its folders are known', async () => {
  const { main, store, folder, load } = await openList()
  store.attachEventBus()
  const { accounts } = store
  const joining = accounts.map(account =>
    account.id === folder.accountId ? { ...account, folders: {} } : account,
  )
  main.push('onAccountsUpdated', { accounts: joining })
  Object.assign(store, { activeAccountId: null, activeFolderKey: 'inbox' })
  await load()
  // The same accounts in a new array make the watcher run, but they add no account to those
  // already asked for, so no second sync starts.
  main.push('onAccountsUpdated', { accounts: [...joining] })
  await nextTick()
  expect(main.callsOf('kickoffAggregateSync')).toHaveLength(1)
  main.push('onAccountsUpdated', { accounts })
  await nextTick()
  expect(main.callsOf('kickoffAggregateSync')).toHaveLength(2)
})

test('all accounts: the mail of an account that another device has removed leaves the list', async () => {
  const { world, store, folder, load, shownIds } = await openList(3)
  store.attachEventBus()
  Object.assign(store, { activeAccountId: null, activeFolderKey: 'trash' })
  await load({ noNetwork: true })
  expect(shownIds()).toEqual(numberedIds(0, 3))
  // The removed account is missing from the next set of listed accounts, which makes the watcher
  // reload the list from the cache.
  world.mail.disconnect(folder.accountId)
  await world.service.refreshAccountsFromServer({ force: true })
  await expect.poll(shownIds).toEqual([])
})

test('the notice of a failed refresh replaces the last one, and names the provider that has trouble, if it is the viewed account’s', async () => {
  const { main, store, folder } = await openList()
  // Fixed as online, because an offline window gets a different notice.
  vi.stubGlobal('navigator', { onLine: true })
  main.intercept('updateFolder', () => failureOf('HTTP_503'))
  await store.refreshList()
  const outage = { provider: 'gmail', state: 'degraded', reason: '503', since: 1, lastOkAt: null } as const
  // The same outage is reported for the viewed account and then for another one; only the first
  // may name the provider. Expecting exactly one toast also shows that the earlier notice was
  // replaced.
  for (const [accountId, text] of [
    [folder.accountId, /^Gmail /],
    ['gmail-another', /could not be refreshed/],
  ] as const) {
    main.push('onProviderHealthChanged', { degraded: [{ ...outage, accountId }] })
    await store.refreshList()
    expect(main.toastTexts()).toEqual([expect.stringMatching(text)])
  }

  // In the view of all accounts the trouble of a removed account does not count either.
  Object.assign(store, { activeAccountId: null, activeFolderKey: 'inbox' })
  main.intercept('kickoffAggregateSync', () => failureOf('HTTP_400'))
  await store.refreshList()
  expect(main.toastTexts()[0]).toMatch(/could not be refreshed/)
})

test('an empty folder that could not be read counts as loading while the user tries again', async () => {
  const { main, store } = await openList()
  store.emails = []
  main.intercept('updateFolder', () => failureOf('HTTP_503'))
  await store.refreshList()
  expect([store.listError, store.listFillPending]).toEqual([expect.any(String), false])
  const held = main.holdNext('updateFolder')
  const refreshed = store.refreshList()
  // While the retry hangs, the old error must be gone and the empty list must count as loading.
  await held.answered
  expect([store.listError, store.listFillPending]).toEqual([null, true])
  held.release()
  await refreshed
  expect(store.listFillPending).toBe(false)
})

test('all accounts: an empty cache is filled, one failing account is no error, all failing are one toast', async () => {
  const { world, main, store, load } = await openList()
  Object.assign(store, { activeAccountId: null, activeFolderKey: 'inbox' })
  const held = main.holdNext('kickoffAggregateSync')
  // Only the first cached page is forced to be empty. The rows come later through
  // `reloadListFromCache`, which `reloadAfterSyncs` calls once the held sync has ended.
  main.intercept('listFromCacheAggregate', () => ({ success: true, data: { emails: [], hasMore: false } }))
  await load()
  await held.answered
  // `loadAllAccounts` does not wait for the syncs, so `listLoading` is already off while
  // `listFillPending` still covers them.
  expect([store.listLoading, store.listFillPending, store.emails]).toEqual([false, true, []])
  held.release()
  await expect.poll(() => store.listFillPending).toBe(false)
  const { emails } = store
  expect(new Set(emails.map(({ accountId }) => accountId)).size).toBeGreaterThan(1)

  const pushesBefore = world.pushed('onFolderSyncCompleted').length
  for (const route of [LIST_ROUTE, CHANGES_ROUTE] as const)
    world.backend.faults.plan(route, { answer: refusal(400, 'Out of order') })
  await store.refreshList()
  const outcomes = world
    .pushed('onFolderSyncCompleted')
    .slice(pushesBefore)
    .map(({ ok }) => ok)
  // A set of size 2 means that both outcomes occurred, success and failure. Such a mixed result
  // leaves no error and no toast.
  expect([new Set(outcomes).size, store.listError, main.toastTexts()]).toEqual([2, null, []])

  await world.backend.close()
  for (const [onLine, text] of [
    [true, /could not be refreshed/],
    [false, /offline/],
  ] as const) {
    vi.stubGlobal('navigator', { onLine })
    // Clears the notice of the round before, so the one toast found below belongs to this refresh.
    dismissAllToasts()
    await store.refreshList()
    expect([store.emails, store.listError, main.toastTexts()]).toEqual([
      emails,
      expect.any(String),
      [expect.stringMatching(text)],
    ])
  }
})
