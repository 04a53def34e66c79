/*
 * Drives the email store's list window through paging, jumps, reloads and network pulls, and
 * compares the shown rows with what the mailbox holds. A test opens a list or a whole mailbox,
 * puts mail into the cache or onto the mail servers, runs store operations and then reads the rows
 * together with the gap above them. Message ids count down in age: m0 is the newest at the start,
 * and mail that arrives later gets negative numbers. Some tests intercept, hold or count the main
 * process calls to force failures and overlaps. The row counts follow from the window's limits, so
 * a change of page size, reload slack or retained rows changes the expected numbers too.
 */
import { expect, test, vi } from 'vitest'
import { watch } from 'vue'
import { listFromRemote } from '#main/mail/mailbox/lists/remote-page.ts'
import { recordOf } from '#shared/outside-values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { rawMail } from '#tests/support/mail-servers/raw-mail.ts'
import { folderOf, openQuietMailbox, openWithoutStream } from '#tests/support/mailbox/listed-mail.ts'
import { createImapMailbox } from '#tests/support/mailbox/open-mailbox.ts'
import { failureOf, NEWEST_MS, numberedIds, openList } from '#tests/support/store/open-list.ts'
import { openStores } from '#tests/support/store/open-stores.ts'
import { useAccountsStore } from '../../accounts.ts'
import { useEmailStore } from '../email-store.ts'

/**
 * A read that succeeds but finds nothing, unlike a failed one. A jump that gets it returns false
 * and leaves the window alone.
 */
const NO_ROWS = {
  success: true,
  data: {
    emails: [],
    threads: {},
    truncated: false,
    hasMoreBelow: null,
    geometry: { total: 0, aboveTop: 0 },
  },
}

// Each step puts three newer messages into the cache and runs a page between two reloads, so the
// operations overlap.
test('paging down and up again meets every message once and in order, while new mail arrives', async () => {
  const { store, load, cacheRows, shownIds } = await openList(1200)
  const largest = { rows: 0, threads: 0 }
  watch(
    () => store.emails,
    ({ length }) => {
      // The synchronous watcher sees each replacement of the rows, so even a brief excess over the
      // 500 retained rows would be recorded. setRows assigns the metadata before the rows, so both
      // sizes belong to the same state here.
      largest.rows = Math.max(largest.rows, length)
      largest.threads = Math.max(largest.threads, store.threadsMetadata.size)
    },
    { flush: 'sync' },
  )
  let newest = 0
  const withNewMail = async (page: () => Promise<void>) => {
    await cacheRows(newest - 3, newest)
    newest -= 3
    await Promise.all([store.reloadListFromCache(), page(), store.reloadListFromCache()])
    // The first shown number is the newest number plus the rows hidden above. With newest at -6
    // and a gap of 50 the window begins at m44.
    const first = newest + store.windowHeadGap
    expect(shownIds()).toEqual(numberedIds(first, first + store.emails.length))
    expect(store.windowTotal).toBe(1200 - newest)
  }

  await load()
  while (store.listHasMore) await withNewMail(() => store.loadMoreEmails('scroll'))
  expect(shownIds()).toEqual(numberedIds(700, 1200))
  while (store.windowHeadGap > 0) await withNewMail(store.loadWindowUp)
  // With no gap above, prependNewerRows returns without reading, so the reloads alone must bring
  // the last three messages.
  await withNewMail(store.loadWindowUp)
  // There is more below again, because rows were cut off at the end of the window while it moved
  // up.
  expect([shownIds()[0], store.listHasMore, largest]).toEqual([
    `m${newest}`,
    true,
    { rows: 500, threads: 500 },
  ])
})

// Scrolling through 700 messages cuts the first 200 from the window, so the selected rows survive
// only in what keepSelectedRows sets aside.
test('an action changes messages that were selected far above the window, but none that have left the folder', async () => {
  const { world, store, load, folder, shownIds } = await openList(700)
  const { accountId } = folder
  await load()
  // The user's own reply in Sent was selected with its conversation.
  const sent = { ...store.emails[0], id: 'answer', folders: ['SENT'] } as EmailRow
  // The reply is not a row of the list. Once m0 has left the window, keepSelectedRows finds the
  // reply through these cached members of m0's conversation.
  store.cacheThreadMembers('thread-m0', store.emails.slice(0, 1).concat(sent))
  store.syncSelectedEmails(new Set(['m0', 'answer', 'm1', 'm2']))
  while (store.listHasMore) await store.loadMoreEmails('scroll')
  expect(shownIds()).toEqual(numberedIds(200, 700))
  const reached = () => store.buildBulkItems(['m0', 'answer', 'm1', 'm2']).map(({ emailId }) => emailId)
  expect(reached()).toEqual(['m0', 'answer', 'm1', 'm2'])

  // The next read no longer reports m1 among the selected ids, so it counts as gone and its row is
  // not kept.
  await world.stores().storage.removeEmailFromFolder('m1', accountId, folder.folderId)
  await store.reloadListFromCache()
  expect(reached()).toEqual(['m0', 'answer', 'm2'])
  expect(store.buildBulkItems(['m2'])).toMatchObject([{ emailId: 'm2', ...folder }])
  await store.bulkMove(['m2'], 'INBOX')
  await store.reloadListFromCache()
  expect(reached()).toEqual(['m0', 'answer'])
})

// The reload may read 50 shown rows plus 450 extra, 500 in all, so the 300 new and 50 old rows
// fit. It has no upper bound, since nothing is hidden above.
test('the mail of a whole night pushes no message out of the window', async () => {
  const { store, load, cacheRows, shownIds } = await openList(100)
  await load()
  expect(shownIds()).toEqual(numberedIds(0, 50))
  await cacheRows(-300, 0)
  await store.reloadListFromCache()
  expect(shownIds()).toEqual(numberedIds(-300, 50))
})

test('new mail arrives at the top of a list, also when the user was far down in the previous one', async () => {
  const { store, load, cacheRows, shownIds } = await openList(100)
  await load()
  // The second load must forget this place. If it stayed set, the truncated reload would count as
  // crowded and read again from row max(0, 40 - 500) = 0, which would leave m0 on top.
  store.windowPlaceId = 'm40'
  await load()
  await cacheRows(-1000, 0)
  await store.reloadListFromCache()
  expect(shownIds()[0]).toBe('m-1000')
})

// Without rows there is no lower bound to read down to, so reload goes straight to the newest 100
// and does not use its larger limit.
test('an empty list begins with one page, however much mail is cached meanwhile', async () => {
  const { store, shownIds } = await openList(400)
  await store.reloadListFromCache()
  expect(shownIds()).toEqual(numberedIds(0, 100))
})

test('the window jumps, stays where a read finds nothing or fails, and starts over when its rows are gone', async () => {
  const { world, main, store, load, shownIds } = await openList(400)
  const geometry = () => [shownIds()[0], store.emails.length, store.windowHeadGap, store.listHasMore]
  await load()
  // A jump to a cursor also shows ten rows above it: m190 to m299 are 110 rows. A jump to an index
  // begins exactly there.
  await store.jumpToWindowCursor({ ts: NEWEST_MS - 200_000, id: 'm200' })
  expect(geometry()).toEqual(['m190', 110, 190, true])
  await store.jumpToWindowIndex(350)
  expect(geometry()).toEqual(['m350', 50, 350, false])

  const stopEmpty = main.intercept('listWindowRead', () => NO_ROWS)
  // The last of the 400 rows has index 399, so this target lies just past the end.
  await store.jumpToWindowIndex(400)
  stopEmpty()
  // A failure, an answer without data and one with null must all end as a null outcome. Reload
  // does not take null for "empty", or it would throw the user back to the top.
  for (const answer of [failureOf('closed'), { success: true }, { success: true, data: null }]) {
    const stop = main.intercept('listWindowRead', () => answer)
    await Promise.all([store.jumpToWindowTop(), store.loadWindowUp(), store.reloadListFromCache()])
    stop()
  }
  expect([...geometry(), store.listError]).toEqual(['m350', 50, 350, false, null])

  // This removes m350 to m399, all that lies within the bounds of the next reload. It comes back
  // empty and is followed by a read of the newest 100 rows.
  for (const id of shownIds()) await world.stores().storage.deleteEmail(id)
  await store.reloadListFromCache()
  expect(geometry()).toEqual(['m0', 100, 0, true])
})

test('waiting reloads fold into one, which a jump drops unless it finds nothing', async () => {
  const { main, store, load } = await openList(300)
  await load()
  const readsWhileHeld = async (...operations: (() => Promise<void>)[]) => {
    // Holding the first read keeps the lane occupied, so the operations given to this helper have
    // to wait. Only the reads made after that one are returned.
    const held = main.holdNext('listWindowRead')
    const running = store.reloadListFromCache()
    await held.answered
    const before = main.callsOf('listWindowRead').length
    main.intercept('listWindowRead', (answer, request) =>
      recordOf(request).targetIndex === 999 ? NO_ROWS : answer(),
    )
    const waiting = operations.map(operation => operation())
    expect(store.windowLaneBusy).toBe(true)
    held.release()
    await Promise.all([running, ...waiting])
    expect(store.windowLaneBusy).toBe(false)
    return main.callsOf('listWindowRead').slice(before)
  }
  const reload = store.reloadListFromCache
  expect(await readsWhileHeld(reload, reload, reload)).toMatchObject([{ op: 'reload' }])
  expect(await readsWhileHeld(reload, () => store.jumpToWindowIndex(200))).toMatchObject([{ op: 'jump' }])
  // The jump runs first although it was requested last. As it finds nothing and leaves the old
  // rows, the waiting reload is still needed.
  expect(await readsWhileHeld(reload, () => store.jumpToWindowIndex(999))).toMatchObject([
    { op: 'jump' },
    { op: 'reload' },
  ])
})

test.each(['gmail', 'imap', 'all accounts'] as const)(
  'older pages of %s reach the oldest message without a gap, through a busy day and where old mail was removed from the cache',
  async scope => {
    const world = await createImapMailbox({ messagesPerMailbox: 5 })
    // The newest 160 messages lie one minute apart, more than three pages within three hours. The
    // other 30 are an hour apart and begin 160 hours back, so paging by date must first get
    // through the dense part.
    const times = Array.from({ length: 190 }, (_, n) => NEWEST_MS - n * (n < 160 ? 60_000 : 3_600_000))
    const gmail = world.mail.of('gmail')
    for (const server of [gmail, world.mail.of('outlook')])
      for (const { id } of server.messages) server.remove(id)
    const imap = await world.connectOtherClient()
    // Oldest first, as mail would arrive. For all accounts the messages alternate, which gives
    // each of the two accounts 95.
    for (const [n, time] of times.toReversed().entries()) {
      const date = new Date(time)
      if (scope === 'gmail' || (scope === 'all accounts' && n % 2 === 0))
        gmail.deliver({ folderIds: [gmail.folderId('trash')], date: time })
      else
        await imap.append('Trash', rawMail(`Date: ${date.toUTCString()}`, 'Subject: Old', '', 'Hi'), [], date)
    }
    await openWithoutStream(world)
    openStores(world)
    const store = useEmailStore()
    await useAccountsStore().load()
    store.activeFolderKey = 'trash'
    const accountIds = { gmail: [gmail.accountId], imap: [world.accountId] }
    // Each account is loaded by itself first, so that the combined list can begin from the cache
    // without the network.
    for (const accountId of scope === 'all accounts' ? Object.values(accountIds).flat() : accountIds[scope]) {
      store.activeAccountId = accountId
      await store.loadEmails()
    }
    if (scope === 'all accounts') store.activeAccountId = null
    await store.loadEmails({ noNetwork: true })
    await store.reloadListFromCache()

    const shownTimes = () => store.emails.map(({ date }) => Date.parse(date))
    expect(store.emails.length).toBeLessThanOrEqual(100)
    // Expires rows 100 to 119 and deletes them from the cache, which makes a hole in the middle of
    // what was loaded.
    const sweep = async () => {
      const { storage } = world.stores()
      const swept = await storage.getStoredEmails(store.emails.slice(100, 120).map(({ id }) => id))
      await storage.setEmails(swept.map(email => ({ ...email, expiresAt: '2020-01-01T00:00:00.000Z' })))
      expect(await storage.deleteExpiredEmails('2020-01-01T00:00:00.000Z')).toMatchObject({ deleted: 20 })
      await store.reloadListFromCache()
    }
    let isSwept = false
    while (store.listHasMore) {
      // The sweep waits for more than 120 rows, so that it removes 20 full rows and leaves older
      // ones below the hole.
      if (isSwept || store.emails.length <= 120) await store.loadMoreEmails('scroll')
      else {
        await sweep()
        isSwept = true
      }
      // The rows must be an unbroken start of the full list after each step, also right after the
      // sweep: rows from below the hole may not close up to those above it.
      expect([shownTimes(), store.loadMoreFailed]).toEqual([times.slice(0, store.emails.length), false])
    }
    // Checking isSwept proves that the list grew long enough for the sweep to run.
    expect([isSwept, shownTimes()]).toEqual([true, times])
  },
)

test('all accounts: the place in the list stays when the network returns, and what was missing above it comes', async () => {
  const world = await openQuietMailbox()
  const { mailbox, mail, stores } = world
  const deliver = async (provider: 'gmail' | 'outlook', count: number, intervalMs: number) => {
    const server = mail.of(provider)
    for (const { id } of server.messages) server.remove(id)
    const folderIds = [server.folderId('trash')]
    const sent = Array.from({ length: count }, (_, n) =>
      server.deliver({ folderIds, date: NEWEST_MS - n * intervalMs, attachments: [] }),
    )
    await listFromRemote(mailbox, folderOf(mailbox, server.accountId, 'trash'))
    return sent
  }
  // The first 50 messages of each account are cached, which are from one hour and from two days.
  const sent = [...(await deliver('gmail', 190, 60_000)), ...(await deliver('outlook', 50, 3_600_000))]
  openStores(world)
  const store = useEmailStore()
  await useAccountsStore().load()
  Object.assign(store, { activeAccountId: null, activeFolderKey: 'trash' })
  const { opsService } = stores()
  await store.loadEmails({ noNetwork: true })
  await expect
    .poll(async () => {
      opsService.reportNavigator(false)
      await store.loadWindowDown()
      return store.emails.length
    })
    .toBe(100)
  const shownIds = store.emails.map(({ id }) => id)
  // Row 90 is the Outlook message from 40 hours back, well below the Gmail mail that is still
  // missing, which starts 50 minutes back.
  store.windowPlaceId = shownIds[90] ?? null

  opsService.reportNavigator(true)
  // When a reload newly reports a gap, it triggers loadMoreEmails with "gap", and closeGap pulls
  // pages until none is left. The 140 missing messages make 240 rows, more than the 100 that were
  // shown.
  await store.reloadListFromCache()
  expect(store.emails.map(({ id }) => id)).toEqual(shownIds)
  await expect
    .poll(() => store.emails.map(({ date }) => Date.parse(date)))
    .toEqual(sent.map(({ date }) => date).toSorted((a, b) => b - a))
  expect(store.loadMoreFailed).toBe(false)
})

test('all accounts: a tab reaches its oldest message below the mail of an account without tabs', async () => {
  const world = await createImapMailbox({ messagesPerMailbox: 5 })
  const gmail = world.mail.of('gmail')
  for (const { id } of gmail.messages) gmail.remove(id)
  // The newest of these is two hours old, while the IMAP mail below is at most 59 minutes old. How
  // far the IMAP account is cached must therefore not limit the tab.
  const times = Array.from({ length: 60 }, (_, n) => NEWEST_MS - (n + 2) * 3_600_000)
  for (const date of times) gmail.deliver({ category: 'social', date })
  const imap = await world.connectOtherClient()
  for (let n = 59; n >= 0; n--) {
    const date = new Date(NEWEST_MS - n * 60_000)
    await imap.append('INBOX', rawMail(`Date: ${date.toUTCString()}`, 'Subject: New', '', 'Hi'), [], date)
  }
  await openWithoutStream(world)
  openStores(world)
  const store = useEmailStore()
  await useAccountsStore().load()
  for (const accountId of [gmail.accountId, world.accountId]) {
    store.activeAccountId = accountId
    await store.loadEmails()
  }
  store.activeAccountId = null
  store.activeCategory = 'social'
  await store.loadEmails({ noNetwork: true })
  await store.reloadListFromCache()

  const shownTimes = () => store.emails.map(({ date }) => Date.parse(date))
  expect(shownTimes()).toEqual(times.slice(0, 50))
  await store.loadMoreEmails('scroll')
  expect(shownTimes()).toEqual(times)
})

test('a page that brings nothing is tried three more times, and not after the list is cleared', async () => {
  const { world, main, store, folder, load } = await openList(10)
  // Without this the list would count as complete, and loadMoreEmails would return before asking
  // the network.
  await world.mailbox.cache?.setHasMore(folder.accountId, folder.folderId, true)
  await load()
  main.intercept('listFromNetwork', () => failureOf('HTTP_503'))
  // Only the timeouts are faked, because the helper below needs a real setImmediate to let a
  // running load finish.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  afterUse(() => void vi.useRealTimers())
  const pullsAfterDelay = async () => {
    vi.advanceTimersByTime(1500)
    while (store.listLoadingMore) await new Promise(setImmediate)
    return main.callsOf('listFromNetwork').length
  }

  // The second call returns early, as the first has already marked the list as loading. Together
  // they make one pull.
  await Promise.all([store.loadMoreEmails('scroll'), store.loadMoreEmails('scroll')])
  expect([store.loadMoreFailed, store.listHasMore, store.emails.length]).toEqual([true, true, 10])
  // Retries run as "auto_fill", which does not reset the counter. The first pull and three retries
  // make four, and the last delay adds none.
  for (const pulls of [2, 3, 4, 4]) expect(await pullsAfterDelay()).toBe(pulls)

  // An explicit request resets the counter, makes the fifth pull and schedules another retry,
  // which must not fire once the list is loaded anew.
  await store.loadMoreEmails('explicit_pager')
  await store.loadEmails({ source: 'cache' })
  expect([await pullsAfterDelay(), store.loadMoreFailed]).toEqual([5, false])
})
