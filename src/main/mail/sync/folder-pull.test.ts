/*
 * Drives folder pulls through the sync manager against a local mail backend, and checks the
 * result, the requests, the stored rows, the cursors and the events. A first pull answers
 * `initial`; once the folder is live, a forced one answers `refresh` and an ordinary one goes on
 * from the change feed. Planned answers replace those of the backend to bring in refusals, rate
 * limits, pages without a cursor and a database that dies midway. Recorders and planned answers
 * must be in place before the update they concern.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { trackingService } from '#main/foundation/tracking/service.ts'
import { plainMessage } from '#tests/support/mail-servers/open-imap.ts'
import { openLiveInbox, withRetryAfter } from '#tests/support/mailbox/open-live-inbox.ts'
import { CHANGES_ROUTE, LIST_ROUTE, openImapSync, openSync } from '#tests/support/mailbox/open-sync.ts'

const HOUR_MS = 3_600_000
const DAY_MS = 24 * HOUR_MS
/**
 * Does not lift the wait after bootstraps without a cursor: the ten-minute test passes it too and
 * still gets `backoff`.
 */
const NOW = { bypassThrottle: true }
const REFUSED = json({ status: 1, message: 'Refused' }, 400)

/**
 * Opens a mailbox from which nothing has been pulled, so the first update of a folder is a
 * bootstrap. Tests that need a live inbox start from `openLiveInbox` instead.
 */
const openInbox = async (provider: 'gmail' | 'outlook' = 'gmail', messagesPerMailbox = 20) => {
  const opened = await openSync({ messagesPerMailbox })
  const mailbox = opened.mail.of(provider)
  const { accountId } = mailbox
  const inboxId = mailbox.folderId('inbox')
  return {
    ...opened,
    mailbox,
    accountId,
    inboxId,
    // The options come after NOW, so a test can still override `bypassThrottle`.
    update: (options = {}, folderId = inboxId) =>
      opened.manager.updateFolder(accountId, folderId, { ...NOW, ...options }),
    listRequests: () => opened.backend.requests.to(LIST_ROUTE).map(request => request.json()),
    // Plans the next `times` list answers. `fields` lands beside the mail, which is how a test
    // hands over a `sync_token`; without one the page brings no cursor.
    answerList: (emails: readonly object[], fields: object = {}, times = 1) =>
      opened.backend.faults.plan(LIST_ROUTE, { answer: json({ status: 0, emails, ...fields }) }, times),
  }
}

test.each([
  ['gmail', 100],
  ['outlook', 50],
] as const)('a %s folder fills with one page of %i, which is no new mail', async (provider, limit) => {
  const { update, listRequests, storedIds, storage, record, accountId, inboxId } = await openInbox(
    provider,
    400,
  )
  // Recording starts before the pull, as the arrays fill while it runs.
  const [announced, completed] = [record('newEmails'), record('bootstrapComplete')]
  expect(await update()).toMatchObject({ ok: true, kind: 'initial' })

  expect(listRequests()).toEqual([{ account_id: accountId, folder_id: inboxId, limit, include_body: true }])
  expect(storedIds(accountId, inboxId)).toHaveLength(limit)
  // One value must agree in three places: the coverage of the stored rows, the floor in the
  // folder's cursor and the date in the completion event.
  const oldestEmailDateMs = await storage.getFolderCoverageOldest(accountId, inboxId)
  expect(await storage.getFolderCursor(accountId, inboxId)).toMatchObject({
    initialSyncDone: true,
    hasMore: true,
    syncedOldestDateTs: oldestEmailDateMs,
  })
  expect([announced, completed]).toEqual([[], [{ accountId, folderId: inboxId, oldestEmailDateMs }]])
})

test('mail that comes back after it was swept away is no new mail', async () => {
  const { update, deliver, record, storage, accountId, inboxId, storedIds } = await openLiveInbox('gmail')
  const { emails: listed } = await storage.getEmailsForFolder(accountId, inboxId)
  // The epoch serves both as the expiry of the rows and as the cut-off, so the sweep takes all the
  // listed mail.
  const expiresAt = new Date(0).toISOString()
  await storage.setEmails(listed.map(email => ({ ...email, expiresAt })))
  expect(await storage.deleteExpiredEmails(expiresAt)).toMatchObject({ deleted: listed.length })

  const announced = record('newEmails')
  deliver(1)
  expect(await update({ force: true })).toMatchObject({ ok: true, kind: 'refresh' })
  // The refresh stores the swept rows again along with the delivered one, but announces only that
  // one.
  expect(storedIds(accountId, inboxId)).toHaveLength(listed.length + 1)
  expect(announced.map(({ emails }) => emails.length)).toEqual([1])
})

test('a folder that was empty at first lists all its mail, also after a pull of the newest alone', async () => {
  const { mailbox, accountId, update, storage } = await openLiveInbox('gmail', { messagesPerMailbox: 0 })
  const folderId = mailbox.folderId('sent')
  // The spread copies the messages first, because the loop removes from the collection it would
  // otherwise walk.
  for (const { id, folderIds } of [...mailbox.messages]) if (folderIds.includes(folderId)) mailbox.remove(id)
  expect(await update({}, folderId)).toMatchObject({ kind: 'initial' })
  const now = Date.now()
  const deliver = (ageMs: number) => mailbox.deliver({ folderIds: [folderId], date: now - ageMs }).id
  const older = [deliver(HOUR_MS), deliver(2 * HOUR_MS)]
  await update()
  const newest = deliver(0)
  await update({ force: true }, folderId)
  const { emails } = await storage.getEmailsForFolder(accountId, folderId)
  // Newest first: the message of age zero, then those of one and two hours. If the refresh had
  // asked only for mail after the newest, the older two would be lacking.
  expect(emails.map(({ id }) => id)).toEqual([newest, ...older])
})

test('after a crash the feed goes on from the cursor of the first folder, which a second one did not move', async () => {
  const inbox = await openLiveInbox('gmail')
  const { accountId, inboxId, mailbox, backend } = inbox
  // Read before the delivery, so a feed that goes on from here must still report the new message.
  const { historyId } = inbox.progress
  const [missedId] = inbox.deliver(1)
  // This bootstrap comes after the delivery. Had it moved the account's cursor, the inbox would
  // skip the message for good.
  expect(await inbox.update({}, mailbox.folderId('sent'))).toMatchObject({ kind: 'initial' })
  await inbox.killDatabase()
  await inbox.waitForDatabase()

  // The new manager knows only what was persisted before the crash.
  const restarted = inbox.startManager()
  await restarted.hydrate()
  expect(await restarted.updateFolder(accountId, inboxId)).toMatchObject({
    kind: 'incremental',
    changeCount: 1,
  })
  expect(backend.requests.to(CHANGES_ROUTE)[0]?.json()).toMatchObject({ history_id: historyId })
  // The two list requests are the bootstraps of the inbox and of the sent folder; the restart adds
  // none, as it uses the change feed.
  expect(backend.requests.to(LIST_ROUTE)).toHaveLength(2)
  expect(inbox.storedIds(accountId, inboxId)).toContain(missedId)
})

test.each([
  ['a page', [{ id: 'm1', date: '2025-01-01T00:00:00Z' }]],
  ['an empty page', []],
])('%s that meets a restarting database leaves neither cursor nor live flag', async (_name, emails) => {
  const { update, backend, manager, storage, killDatabase, waitForDatabase, accountId, inboxId } =
    await openInbox()
  // Holds the answer back until the database is gone, so that the page arrives with nowhere to be
  // written.
  const { promise: heldUntil, resolve: release } = Promise.withResolvers<void>()
  backend.faults.plan(LIST_ROUTE, { heldUntil, answer: json({ status: 0, emails, sync_token: '7' }) })
  const running = update()
  // Without this wait the database could die before the request is sent, and the update would end
  // at its first storage check.
  await backend.requests.waitFor(LIST_ROUTE, 1)
  await killDatabase()
  release()

  expect(await running).toEqual({ ok: false, reason: 'storage_closed' })
  // The page carried the token '7', but a cursor kept without its rows would skip that mail later.
  expect(manager.state.initialSync.accounts[accountId]?.historyId).toBeNull()
  await waitForDatabase()
  expect(await storage.getFolderCursor(accountId, inboxId)).toBeNull()
  expect(await update()).toMatchObject({ kind: 'initial' })
})

test('rows without a folder go into the pulled one, and a date that does not parse sets no floor', async () => {
  const { update, answerList, storedIds, storage, accountId, inboxId } = await openInbox()
  const date = '2025-01-01T00:00:00.000Z'
  // Two of three rows count: 'a' is stored despite its date, and the row without an id is dropped.
  // Only 'b' has a date that can set the floor.
  answerList([{ id: 'a', date: 'soon' }, { id: 'b', date }, { subject: 'No id' }], { sync_token: '7' })
  expect(await update()).toEqual({ ok: true, kind: 'initial', newThreadCount: 2 })
  expect(storedIds(accountId, inboxId)).toEqual(['a', 'b'])
  expect((await storage.getFolderCursor(accountId, inboxId))?.syncedOldestDateTs).toBe(Date.parse(date))
})

test('a refresh takes at most 80 headers, announces the inserted ones and leaves the cursors', async () => {
  const { update, deliver, record, progress, backend, storage, accountId, inboxId } =
    await openLiveInbox('gmail')
  const { historyId } = progress
  const [written, announced] = [record('topNPageWritten'), record('newEmails')]
  expect(await update({ force: true })).toEqual({ ok: true, kind: 'refresh', newThreadCount: 0 })
  // A page that holds nothing new is still reported as written, but announces no mail.
  expect([written.length, announced.length]).toEqual([1, 0])

  // Read before the delivery: the requests must carry the anchor from before the new mail, and the
  // same one on each page.
  const after_date = await storage.getNewestSyncAnchorDate(accountId, inboxId)
  deliver(90)
  expect(await update({ force: true })).toEqual({ ok: true, kind: 'refresh', newThreadCount: 80 })
  // Skips the requests of the bootstrap and of the first refresh. Of the 90 new messages 20 + 30 +
  // 30 = 80 are taken, and ten stay behind.
  const requests = backend.requests.to(LIST_ROUTE).slice(2)
  expect(requests.map(request => request.json())).toMatchObject(
    [20, 30, 30].map(limit => ({ limit, include_body: false, after_date })),
  )
  expect(announced.map(({ byFolder }) => byFolder[inboxId]?.length)).toEqual([20, 30, 30])
  expect(progress.historyId).toBe(historyId)
  expect(await storage.getFolderCursor(accountId, inboxId)).toMatchObject({
    initialSyncDone: true,
    hasMore: false,
  })
})

test('a failing first page fails the refresh; a later one keeps the earlier, and a rate limit arms the gate', async () => {
  const { update, deliver, backend, gate, clock, accountId } = await openLiveInbox('gmail')
  deliver(60)
  backend.faults.plan(LIST_ROUTE, { answer: REFUSED })
  expect(await update({ force: true })).toEqual({ ok: false, reason: expect.stringContaining('Refused') })

  // Two empty plans let the first two pages through, 20 + 30 = 50 of the 60 messages. The refusals
  // then meet the third page, so the result is still ok with 50.
  backend.faults.plan(LIST_ROUTE, {}, 2)
  backend.faults.plan(LIST_ROUTE, { answer: withRetryAfter(json({}, 429), 90) }, 3)
  expect(await update({ force: true })).toEqual({ ok: true, kind: 'refresh', newThreadCount: 50 })
  // The 90 seconds of the retry header, counted from the test's clock.
  expect(gate.throttledUntil(accountId)).toBe(clock.now() + 90_000)
})

test('bootstraps that bring no cursor wait ten minutes unless the user asks, and are reported once', async () => {
  const { update, answerList, listRequests, clock } = await openInbox()
  const track = vi.spyOn(trackingService, 'track')
  onTestFinished(() => track.mockRestore())
  const listReports = () => track.mock.calls.filter(([name]) => name === 'mail_no_token_loop_detected')
  // Four pages without a cursor: one for the first update, one after the wait, and two for the
  // first forced rounds. The third round gets the backend's own answer, whose cursor makes the
  // last update incremental.
  answerList([], {}, 4)
  await update()
  clock.advance(10 * 60_000 - 1)
  // `force` together with `background` does not count as the user asking, so it waits like a plain
  // update.
  for (const options of [{}, { force: true, background: true }])
    expect(await update(options)).toEqual({ ok: true, kind: 'throttled', throttleKind: 'backoff' })
  // Completes the ten minutes to the millisecond, and the next update goes through.
  clock.advance(1)
  await update()
  expect(listRequests()[1]).not.toHaveProperty('after_date')
  expect(listReports()).toEqual([])

  for (let round = 0; round < 3; round++)
    expect(await update({ force: true })).toMatchObject({ kind: 'initial' })
  // The streak reaches 3 in the first forced round. The second round lengthens it without a second
  // report.
  expect(listReports()).toMatchObject([[expect.anything(), { platform: 'gmail', streak: 3 }]])
  expect(await update()).toMatchObject({ kind: 'incremental' })
})

test('a group folder is asked for by its name, and takes neither cursor nor links', async () => {
  const { update, answerList, listRequests, manager, accountId } = await openInbox('outlook')
  const groups = [{ id: 'g1', displayName: 'Board', email: 'board@mail.test' }]
  // The folder id holds only 'g1'; the name 'Board' that the request needs comes from the
  // account's groups.
  manager.setMailboxAccounts(manager.mailboxAccounts.map(account => ({ ...account, groups })))
  answerList([{ id: 'm1' }], { sync_token: '7' }, 2)
  await update({}, 'group-g1')
  await update({}, 'group-g1')

  expect(listRequests()).toMatchObject([
    { group_display_name: 'Board', limit: 50, include_body: true },
    { group_display_name: 'Board', limit: 100, include_body: false },
  ])
  // Both pages brought the token '7', and neither may become the account's cursor.
  expect(manager.state.initialSync.accounts[accountId]?.historyId).toBeNull()
})

test('a page of the inbox leaves snoozed mail hidden, and old mail that came back at its pinned place', async () => {
  const { update, answerList, storage, storedIds, query, clock, accountId, inboxId } = await openInbox()
  const daysAgo = (days: number) => new Date(clock.now() - days * DAY_MS).toISOString()
  const snooze = {
    accountId,
    snoozedAt: daysAgo(9),
    snoozedUntil: daysAgo(1),
    version: 1,
    resurfacedAt: null,
  }
  // The thread still sleeps, so its message 'asleep' must not show up in the inbox although the
  // page lists it.
  await storage.upsertThreadSnooze({ ...snooze, threadId: 'hidden', state: 'snoozed', effectiveSortAt: null })
  await storage.upsertThreadSnooze({
    ...snooze,
    threadId: 'back',
    state: 'resurfaced',
    effectiveSortAt: daysAgo(1),
  })
  // Both rows are missing from the page. 'stale' lies within the days it covers, from three days
  // ago on, and is taken out; 'old' belongs to the resurfaced thread and stays.
  await storage.setEmails([
    { id: 'old', threadId: 'back', accountId, folderId: inboxId, date: daysAgo(90), cachedAt: daysAgo(9) },
    { id: 'stale', accountId, folderId: inboxId, date: daysAgo(2), cachedAt: daysAgo(2) },
  ])
  answerList([
    { id: 'asleep', thread_id: 'hidden', date: daysAgo(2) },
    { id: 'plain', date: daysAgo(3) },
  ])
  await update()

  expect(storedIds(accountId, inboxId)).toEqual(['old', 'plain'])
  // The place is that of the snooze's `effectiveSortAt`, one day ago, not the message's own date
  // 90 days back.
  expect(query(`SELECT date_ts FROM email_folders WHERE email_id = 'old'`)).toEqual([Date.parse(daysAgo(1))])
})

test('an IMAP folder that is made again fills anew alone, and keeps what only this device has', async () => {
  const { manager, connectOtherClient, storage, query, clock, accountId } = await openImapSync()
  const other = await connectOtherClient()
  const hoursAgo = (hours: number) => new Date(clock.now() - hours * 3_600_000)
  const fillWork = async (subject: string, date: Date) => {
    await other.mailboxCreate('Work')
    await other.append('Work', `Date: ${date.toUTCString()}\r\n${plainMessage(subject)}`, [], date)
  }
  const readCursors = () => ({ ...manager.state.initialSync.accounts[accountId]?.imapFolderCursors })
  await fillWork('Before', hoursAgo(2))
  // 9000 hours are 375 days, so the folder also holds mail from more than a year ago, which must
  // go with the old folder too.
  await other.append('Work', plainMessage('Long before'), [], hoursAgo(9000))
  await other.append('INBOX', plainMessage('Inbox'))
  for (const folderId of ['INBOX', 'Work']) await manager.updateFolder(accountId, folderId)
  const local = { accountId, platform: 'imap', folderId: 'Work', date: hoursAgo(1).toISOString() }
  // The server has neither of these rows, so no pull could bring them back once they were deleted.
  await storage.setEmails([
    { ...local, id: 'draft-1', subject: 'Draft', isDraft: true },
    { ...local, id: '<1@mail.test>', subject: 'Sent', messageId: '<1@mail.test>', localSmtpSent: true },
  ])
  // `readCursors` copies the object, so later changes to the live state do not reach this
  // snapshot.
  const before = readCursors()
  const inboxCursor = await storage.getFolderCursor(accountId, 'INBOX')

  // The new folder has the same name and therefore the same id; only its cursor can tell that it
  // is another one.
  await other.mailboxDelete('Work')
  await fillWork('After', hoursAgo(3))
  clock.advance(60_000)
  expect(await manager.updateFolder(accountId, 'Work')).toMatchObject({ ok: true, kind: 'initial' })
  expect(query('SELECT subject FROM emails ORDER BY 1')).toEqual(['After', 'Draft', 'Inbox', 'Sent'])
  // 'After', the draft and the sent copy.
  expect(query(`SELECT count(*) FROM email_folders WHERE folder_id = 'Work'`)).toEqual([3])
  expect(readCursors()).toEqual({ INBOX: before.INBOX, Work: expect.any(String) })
  expect(readCursors().Work).not.toBe(before.Work)
  expect(await storage.getFolderCursor(accountId, 'INBOX')).toEqual(inboxCursor)
})
