/*
 * Checks the merged trash list of several accounts against test mail servers: which rows it shows,
 * and what a load of older mail reports, while accounts are paged, fail or go offline. All tests
 * but the last deliver dated mail, cache a first page for each account, read the window, load more
 * and read again. The oldest message pulled for an account is its bottom, and the highest bottom
 * among reachable accounts is the floor. Rows below the floor stay hidden until a load lowers it,
 * so the expected counts follow from the dates and from pages of 50.
 */
import { expect, test } from 'vitest'
import { refusal } from '#local-backend/answers.ts'
import { registerTerminalAuthFailure } from '#main/mail-api/direct/auth-failure-gate.ts'
import { rawMail } from '#tests/support/mail-servers/raw-mail.ts'
import {
  filedEmail,
  folderOf,
  idsOf,
  openQuietMailbox,
  openWithoutStream,
} from '#tests/support/mailbox/listed-mail.ts'
import { createImapMailbox } from '#tests/support/mailbox/open-mailbox.ts'
import { LIST_ROUTE } from '#tests/support/mailbox/open-sync.ts'
import { openRelay } from '#tests/support/relay.ts'
import { kickoffAggregateSync, listFromCacheAggregate, loadMoreAggregate } from './all-accounts.ts'
import { listFromRemote } from './remote-page.ts'
import { listWindowRead } from './window-read.ts'

const SMALL = { messagesPerMailbox: 5 }
/**
 * Lies on a whole minute, because the Date header written for IMAP keeps no milliseconds. From
 * 23:00, 130 messages one minute apart reach back to 20:51 and so stay within one UTC day.
 */
const START = Date.UTC(2025, 5, 1, 23)
const HOUR = 3_600_000

test.each([
  ['all mail', {}],
  ['unread mail', { filterUnread: true }],
])('the merged list of %s has no gap, and loading older pages reaches every message', async (_, filters) => {
  const world = await createImapMailbox(SMALL)
  const { mailbox, mail } = world
  // Empties the server first, so that the expected dates hold nothing else. The result runs from
  // newest to oldest, on which `gmail.slice(-1)` relies below.
  const deliver = (provider: 'gmail' | 'outlook', count: number, timeOf: (n: number) => number) => {
    const server = mail.of(provider)
    const folderIds = [server.folderId('trash')]
    for (const { id } of server.messages) server.remove(id)
    return Array.from({ length: count }, (_, n) => server.deliver({ folderIds, date: timeOf(n) }))
  }
  // Gmail has more messages of one day than two pages hold, and Outlook a page that ends among messages of one time.
  const gmail = deliver('gmail', 160, n => START - (n < 130 ? n * 60_000 : n * HOUR))
  // Messages 45 to 59 share the time START - 135 h. A page of 50 ends after five of these fifteen,
  // so a next pull that left out the bottom's own time would lose the other ten.
  const outlook = deliver('outlook', 120, n => START - (n >= 45 && n < 60 ? 45 : n) * 3 * HOUR)
  const imapTimes = Array.from({ length: 60 }, (_, n) => START - n * 2 * HOUR)
  const imap = await world.connectOtherClient()
  for (const time of imapTimes.toReversed()) {
    const date = new Date(time)
    await imap.append('Trash', rawMail(`Date: ${date.toUTCString()}`, 'Subject: Old', '', 'Hi'), [], date)
  }
  // The whole expected list: 160 + 120 + 60 = 340 dates, newest first.
  const times = [...[...gmail, ...outlook].map(({ date }) => date), ...imapTimes].toSorted((a, b) => b - a)
  await openWithoutStream(world)
  const accountIds = [mail.of('gmail').accountId, mail.of('outlook').accountId, world.accountId]
  world.service.registerAccounts(accountIds.flatMap(id => mailbox.accounts.get(id) ?? []))

  for (const accountId of accountIds)
    await listFromRemote(mailbox, { ...folderOf(mailbox, accountId, 'trash'), ...filters })
  const strayFolder = folderOf(mailbox, mail.of('gmail').accountId, 'trash')
  // Gmail's oldest message, at START - 159 h, enters the cache without a pull and lies far below
  // Gmail's bottom. Without a floor it would show with a gap above it. It is unread so that it
  // passes the filter of the second case too.
  const strays = gmail.slice(-1).map(({ id, date }) => filedEmail(strayFolder, id, date, { unread: true }))
  await world.stores().storage.setEmails(strays)

  // The limit exceeds the 340 messages, so only the floor can cut the list short.
  const list = { folderKey: 'trash', limit: 1000, ...filters } as const
  for (let loads = 0; ; loads++) {
    const window = await listWindowRead(mailbox, { ...list, op: 'reload' })
    const listed = window.emails.map(({ date }) => Date.parse(date))
    // While more remains, the rows must be an unbroken beginning of the expected dates: one
    // missing message would shift those after it.
    expect(listed).toEqual(window.hasMoreBelow ? times.slice(0, listed.length) : times)
    const page = await listFromCacheAggregate(mailbox, { ...list, applyFloor: true })
    expect([idsOf(page), page.hasMore]).toEqual([idsOf(window), window.hasMoreBelow])
    // A load must make progress for as long as the window promises more. In the last round no
    // folder has an open end, so it has to report false.
    expect(await loadMoreAggregate(mailbox, list)).toEqual({ advanced: window.hasMoreBelow })
    if (!window.hasMoreBelow) break
    // Stops a list that never completes: one still open at loads = 8 fails here.
    expect(loads).toBeLessThan(8)
  }
})

/** Caches the first 50 of 60 messages of each account: of one hour at Gmail, of two days at Outlook. */
const openHalfCached = async () => {
  const world = await openQuietMailbox()
  const { mailbox, mail, stores } = world
  const [gmail, outlook] = [mail.of('gmail'), mail.of('outlook')]
  const deliver = async (server: typeof gmail, intervalMs: number) => {
    const folderIds = [server.folderId('trash')]
    for (const { id } of server.messages) server.remove(id)
    for (let n = 0; n < 60; n++) server.deliver({ folderIds, date: START - n * intervalMs })
    await listFromRemote(mailbox, folderOf(mailbox, server.accountId, 'trash'))
  }
  // Gmail's bottom becomes START - 49 min and Outlook's START - 49 h. With both reachable, the
  // floor hides Outlook's cached mail except its newest message.
  await deliver(gmail, 60_000)
  await deliver(outlook, HOUR)

  const list = { folderKey: 'trash', limit: 1000 } as const
  return {
    gmail,
    rateLimitGate: mailbox.rateLimitGate,
    opsService: stores().opsService,
    loadMore: () => loadMoreAggregate(mailbox, list),
    // Gives the rows shown for Gmail, those for Outlook, and whether more follows.
    async countRows() {
      const { emails, hasMoreBelow } = await listWindowRead(mailbox, { ...list, op: 'reload' })
      const countOf = (id: string) => emails.filter(({ accountId }) => accountId === id).length
      return [countOf(gmail.accountId), countOf(outlook.accountId), hasMoreBelow]
    },
  }
}

test('an account that waits for a new sign-in does not end the list for the others', async () => {
  const { gmail, loadMore, countRows } = await openHalfCached()
  registerTerminalAuthFailure(gmail.accountId, 'needs_reauth')
  expect(await loadMore()).toEqual({ advanced: true })
  // Gmail's bottom no longer counts for the floor, so its 50 cached rows stand beside Outlook's
  // complete 60. Its ten unloaded messages keep the last value true.
  expect(await countRows()).toEqual([50, 60, true])
})

test('an outage of one provider does not end the list for the others, and a load tries it again at their end', async () => {
  const { gmail, rateLimitGate, loadMore, countRows } = await openHalfCached()
  rateLimitGate.recordProviderOutage(gmail.accountId)
  expect(await loadMore()).toEqual({ advanced: true })
  expect(await countRows()).toEqual([50, 60, true])
  // Only Gmail has more now, so the load tries it in spite of the outage.
  const folderIds = [gmail.folderId('trash')]
  // Raises Gmail to 120 messages, so that it still has more after the next load. With 60 it would
  // end there and leave no floor to check.
  for (let n = 60; n < 120; n++) gmail.deliver({ folderIds, date: START - n * 60_000 })
  // The pull first gets the 50 cached messages of that day again, and the page after it moves the
  // bottom to minute 99. Outlook's messages at minutes 0 and 60 lie above that, the one at 120
  // below.
  expect(await loadMore()).toEqual({ advanced: true })
  // Gmail has answered, so no mail of Outlook shows below its own.
  expect(await countRows()).toEqual([100, 2, true])
})

test('an account whose server is out of reach does not end the list for the others', async () => {
  const world = await createImapMailbox(SMALL)
  const { account, accountId, mailbox, mail } = world
  const line = await openRelay({ port: account.tlsPort })
  // Leads the account's connection through the relay, which the test can cut.
  world.rotateLogin(account.password, { ...account, tlsPort: line.port })
  const imap = await world.connectOtherClient()
  for (let n = 59; n >= 0; n--) {
    const date = new Date(START - n * 60_000)
    await imap.append('Trash', rawMail(`Date: ${date.toUTCString()}`, 'Subject: Old', '', 'Hi'), [], date)
  }
  const gmail = mail.of('gmail')
  const folderIds = [gmail.folderId('trash')]
  for (const { id } of gmail.messages) gmail.remove(id)
  for (let n = 0; n < 60; n++) gmail.deliver({ folderIds, date: START - n * HOUR })
  await openWithoutStream(world)
  for (const id of [accountId, gmail.accountId])
    await listFromRemote(mailbox, { ...folderOf(mailbox, id, 'trash'), limit: 50 })

  const list = { folderKey: 'trash', limit: 1000 } as const
  const countGmail = async () => {
    const { emails } = await listWindowRead(mailbox, { ...list, op: 'reload' })
    return emails.filter(email => email.accountId === gmail.accountId).length
  }
  // The IMAP bottom at START - 49 min is the floor, and only the first of Gmail's hourly messages
  // lies above it.
  expect(await countGmail()).toBe(1)
  const repair = line.takeDown()
  const inbox = folderOf(mailbox, accountId, 'inbox')
  await expect
    .poll(async () => {
      // The cut shows only when a request fails, so each attempt forces one. Once the account
      // counts as out of reach, its bottom hides nothing and Gmail's 50 cached rows appear.
      await world.stores().syncManager.updateFolder(accountId, inbox.folderId, { force: true })
      return countGmail()
    })
    .toBe(50)
  expect(await loadMoreAggregate(mailbox, list)).toEqual({ advanced: true })
  expect(await countGmail()).toBe(60)
  repair()
  // Gmail has ended, so the IMAP folder is the one open end left and is tried although it failed
  // before. Early attempts may still fail, hence the poll.
  await expect.poll(() => loadMoreAggregate(mailbox, list)).toEqual({ advanced: true })
})

test('without a network the list shows all that is cached, and a load finds out whether the network is back', async () => {
  const { opsService, countRows, loadMore } = await openHalfCached()
  expect(await countRows()).toEqual([50, 1, true])
  await expect
    .poll(() => {
      // Said each time, because the answer to an earlier request would prove the network.
      opsService.reportNavigator(false)
      return countRows()
    })
    .toEqual([50, 50, true])
  opsService.reportNavigator(false)
  // With no account reachable, the load falls back on all open ends and pulls the one with the
  // highest bottom, Gmail's. Its last ten messages end that folder, which counts as an advance.
  expect(await loadMore()).toEqual({ advanced: true })
})

test('a refresh fails only when every account has, and a failed load of older mail is only reported', async () => {
  const { mailbox, mail, backend, query, service } = await openQuietMailbox()
  // Leaves two accounts, so that the planned refusals can hit every one of them.
  service.registerAccounts(service.listKnownAccounts().filter(({ platform }) => platform !== 'imap'))
  for (const server of [mail.of('gmail'), mail.of('outlook')])
    server.deliver({ folderIds: [server.folderId('trash')] })
  const refuse = (times: number) =>
    backend.faults.plan(LIST_ROUTE, { answer: refusal(400, 'Out of order') }, times)
  const unread = { folderKey: 'trash', filterUnread: true } as const

  // The refresh uses up two refusals, one for each account. The other two meet the load: unread
  // mail has no bottom yet, so it asks both accounts.
  refuse(4)
  await expect(kickoffAggregateSync(mailbox, unread)).rejects.toThrow('Out of order')
  expect(await loadMoreAggregate(mailbox, unread)).toEqual({ advanced: false })
  refuse(1)
  await kickoffAggregateSync(mailbox, unread)
  // One refused account does not fail the refresh, and the single cursor shows that just the other
  // one's pull was stored.
  expect(query('SELECT count(*) FROM unread_folder_cursors')).toEqual([1])

  // Without a filter the refresh goes through the sync manager instead of the list request used
  // above.
  await kickoffAggregateSync(mailbox, { folderKey: 'trash', force: true })
  const { emails } = await listFromCacheAggregate(mailbox, { folderKey: 'trash' })
  expect(new Set(emails.map(({ accountId }) => accountId)).size).toBe(2)
})
