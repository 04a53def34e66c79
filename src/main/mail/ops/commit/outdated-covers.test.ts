/*
 * Checks which side wins when the user's own changes meet news from the server: a later change by
 * another device must show, while an outdated answer must not undo what the user did. The tests
 * open a mailbox with delivered mail, change it through the app's calls and let the queue settle
 * before `followFeed` reads the news. That order matters, because the cases are about changes that
 * the server has already confirmed. The last three replace an API call to control what arrives
 * late.
 */
import { expect, test, vi } from 'vitest'
import { CONFIRMED_TTL_MS } from '#db-worker/op-queue/queue-conditions.ts'
import { dataOf } from '#tests/support/data-of.ts'
import { COUNTS_ROUTE } from '#tests/support/mailbox/open-badges.ts'
import { openMailCalls } from '#tests/support/mailbox/open-mail-calls.ts'
import { USER } from '#tests/support/mailbox/open-mailbox.ts'
import { markFolderReadViaOps } from '../../mailbox/unread/folder-read.ts'
import { SYNC_CONFIG } from '../../tuning.ts'

/** Each folder of an Outlook account is polled at least this often. */
const OUTLOOK_POLL_MS = 5 * 60_000

const openInbox = async (count: number, provider: 'gmail' | 'outlook' = 'gmail') => {
  const opened = await openMailCalls()
  const server = opened.mail.of(provider)
  const { accountId } = server
  const folderId = server.folderId('inbox')
  const items = Array.from({ length: count }, () => server.deliver()).map(({ id }) => ({
    emailId: id,
    accountId,
    folderId,
  }))
  // Reads both folders once after the deliveries, so the mail is already stored on the device when
  // a test acts on it.
  await opened.pull(accountId, folderId, server.folderId('trash'))
  // Sets the test's clock to `afterMs` and one millisecond past the real time, then reads the
  // news. With a real time of 1,000, a clock at 400 and `afterMs` 50, it advances by 651 to 1,051.
  const followFeed = (afterMs: number = SYNC_CONFIG.feedLagMs) => {
    const { syncManager } = opened.stores()
    // The queue uses the real time, so the test's clock must be ahead of it.
    opened.clock.advance(Date.now() + 1 + afterMs - opened.clock.now())
    return syncManager.updateFolder(accountId, folderId, { bypassThrottle: true })
  }
  // The cast promises a first item, which spares the tests a check for undefined. It holds only
  // for a `count` of at least 1.
  return { ...opened, server, accountId, folderId, items: items as [(typeof items)[0]], followFeed }
}

test.for(['gmail', 'outlook'] as const)(
  'where another device moves mail after the user shows at once: %s',
  async provider => {
    const { call, server, accountId, folderId, items, followFeed, ...world } = await openInbox(2, provider)
    const [archived, undone = archived] = items
    await dataOf(call.archive(archived))
    const { opIds } = await dataOf(call.remove(undone))
    await world.untilSettled()
    await dataOf(call.undoRemoval({ kind: 'delete', opIds }))
    await world.untilSettled()
    // With no added wait, the news still stems from the user's own changes. The archived message
    // must stay away and the undone one must stay in the inbox.
    await followFeed(0)
    expect(await world.shownIds(accountId, folderId)).toEqual([undone.emailId])

    server.update(archived.emailId, { folderIds: [folderId] })
    server.update(undone.emailId, { folderIds: [server.folderId('trash')] })
    // The other device has swapped the two messages, so the expected inbox is now the reverse of
    // the one above.
    await followFeed(OUTLOOK_POLL_MS)
    expect(await world.shownIds(accountId, folderId)).toEqual([archived.emailId])
  },
)

test('mail that another device marks as unread after the user has read it is unread at once', async () => {
  const { call, server, items, followFeed, ...world } = await openInbox(1)
  const [read] = items
  await dataOf(call.markRead({ ...read, isRead: true }))
  await world.untilSettled()
  server.update(read.emailId, { unread: true })
  await followFeed()
  expect((await world.stores().storage.getEmail(read.emailId))?.unread).toBe(true)
})

test('mail that another device has moved on stays there after a restart', async () => {
  const { call, server, items, accountId, followFeed, ...world } = await openInbox(1)
  const [moved] = items
  await dataOf(call.markSpam(moved))
  await world.untilSettled()
  server.update(moved.emailId, { folderIds: ['TRASH'] })
  await followFeed()
  // Reopening the service discards what was held in memory, so the outcome must follow from what
  // is stored.
  await world.service.close()
  await world.open(USER)
  // Makes the confirmed rows older by their whole lifetime, so the sweep below treats them as
  // expired without a real wait.
  world.query(`UPDATE op_queue SET confirmed_at = confirmed_at - ${CONFIRMED_TTL_MS}`)
  await world.stores().opsService.sweepExpiredConfirmed()
  expect(await world.shownIds(accountId, 'TRASH')).toEqual([moved.emailId])
})

test('a message that was marked unread before its whole folder was read stays read at the next news', async () => {
  const { call, server, accountId, folderId, items, followFeed, ...world } = await openInbox(1)
  const [marked] = items
  await dataOf(call.markRead({ ...marked, isRead: false }))
  await world.untilSettled()
  // Without this fault, new counts would end the change of the folder before the news comes.
  world.backend.faults.plan(COUNTS_ROUTE, { drop: 'before-effect' }, Infinity)
  await markFolderReadViaOps(world.mailbox, { accountId, folderId })
  await world.untilSettled()
  // The star only gives the feed a reason to mention the message. What counts is that the older
  // unread mark does not come back with it.
  server.update(marked.emailId, { starred: true })
  await followFeed()
  expect((await world.stores().storage.getEmail(marked.emailId))?.unread).toBe(false)
})

test('a message that is archived and starred while it opens stays so when its text comes late', async () => {
  const { call, server, accountId, folderId, items, followFeed, ...world } = await openInbox(1)
  const [opened] = items
  server.deliver({ previous: server.find(opened.emailId) })
  // Taken before the spy replaces it, so the mock can call the real function and not itself.
  const { openEmail } = world.mailbox.api
  vi.spyOn(world.mailbox.api, 'openEmail').mockImplementation(async request => {
    // The answer is read first and held back until the star and the archiving have settled and the
    // feed has been read. It is therefore older than both changes when the app receives it.
    const answer = await openEmail(request)
    await dataOf(call.toggleStar({ ...opened, isStarred: true }))
    await dataOf(call.archive(opened))
    await world.untilSettled()
    await followFeed()
    return answer
  })
  await dataOf(call.openEmail(opened))
  expect(await world.shownIds(accountId, folderId)).not.toContain(opened.emailId)
  expect((await world.stores().storage.getEmail(opened.emailId))?.isStarred).toBe(true)
})

test('a conversation whose messages another device deletes while it opens is not stored again', async () => {
  const { call, server, items, followFeed, ...world } = await openInbox(1)
  const [opened] = items
  const answer = server.deliver({ previous: server.find(opened.emailId) })
  const { openEmail } = world.mailbox.api
  const countStored = async () => {
    const { storage } = world.stores()
    return (await storage.getStoredEmails([opened.emailId, answer.id])).length
  }
  await followFeed()
  // Proves that both messages were stored, so the zero at the end can only come from their
  // deletion.
  expect(await countStored()).toBe(2)
  vi.spyOn(world.mailbox.api, 'openEmail').mockImplementation(async request => {
    // Both messages still exist on the server when this answer is read, so it would bring them
    // back if it were stored unchecked.
    const read = await openEmail(request)
    for (const id of [opened.emailId, answer.id]) server.remove(id)
    await followFeed()
    return read
  })
  await dataOf(call.openEmail(opened))
  expect(await countStored()).toBe(0)
})

test('a mark that the user has taken back does not return with a feed that lags behind', async () => {
  const { call, items, followFeed, ...world } = await openInbox(1)
  const [marked] = items
  // Both marks settle one after the other, so the feed has an entry for each: first read, then
  // unread.
  for (const isRead of [true, false]) {
    await dataOf(call.markRead({ ...marked, isRead }))
    await world.untilSettled()
  }
  const { fetchChanges } = world.mailbox.api
  vi.spyOn(world.mailbox.api, 'fetchChanges').mockImplementation(async request => {
    const page = await fetchChanges(request)
    expect(page.updated.map(({ patch }) => patch.unread)).toEqual([false, true])
    // Cuts the page to its first entry, as a lagging feed would. It tells only of the read mark,
    // yet the message must stay unread.
    return { ...page, updated: page.updated.slice(0, 1) }
  })
  await followFeed(0)
  expect((await world.stores().storage.getEmail(marked.emailId))?.unread).toBe(true)
})
