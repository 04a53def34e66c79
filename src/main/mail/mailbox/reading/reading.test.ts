/*
 * Runs the reading functions against test mail servers and a local backend, and checks what the
 * caller gets, what the database holds and what is pushed to the windows. The tests for Gmail and
 * Outlook start from `openReading`, those for IMAP from `createImapMailbox`, and each builds its
 * own mailbox. Refreshes behind an open wait on a test clock, so a test must advance it before it
 * can expect their requests or pushes. Races are staged with promises that hold back an answer
 * until the test has changed the state beneath it.
 */
import { randomUUID } from 'node:crypto'
import { expect, onTestFinished, test } from 'vitest'
import { ok } from '#local-backend/answers.ts'
import { emailRecord } from '#local-backend/mail/email-record.ts'
import { forceOffline } from '#main/foundation/offline-switch.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { captureLog } from '#tests/support/captured-log.ts'
import { composeData } from '#tests/support/compose-data.ts'
import { multipart, rawMail } from '#tests/support/mail-servers/raw-mail.ts'
import { createImapMailbox } from '#tests/support/mailbox/open-mailbox.ts'
import { OPEN, openReading, READ, type Reading, THREAD } from '#tests/support/mailbox/open-reading.ts'
import { switchSnooze } from '#tests/support/snooze-gate.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { locateEmailAccount } from '../accounts/identity.ts'
import { listFromRemote } from '../lists/remote-page.ts'
import { listWindowRead } from '../lists/window-read.ts'
import { respondCalendarInvite } from './invitations.ts'
import { openEmail } from './open-email.ts'
import { applyLaterMeetingMail } from './present-meeting.ts'
import { readEmail, readStaleDetail } from './read-email.ts'
import { SILENT_REFRESH_SETTLE_MS } from './silent-refresh.ts'
import { _stampResurfaceListSortTs } from './snooze-guards.ts'
import { getLocalEmailById, getLocalThreadMembers, listThreadMessages } from './thread-members.ts'

const LIST = 'POST /api/vu-zodar/mailbox/emails/sync'
/**
 * Stands for a text that the cache alone has. Finding it shows that the cache answered or that
 * nothing overwrote it, and its absence shows that the server's text was stored.
 */
const OLD_BODY = { htmlBody: '<p>cached</p>' }
/**
 * Sorted, so that two lists are compared by their members and not by their order.
 */
const idsOf = (rows: readonly { id: string }[] | null) => rows?.map(({ id }) => id).sort()

/**
 * Without a sort time the conversation is snoozed, and with one it has already come back. The end
 * lies in 2099, so that no snooze runs out during a test.
 */
const snooze = (
  { storage, accountId }: Pick<Reading, 'storage' | 'accountId'>,
  threadId: string,
  effectiveSortAt: string | null = null,
) =>
  storage.upsertThreadSnooze({
    accountId,
    threadId,
    state: effectiveSortAt ? 'resurfaced' : 'snoozed',
    effectiveSortAt,
    snoozedAt: new Date().toISOString(),
    snoozedUntil: '2099-01-01T08:00:00.000Z',
    resurfacedAt: null,
    version: 1,
  })

test('a message opens from the server first, then from the cache with a refresh behind it', async () => {
  const { server, accountId, backend, openEmail, refresh, pushed } = await openReading()
  const first = server.deliver()
  // The reply is already read, which leaves one unread message of two in the metadata.
  const reply = server.deliver({ previous: first, unread: false })
  const threadMetadata = {
    threadId: first.threadId,
    accountId,
    messageCount: 2,
    unreadCount: 1,
    hasDraft: false,
  }

  const fromServer = await openEmail(first)
  // The server's list of members is complete and may remove others. The list built from the cache
  // below is what this device happens to know, and so is not authoritative.
  expect(fromServer).toMatchObject({ isThread: true, threadMetadata, authoritativeRawMembership: true })
  expect(pushed('onEmailsUpdated')).toContainEqual({ accountId, folderId: 'INBOX' })

  const cached = await openEmail(first)
  expect(cached).toMatchObject({ isThread: true, threadMetadata, authoritativeRawMembership: false })
  expect(cached.email.htmlBody).toBe(fromServer.email.htmlBody)
  expect(idsOf(cached.threadMessages)).toEqual(idsOf([first, reply]))
  // Cached members are loaded with their headers alone. The text comes with the clicked message.
  expect(cached.threadMessages?.some(({ htmlBody, textBody }) => htmlBody || textBody)).toBe(false)
  // Still the one request of the first open: the refresh is scheduled, but its clock has not
  // moved.
  expect(backend.requests.to(OPEN)).toHaveLength(1)
  expect(pushed('onEmailDetailUpdated')).toEqual([])

  await refresh()
  // A refresh after an open announces the message once it is written, without comparing the
  // content. A refresh after `readEmail` does compare it.
  expect(pushed('onEmailDetailUpdated')).toEqual([{ accountId, emailId: first.id }])
})

test('a message without any text opens without the server, once it is known to have none', async () => {
  const { server, backend, storage, cache, openEmail, readEmail } = await openReading()
  const message = server.deliver()
  await cache(message, { subject: 'Call me back' })
  // Both routes fail for the rest of the test, so a later success can only come from the cache.
  for (const route of [OPEN, READ] as const) backend.faults.plan(route, { drop: 'before-effect' }, Infinity)
  // A row without a body is not enough yet. It may be a message whose text has not been fetched,
  // so the error has to reach the caller.
  for (const read of [openEmail, readEmail]) await expect(read(message)).rejects.toThrow()
  // Storing null for both texts records that the message was read and has none. From here on the
  // same two calls succeed.
  await storage.upsertBodyForPrefetch(message.id, null, null)
  const known = { id: message.id, subject: 'Call me back' }
  expect((await openEmail(message)).email).toMatchObject(known)
  // The message is stored like a draft that has only a subject yet.
  expect(await readEmail(message)).toMatchObject(known)
})

test.each(['openEmail', 'readEmail'] as const)(
  'a message without any text opens again without the server after %s',
  async operation => {
    const reading = await openReading()
    const { server, backend, cache, openEmail, readEmail } = reading
    const message = server.deliver({ written: { html: null, text: '' } })
    await cache(message)
    // The one read that reaches the server. `openEmail` records the missing text in its branch for
    // textless messages, `readEmail` through `writeDetail`, hence one run for each.
    await reading[operation](message)
    for (const route of [OPEN, READ] as const) backend.faults.plan(route, { drop: 'before-effect' }, Infinity)
    expect((await openEmail(message)).email.id).toBe(message.id)
    expect((await readEmail(message)).id).toBe(message.id)
  },
)

test.each([true, false])(
  'opening keeps labels and the reply link (conversation: %s)',
  async conversationView => {
    const { server, backend, storage, cache, openEmail } = await openReading()
    const message = server.deliver({ folderIds: ['INBOX', 'IMPORTANT'] })
    // The cache knows two labels and the link to the answered message. The server's record below
    // names one folder and no link.
    await cache(message, { replyToMessageId: 'origin' }, ['INBOX', 'IMPORTANT'])
    // A single `folder_id` is the trap: a message filed under it alone would lose IMPORTANT.
    const record = { ...emailRecord(message, server, true), folder_id: 'INBOX' }
    // With a conversation, the same record also arrives as a member and is written a second time,
    // by the other write path. Null leaves the write of the clicked message alone.
    backend.faults.plan(OPEN, {
      answer: ok({ email: record, thread_messages: conversationView ? [record] : null }),
    })
    const { email } = await openEmail(message, { conversationView })
    expect(email.replyToMessageId).toBe('origin')
    // The answer and the stored row are checked apart, because the link could survive in one and
    // be lost in the other.
    expect((await storage.getEmail(message.id))?.replyToMessageId).toBe('origin')
    expect(await storage.getFoldersForEmail(message.id)).toEqual(
      expect.arrayContaining(['INBOX', 'IMPORTANT']),
    )
  },
)

test('a read refreshes the body, and tells the windows only of a change', async () => {
  const { server, mailbox, backend, cache, readEmail, refresh, pushed } = await openReading()
  const message = server.deliver()
  await cache(message, OLD_BODY)
  // Neither this read nor the one with `cacheOnly` schedules a refresh, so advancing the clock
  // leads to no request.
  await readEmail(message, { skipSilentRefresh: true })
  expect(await readEmail(message, { cacheOnly: true })).toMatchObject(OLD_BODY)
  await refresh()
  expect(backend.requests.to(READ)).toEqual([])

  // The first plain read returns the old text and schedules a refresh, which stores the new one.
  // The second read schedules another, whose answer equals the cache, so one push is all that two
  // refreshes cause.
  expect(await readEmail(message)).toMatchObject(OLD_BODY)
  await refresh()
  expect(await readEmail(message)).not.toMatchObject(OLD_BODY)
  await refresh()
  expect(pushed('onEmailDetailUpdated')).toHaveLength(1)
  await readEmail(message, { forceRemote: true })
  // Two refreshes and the forced read make three.
  expect(backend.requests.to(READ)).toHaveLength(3)

  // The row exists, but under another account, and is therefore treated as missing.
  expect(await readStaleDetail(mailbox, message.id, 'gmail-other@post.example')).toBeNull()
  await expect(readEmail(server.deliver(), { cacheOnly: true })).rejects.toMatchObject({ code: 'cache-miss' })
})

test('the temporary id of a draft never reaches the server', async () => {
  const { backend, cache, openEmail, readEmail, refresh } = await openReading()
  const draft = { id: randomUUID(), threadId: 'thread' }
  // Without a cached row there is nothing to show, and the server cannot be asked, so both reads
  // refuse.
  for (const read of [openEmail, readEmail])
    await expect(read(draft)).rejects.toMatchObject({ code: 'draft-not-synced', status: -1 })
  // Once cached, the draft opens although it has no body. It is alone in its conversation, so it
  // is not shown as a thread.
  await cache(draft, { isDraft: true }, ['DRAFT'])
  expect(await openEmail(draft)).toMatchObject({
    email: { id: draft.id },
    isThread: false,
    threadMessages: null,
  })
  // Even a forced read stays local for a temporary id.
  expect(await readEmail(draft, { forceRemote: true })).toMatchObject({ id: draft.id })
  await refresh()
  expect([...backend.requests.to(OPEN), ...backend.requests.to(READ)]).toEqual([])
})

test('fifty opens in ten seconds keep one refresh under way, and the last one is refreshed', async () => {
  const { server, accountId, backend, cache, openEmail, refresh, silentRefreshClock, pushed } =
    await openReading()
  const messages = Array.from({ length: 50 }, () => server.deliver())
  for (const message of messages) await cache(message, OLD_BODY)
  const slowAnswer = Promise.withResolvers<void>()
  // Keeps the first refresh under way while the other opens go on.
  backend.faults.plan(OPEN, { heldUntil: slowAnswer.promise })
  for (const message of messages) {
    expect((await openEmail(message)).email).toMatchObject(OLD_BODY)
    // Fifty steps of 200 ms make the ten seconds. The open at index 4 happens at 800 ms and the
    // one at index 5 at 1000 ms.
    await silentRefreshClock.advance(200)
  }
  await backend.requests.waitFor(OPEN)
  // While a refresh is under way the next one waits without a timer. It gets one when the answer
  // has come.
  expect(silentRefreshClock.armedDelays()).toEqual([])

  slowAnswer.resolve()
  await waitFor('the next refresh to be due', () => silentRefreshClock.armedDelays().length > 0)
  await refresh()
  expect(backend.requests.to(OPEN)).toHaveLength(2)
  // The first refresh starts after the open at index 4 and before the one at index 5, and takes
  // the latest message. The opens from 5 to 49 replace one another while it is held, so the last
  // of them gets the second refresh.
  expect(pushed('onEmailDetailUpdated')).toEqual(
    [4, 49].map(at => ({ accountId, emailId: messages[at]?.id })),
  )
})

test('closing drops the refresh that waits', async () => {
  const { server, service, cache, openEmail, silentRefreshClock } = await openReading()
  const message = server.deliver()
  await cache(message, OLD_BODY)
  await openEmail(message)
  // A refresh must really be waiting before the mailbox closes, or the empty list below would
  // prove nothing.
  expect(silentRefreshClock.armedDelays()).toEqual([SILENT_REFRESH_SETTLE_MS])
  await service.close()
  expect(silentRefreshClock.armedDelays()).toEqual([])
})

// Two ways to end a lease while requests are under way. After the first, the same account is open
// again, so a check for its mere presence would let the old answers through.
test.each<[string, (reading: Reading) => unknown]>([
  ['a sign-out and a new sign-in', reading => reading.service.close().then(() => reading.open())],
  ['the removal of the account', ({ mailbox, accountId }) => mailbox.cache?.invalidateAccount(accountId)],
])('answers that arrive after %s change nothing', async (_, end) => {
  const reading = await openReading()
  const { server, backend, cache, query, pushes } = reading
  const [message, gone] = [server.deliver(), server.deliver()]
  server.deliver({ previous: message })
  // This message is cached here but removed on the server. Its late answer would normally delete
  // the cached row.
  server.remove(gone.id)
  for (const cached of [message, gone]) await cache(cached)
  const held = Promise.withResolvers<void>()
  // Holds up to two requests on each route, because `openEmail` is called for two messages.
  for (const endpoint of [OPEN, READ, THREAD] as const)
    backend.faults.plan(endpoint, { heldUntil: held.promise }, 2)
  // After the next sign-in the inbox is compared with the server, which would store what it finds.
  backend.faults.plan(LIST, { answer: { status: 500 } }, Infinity)

  const answers = Promise.allSettled([
    reading.listThread(message),
    reading.openEmail(message),
    reading.readEmail(message),
    reading.openEmail(gone),
  ])
  const { requests } = backend
  // The leases must be captured and the requests sent before the end comes. Otherwise the reads
  // would start under the new state and test no race.
  await Promise.all([requests.waitFor(OPEN, 2), requests.waitFor(READ), requests.waitFor(THREAD)])
  await end(reading)
  // Drops the pushes that the ending itself has caused, so that those counted below stem from the
  // late answers.
  pushes.length = 0
  held.resolve()

  // The two reads of the existing message still give the server's answer to their caller, and the
  // gone one still fails with its code. The conversation comes back empty.
  expect(await answers).toMatchObject([
    { value: [] },
    { value: { email: { id: message.id } } },
    { value: { id: message.id } },
    { reason: { code: 'email-gone' } },
  ])
  // The reply was not added and the gone message was not removed. No body was stored either.
  expect(query('SELECT id FROM emails ORDER BY id')).toEqual(idsOf([message, gone]))
  expect(query('SELECT email_id FROM email_bodies')).toEqual([])
  expect(pushes.filter(({ name }) => name.startsWith('onEmail'))).toEqual([])
})

// Each case marks the draft as having unsent changes in a different place: a snapshot, the state
// of the draft, or the queue of operations.
test.each<[string, (reading: Reading, emailId: string) => Promise<unknown>]>([
  ['a pending snapshot', ({ storage, accountId }, id) => storage.setPendingDraft(id, accountId, {})],
  ['a failed send', ({ storage }, id) => storage.setEmailDraftState(id, 'send_failed')],
  [
    'a queued save',
    async ({ stores, accountId }, emailId) => {
      // Stopped first, so that the save stays in the queue and is not carried out during the test.
      await stores().opsService.stop()
      await stores().opQueueStorage.enqueue({
        accountId,
        emailId,
        opType: 'draft-upsert',
        apply: { composeData: composeData() },
      })
    },
  ],
])('a draft with %s keeps its text, also when the server has lost it', async (_, protect) => {
  const reading = await openReading()
  const { server, storage, cache, openEmail, readEmail, listThread, refresh } = reading
  const origin = server.deliver()
  // The draft belongs to the conversation of `origin`, so that opening `origin` also brings the
  // server's copy of the draft as a member.
  const draft = server.deliver({ previous: origin, folderIds: ['DRAFT'] })
  const unsaved = {
    subject: 'Unsaved',
    htmlBody: '<p>unsaved</p>',
    attachments: [{ id: 'new', filename: 'a.txt' }],
  }
  await cache(draft, { ...unsaved, isDraft: true }, ['DRAFT'])
  await protect(reading, draft.id)

  // Goes through the plain, forced and conversation reads with their refreshes, and then looks at
  // the row and at the body. Each plain read is followed by its own refresh, as a later one could
  // take its place.
  const readInEveryWay = async () => {
    for (const read of [openEmail, readEmail]) await read(draft).then(refresh)
    // Settled and not awaited one by one, because these reads may reject once the server has lost
    // the draft. What counts is the stored text.
    await Promise.allSettled([readEmail(draft, { forceRemote: true }), listThread(draft), openEmail(origin)])
    await refresh()
    expect(await storage.getEmail(draft.id)).toMatchObject(unsaved)
    expect(await reading.mailbox.cache?.getEmailBodyWithFallback(draft.id)).toMatchObject({
      htmlBody: unsaved.htmlBody,
    })
  }
  await readInEveryWay()
  // The second round differs in one point: the server now says that the draft is gone, which would
  // remove an unprotected message.
  server.remove(draft.id)
  await readInEveryWay()
})

test('a complete conversation drops the members that it lacks, but no reply that came meanwhile', async () => {
  const { server, accountId, mailbox, backend, cache, listThread, query, pushed } = await openReading()
  const kept = server.deliver()
  const deleted = server.deliver({ previous: kept })
  // Removed on this device while the server still lists it. The late answer must not bring it back
  // into the database.
  await mailbox.cache?.removeDraft(deleted.id)
  // In the conversation according to the cache, but unknown to the server, so the complete answer
  // has to remove it.
  await cache({ ...kept, id: 'spurious' }, {}, ['SENT'])
  const held = Promise.withResolvers<void>()
  backend.faults.plan(THREAD, { heldUntil: held.promise })
  const listing = listThread(kept)
  await backend.requests.waitFor(THREAD)
  // Stored while the request is under way, with a time 1 ms ahead, so that it is surely later than
  // the request. The answer cannot know this reply, and its absence there proves nothing.
  await cache({ ...kept, id: 'reply' }, { cachedAt: new Date(Date.now() + 1).toISOString() })
  held.resolve()

  // The caller gets the server's list as it is, including the member that was removed here. The
  // database keeps `kept` and the reply.
  expect(idsOf(await listing)).toEqual(idsOf([kept, deleted]))
  expect(query('SELECT id FROM emails ORDER BY id')).toEqual([kept.id, 'reply'])
  expect(pushed('onEmailRemoved')).toEqual([{ accountId, emailId: 'spurious' }])
  // The folder that has lost a message is announced too, so that a list showing it is read again.
  expect(pushed('onEmailsUpdated')).toContainEqual({ accountId, folderId: 'SENT' })
})

test('a snoozed conversation stays out of the Inbox through every read', async () => {
  const reading = await openReading()
  const { server, cache, openEmail, readEmail, listThread, refresh, query } = reading
  const first = server.deliver()
  const reply = server.deliver({ previous: first, folderIds: ['INBOX', 'IMPORTANT'] })
  // Cached without any folder, which is how a snoozed message looks here. A read that filed it by
  // the server's labels would put it back into the Inbox.
  await cache(first, {}, [])
  await snooze(reading, first.threadId)
  for (const read of [readEmail, openEmail, listThread]) {
    // Both members are read, the second one not cached at first, so new and known rows take the
    // same test.
    for (const message of [first, reply]) await read(message).then(refresh)
    expect(query(`SELECT email_id FROM email_folders WHERE folder_id = 'INBOX'`)).toEqual([])
  }
  // The snooze withholds the Inbox label alone. The reply's other label must still be stored.
  expect(query(`SELECT email_id FROM email_folders WHERE folder_id = 'IMPORTANT'`)).toEqual([reply.id])
})

test.each(['gmail', 'outlook'] as const)(
  'a snoozed conversation of %s stays out through lists and new mail',
  async provider => {
    switchSnooze(true)
    const reading = await openReading()
    const { mailbox, query, stores } = reading
    // This snooze is known here only, and the server would end it.
    const broken = { answer: { status: 500, headers: {}, body: '' } }
    reading.backend.faults.plan('POST /api/vu-zodar/threads/snooze/reconcile', broken, Infinity)
    const server = reading.mail.of(provider)
    const { accountId } = server
    const account = { accountId, accountEmail: server.owner.address }
    const folderId = server.folderId('inbox')
    // For Gmail the message also carries the label SENT, so the list of sent mail can return it
    // and file it under its other labels.
    const first = server.deliver({ folderIds: provider === 'gmail' ? [folderId, 'SENT'] : [folderId] })
    await snooze({ ...reading, accountId }, first.threadId)
    // Compares conversation ids and not message ids, so a reply that slips into the Inbox would be
    // noticed as well.
    const expectHidden = async () => {
      expect(
        (await stores().storage.getEmailsForFolder(accountId, folderId)).emails.map(
          ({ threadId }) => threadId,
        ),
      ).not.toContain(first.threadId)
    }

    // The folder sync comes first, then lists that are read from the server, then a single open.
    // They store mail by different routes, so the check follows each step.
    await stores().syncManager.updateFolder(accountId, folderId)
    await expectHidden()
    await stores().syncManager.updateFolder(accountId, server.folderId('sent'))
    await expectHidden()
    // "INBOX" is also passed literally, since a folder can be named otherwise than by the
    // provider's own id.
    for (const listedId of [folderId, 'INBOX', server.folderId('sent')]) {
      await listFromRemote(mailbox, { ...account, folderId: listedId })
      await expectHidden()
    }
    // Without its conversation the message is written as a single row, which has its own guard
    // against filing it in the Inbox.
    await reading.openEmail(first, { ...account, conversationView: false })
    await expectHidden()
    const reply = server.deliver({ previous: first })
    await stores().syncManager.updateFolder(accountId, folderId, { force: true })
    await expectHidden()
    // The reply has to be stored though it is hidden. Otherwise a sync that fetched nothing would
    // pass this test too.
    expect(query('SELECT id FROM emails')).toContain(reply.id)
  },
)

test('a conversation that has come back keeps its place, and a later reply its own time', async () => {
  switchSnooze(true)
  const reading = await openReading()
  const { server, mailbox, accountId, openEmail, listThread, query } = reading
  // The place to which the conversation has come back, one minute ago. The first message is a day
  // older (86,400,000 ms) and the reply one second younger.
  const pin = Date.now() - 60_000
  const first = server.deliver({ date: pin - 86_400_000 })
  server.deliver({ previous: first, date: pin + 1000 })
  await snooze(reading, first.threadId, new Date(pin).toISOString())
  for (const read of [openEmail, listThread]) {
    await read(first)
    // The later of the two times wins. The old message rises to `pin`, while the reply keeps `pin
    // + 1000` and is not pulled down.
    expect(query(`SELECT date_ts FROM email_folders WHERE folder_id = 'INBOX' ORDER BY 1`)).toEqual([
      pin,
      pin + 1000,
    ])
  }
  // The rows returned to a list get their sort time by the same rule as the stored ones, so both
  // orders agree.
  const stamped = await _stampResurfaceListSortTs(mailbox, accountId, await listThread(first))
  expect(stamped.map(({ listSortTs }) => listSortTs).sort()).toEqual([pin, pin + 1000])
})

test('members in the trash show only from the trash or spam, however the view is named', async () => {
  const { mailbox, mail, cache } = await openReading()
  const outlook = mail.of('outlook')
  const { accountId } = outlook
  const [inbox, trash] = [outlook.folderId('inbox'), outlook.folderId('trash')]
  await cache({ id: 'kept', threadId: 'thread' }, { accountId, unread: true, ...OLD_BODY }, [inbox])
  await cache({ id: 'trashed', threadId: 'thread' }, { accountId }, [trash])
  // Reads the same conversation from differing views, so that nothing but the view decides about
  // the member in the trash.
  const read = (view: object) => getLocalThreadMembers(mailbox, { accountId, threadId: 'thread', ...view })

  // The trash by its id, by its name, and the junk folder by its well-known name: each view shows
  // both members.
  for (const view of [{ folderId: trash }, { folderId: 'Trash' }, { folderWellKnownName: 'junkemail' }])
    expect(idsOf(await read(view))).toEqual(['kept', 'trashed'])
  // No folder, the Inbox and an unknown folder count as ordinary views and leave out the trashed
  // member. The other comes with its body, as headers alone were not asked for.
  for (const view of [{}, { folderId: inbox }, { folderId: 'unknown' }])
    expect(await read(view)).toMatchObject([{ id: 'kept', ...OLD_BODY }])

  expect((await getLocalEmailById(mailbox, 'kept'))?.folders).toEqual([inbox])
  expect(await getLocalEmailById(mailbox, 'trashed')).not.toHaveProperty('folders')
})

test('a member whose deletion waits is gone from the conversation and its badge in every list', async () => {
  const { mailbox, mail, cache, stores, openEmail } = await openReading()
  const outlook = mail.of('outlook')
  const { accountId } = outlook
  const inbox = outlook.folderId('inbox')
  const threadId = 'thread'
  for (const id of ['one', 'two', 'deleted'])
    await cache({ id, threadId }, { accountId, ...OLD_BODY }, [inbox])
  // With the service stopped, the deletion stays in the queue and the message stays in the
  // database. Hiding it is then up to the reads.
  await stores().opsService.stop()
  await stores().opQueueStorage.enqueue({
    accountId,
    emailId: 'deleted',
    opType: 'delete-soft',
    sourceFolder: inbox,
    apply: { folderWellKnownName: 'inbox' },
  })

  // The queued deletion names its folder by id and by well-known name, and the view may use either
  // of these or the display name. All three have to match.
  for (const view of [{ folderId: inbox }, { folderId: 'Inbox' }, { folderWellKnownName: 'inbox' }]) {
    const { threadMessages } = await openEmail({ id: 'one', threadId }, { accountId, ...view })
    expect(idsOf(threadMessages)).toEqual(['one', 'two'])
  }
  for (const view of [{ accountId, folderId: inbox }, { folderKey: 'inbox' } as const]) {
    const { threads } = await listWindowRead(mailbox, { ...view, op: 'reload' })
    // The badge must agree with the opened conversation: three are stored, one waits for deletion,
    // two are counted.
    expect(threads[threadId]?.messageCount).toBe(2)
  }
  // Without a folder in the view, the waiting deletion hides nothing, so all three stored messages
  // are returned.
  expect(await getLocalThreadMembers(mailbox, { accountId, threadId })).toHaveLength(3)
})

test("a database that refuses the writes does not keep the server's answer from the user", async () => {
  const { server, cache, query, openEmail, listThread, pushed } = await openReading()
  const first = server.deliver()
  const reply = server.deliver({ previous: first })
  const gone = server.deliver()
  server.remove(gone.id)
  // Cached before the triggers exist, because they would refuse these rows as well.
  for (const cached of [{ ...first, id: 'spurious' }, gone]) await cache(cached)
  // SQLite aborts both kinds of write to the table, so neither can new messages be stored nor old
  // ones be removed.
  for (const write of ['INSERT', 'DELETE'])
    query(
      `CREATE TRIGGER refuse_${write} BEFORE ${write} ON emails BEGIN SELECT raise(ABORT, 'refused'); END`,
    )

  expect(idsOf((await openEmail(first)).threadMessages)).toEqual(idsOf([first, reply]))
  expect(idsOf(await listThread(first))).toEqual(idsOf([first, reply]))
  // The failed removal must not replace the reason that the caller needs.
  await expect(openEmail(gone)).rejects.toMatchObject({ code: 'email-gone' })
  expect(query('SELECT id FROM emails ORDER BY id')).toEqual([gone.id, 'spurious'].sort())
  // No removal is announced, because the rows are still there. A window that dropped them would
  // disagree with the database.
  expect(pushed('onEmailRemoved')).toEqual([])
})

test('snoozes that cannot be read keep no mail from being listed, opened and stored', async () => {
  const { server, mailbox, accountId, query, openEmail, listThread } = await openReading()
  const first = server.deliver()
  const reply = server.deliver({ previous: first })
  // Renaming the table makes each query about snoozes fail, while the mail tables stay usable.
  query('ALTER TABLE thread_snooze RENAME TO unreadable')

  await openEmail(first)
  expect(await listThread(first)).toHaveLength(2)
  // When the snoozes are unknown, the mail is filed in the Inbox as usual and not withheld.
  expect(query(`SELECT email_id FROM email_folders WHERE folder_id = 'INBOX' ORDER BY 1`)).toEqual(
    idsOf([first, reply]),
  )
  const { emails } = await listFromRemote(mailbox, { accountId, folderId: 'INBOX' })
  expect(idsOf(emails)).toContain(reply.id)
})

test('an IMAP message opens without its folder being named, also after another program has moved it', async () => {
  const { mailbox, accountId, account, open, stores, connectOtherClient, query } = await createImapMailbox({
    messagesPerMailbox: 0,
    longPollOptions: { enabled: false },
  })
  const other = await connectOtherClient()
  await other.append('INBOX', 'Message-ID: <one@post.example>\r\nSubject: Plans\r\n\r\nSee you at noon\r\n')
  await open()
  await stores().syncManager.updateFolder(accountId, 'INBOX')
  const [emailId = ''] = query('SELECT id FROM emails WHERE account_id = ?', accountId).map(String)
  // Names no folder on purpose: the reads have to find it in the cache.
  const params = { emailId, accountId, accountEmail: account.address }
  const text = { textBody: expect.stringContaining('See you at noon') }

  const { threadId } = await readEmail(mailbox, { ...params, forceRemote: true })
  expect(await stores().storage.getEmail(emailId)).toMatchObject(text)
  expect(await listThreadMessages(mailbox, { ...params, threadId: `${threadId}` })).toMatchObject([text])

  await other.mailboxOpen('INBOX')
  // Another program moves the message, so this device has no record of the move and still holds
  // the old folder and id.
  await other.messageMove('1', 'Archive')
  // `readEmail` looks in the cached folder alone and fails. The stored text has to survive that
  // failure.
  await expect(readEmail(mailbox, { ...params, forceRemote: true })).rejects.toMatchObject({
    code: expect.stringContaining('not_found'),
  })
  expect(await stores().storage.getEmail(emailId)).toMatchObject(text)
  // Clears the text, so that the next open must go to the server instead of being answered from
  // the cache.
  await stores().storage.updateEmailBody(emailId, {})
  // `openEmail` also sends the Message-ID, by which the message is found in its new folder. It
  // comes back with a new id.
  const { email } = await openEmail(mailbox, params)
  expect(email).toMatchObject(text)
  expect(email.id).not.toBe(emailId)
})

test('an IMAP message can still be read by the id that it had before the user moved it, also after a restart', async () => {
  const { mailbox, service, accountId, account, open, stores, connectOtherClient, query, untilSettled } =
    await createImapMailbox({ messagesPerMailbox: 0, longPollOptions: { enabled: false } })
  const other = await connectOtherClient()
  await other.append('INBOX', 'Message-ID: <one@post.example>\r\nSubject: Plans\r\n\r\nSee you at noon\r\n')
  await open()
  await stores().syncManager.updateFolder(accountId, 'INBOX')
  const [emailId = ''] = query('SELECT id FROM emails WHERE account_id = ?', accountId).map(String)
  const [sourceFolder, targetFolderId] = ['INBOX', 'Archive']
  // This time the move goes through the app's own service, which lets the old id be resolved to
  // the new one.
  await stores().opsService.move({ accountId, emailId, sourceFolder, targetFolderId })
  await untilSettled()

  // The folder is the one that the message has left. Used together with the new id it would lead
  // to the wrong place, so following the move has to drop it.
  const params = { emailId, accountId, accountEmail: account.address, folderId: sourceFolder }
  // `readEmail` follows a move only when asked. Without that, the old id fails, though its account
  // can still be located.
  await expect(readEmail(mailbox, params)).rejects.toThrow()
  expect(await locateEmailAccount(mailbox, params.emailId)).toMatchObject({ accountId: params.accountId })
  const email = await readEmail(mailbox, { ...params, followsMoves: true })
  expect(email).toMatchObject({ subject: 'Plans', textBody: expect.stringContaining('See you at noon') })
  expect(email.id).not.toBe(emailId)
  // `openEmail` needs no such option and follows each move that it can resolve.
  expect((await openEmail(mailbox, params)).email.id).toBe(email.id)

  // The old id still resolves after closing and opening again, so the move cannot be kept in
  // memory alone.
  await service.close()
  await open()
  expect((await openEmail(mailbox, params)).email.id).toBe(email.id)
})

/** Opens a mailbox that holds one message, and returns the message's id. */
const readOneAhead = async (opened: Awaited<ReturnType<typeof createImapMailbox>>): Promise<string> => {
  const { accountId, stores, prefetchClock, query } = opened
  await opened.open()
  await stores().syncManager.updateFolder(accountId, 'INBOX')
  // Advances the prefetch clock by two seconds per attempt until the database marks the message as
  // fully read. One step may not be enough, because the work between the timers runs in real time.
  await waitFor('the prefetch', async () => {
    await prefetchClock.advance(2000)
    return query('SELECT has_full_body FROM emails WHERE account_id = ?', accountId)[0] === 1
  })
  const [emailId = ''] = query('SELECT id FROM emails WHERE account_id = ?', accountId).map(String)
  return emailId
}

test('a large IMAP message, whose text is not stored ahead, opens with its text, which is read once', async () => {
  const readLog = captureLog()
  const opened = await createImapMailbox({ messagesPerMailbox: 0, longPollOptions: { enabled: false } })
  const { mailbox, accountId, account, stores } = opened
  const other = await opened.connectOtherClient()
  // 17 characters repeated 131,072 times make about 2.2 million, which is too large to be stored
  // ahead.
  const text = 'See you at noon. '.repeat(2 ** 17)
  await other.append('INBOX', `Message-ID: <one@post.example>\r\nSubject: Plans\r\n\r\n${text}\r\n`)
  const emailId = await readOneAhead(opened)
  forceOffline(true)
  onTestFinished(() => forceOffline(false))
  const params = { emailId, accountId, accountEmail: account.address }
  // The prefetch has marked the message as read, and still it cannot open offline. The mark alone
  // does not prove that the text is here.
  await expect(openEmail(mailbox, params)).rejects.toThrow('offline')

  forceOffline(false)
  const { email } = await openEmail(mailbox, params)
  // The line break at the end arrives as a plain newline, not as the CRLF that was sent.
  expect(email.textBody).toBe(`${text}\n`)

  // Now the text comes from the cache, with a refresh behind it. The log must show no second
  // successful read of the body.
  await openEmail(mailbox, params)
  await opened.silentRefreshClock.advance(SILENT_REFRESH_SETTLE_MS)
  // Polled, because advancing the clock starts the refresh but does not wait for its answer.
  await expect.poll(() => opened.pushed('onEmailDetailUpdated')).toEqual([{ emailId, accountId }])
  expect((await readLog()).match(/ op:read .*outcome:ok/g)).toHaveLength(1)
  const { snippet, textBody } = email
  // What was shown is also what is stored, including the snippet.
  expect(await stores().storage.getEmail(emailId)).toMatchObject({ snippet, textBody })
})

test('an IMAP message that is nothing but a file opens without a network', async () => {
  const opened = await createImapMailbox({ messagesPerMailbox: 0, longPollOptions: { enabled: false } })
  const { mailbox, accountId, account, stores } = opened
  const other = await opened.connectOtherClient()
  const headers = ['Message-ID: <scan@post.example>', 'Subject: Scan', 'Content-Type: application/pdf', '']
  await other.append('INBOX', [...headers, '%PDF', ''].join('\r\n'))
  const emailId = await readOneAhead(opened)
  const params = { emailId, accountId, accountEmail: account.address }
  // Switches the network back on even if the open fails, since the loop below expects failures and
  // then needs the server.
  const openOffline = async () => {
    forceOffline(true)
    const { email } = await openEmail(mailbox, params).finally(() => forceOffline(false))
    return email.subject
  }
  // The prefetch has found that there is no text to fetch, so the message opens from its row.
  expect(await openOffline()).toBe('Scan')
  const { storage } = stores()
  for (const read of [readEmail, openEmail]) {
    // Takes that knowledge away again, which the failing open two lines on confirms. One read with
    // a network, through either function, has to restore it.
    await storage.updateEmailBody(emailId, {})
    await storage.upsertBodyForPrefetch(emailId, null, null)
    await expect(openOffline()).rejects.toThrow()
    await read(mailbox, params)
    expect(await openOffline()).toBe('Scan')
  }
})

test('an IMAP message opens before its conversation is searched for, which follows behind', async () => {
  const opened = await createImapMailbox({ messagesPerMailbox: 0, longPollOptions: { enabled: false } })
  const { mailbox, accountId, account, stores, query } = opened
  const other = await opened.connectOtherClient()
  await other.append('INBOX', 'Message-ID: <one@post.example>\r\n\r\nSee you at noon\r\n')
  // Refers to the first message but lies in a folder that is not synced below, so this device
  // learns of it only by searching for the conversation.
  await other.append(
    'Archive',
    'Message-ID: <two@post.example>\r\nReferences: <one@post.example>\r\n\r\nOK\r\n',
  )
  await opened.open()
  await stores().syncManager.updateFolder(accountId, 'INBOX')
  const [emailId = ''] = query('SELECT id FROM emails WHERE account_id = ?', accountId).map(String)
  // Without a stored text the open has to ask the server, which is where the message and its
  // conversation are read apart.
  await stores().storage.updateEmailBody(emailId, {})

  const params = { emailId, accountId, accountEmail: account.address }
  const alone = { email: { textBody: 'See you at noon\n' }, threadMessages: null }
  // The text is here, and the conversation is still unknown. Waiting for the search in all folders
  // would have delayed it.
  expect(await openEmail(mailbox, params)).toMatchObject(alone)
  await opened.silentRefreshClock.advance(SILENT_REFRESH_SETTLE_MS)
  // The search runs as a silent refresh. Its push for the Archive folder shows that the second
  // message has been stored, and the next open then finds both.
  await expect.poll(() => opened.pushed('onEmailsUpdated')).toContainEqual({ accountId, folderId: 'Archive' })
  expect((await openEmail(mailbox, params)).threadMessages).toHaveLength(2)
})

test('opening a stored IMAP message brings its conversation up to date, and fetches no text twice', async () => {
  const opened = await createImapMailbox({ messagesPerMailbox: 0, longPollOptions: { enabled: false } })
  const { mailbox, accountId, account, stores, query } = opened
  const other = await opened.connectOtherClient()
  const file = ['Content-Type: application/pdf; name=map.pdf', 'Content-Transfer-Encoding: base64', '']
  const parts = multipart('mixed', rawMail('', 'Text'), rawMail(...file, btoa('%PDF'.repeat(9))))
  // The four messages refer to the same root and so form one conversation, although the root
  // itself is not there.
  for (const name of ['one', 'two', 'three', 'four']) {
    const headers = rawMail(`Message-ID: <${name}@post.example>`, 'References: <root@post.example>')
    await other.append('INBOX', Buffer.concat([headers, parts]))
  }
  await opened.open()
  await stores().syncManager.updateFolder(accountId, 'INBOX')
  const { storage } = stores()
  const ids = query('SELECT id FROM emails WHERE account_id = ?', accountId).map(String)
  // Each message plays a part: the one that is opened, a member with its text, a member without
  // text, and an invitation.
  const [emailId = '', memberId = '', textlessId = '', invitationId = ''] = ids
  const read = async (id: string) => (await storage.getEmail(id)) ?? undefined
  const attachments = (await read(memberId))?.attachments
  // A text that is fetched again replaces this one.
  for (const id of ids) await storage.updateEmailBody(id, id === textlessId ? {} : OLD_BODY)
  // Calendar data makes a member be read again even though its text is stored, because its answer
  // may have been given elsewhere.
  await storage.patchEmail(invitationId, { calendarData: 'BEGIN:VCALENDAR' })
  await other.mailboxOpen('INBOX')
  // Changed by another program and not synced, so that the star can reach this device only through
  // the refresh.
  await other.messageFlagsAdd('1:*', ['\\Flagged'])

  await openEmail(mailbox, { emailId, accountId, accountEmail: account.address })
  await opened.silentRefreshClock.advance(SILENT_REFRESH_SETTLE_MS)
  await expect.poll(async () => (await read(memberId))?.isStarred).toBe(true)
  // "%PDF" nine times is 36 bytes, so the size is that of the decoded file and not of its base64
  // form.
  expect(attachments).toMatchObject([{ filename: 'map.pdf', size: 36 }])
  // The flags are new and the marker text is still there: these two were brought up to date
  // without fetching their text again.
  for (const id of [emailId, memberId])
    expect(await read(id)).toMatchObject({ ...OLD_BODY, isStarred: true, attachments })
  // For these two the text was fetched, and the marker is gone from the invitation. The
  // attachments are the same as before.
  for (const id of [textlessId, invitationId])
    expect(await read(id)).toMatchObject({ textBody: 'Text\n', attachments })
})

test('an IMAP answer that names only the message before it opens in its conversation, and wakes none', async () => {
  switchSnooze(true)
  const { mailbox, accountId, account, open, stores, connectOtherClient, query } = await createImapMailbox({
    messagesPerMailbox: 0,
    longPollOptions: { enabled: false },
  })
  const other = await connectOtherClient()
  // Syncs after each message, so that a conversation has to be found from what is already stored,
  // not from one batch.
  const receive = async (id: string, header: string) => {
    await other.append('INBOX', `Message-ID: <${id}@post.example>\r\n${header}\r\n\r\nText of ${id}\r\n`)
    await stores().syncManager.updateFolder(accountId, 'INBOX', { force: true })
  }
  await open()
  await receive('one', 'Subject: Plans')
  await receive('two', 'References: <one@post.example>')
  // Names the second message alone. That this belongs to the first one too can be known only
  // through the second.
  await receive('three', 'In-Reply-To: <two@post.example>')
  const [threadId, ...others] = query('SELECT DISTINCT thread_id FROM emails WHERE account_id = ?', accountId)
  // One distinct thread id for three messages leaves nothing in the rest of the list.
  expect(others).toEqual([])

  const { storage } = stores()
  const [emailId = ''] = query(`SELECT id FROM emails WHERE message_id LIKE '%three@%'`).map(String)
  const params = { emailId, accountId, accountEmail: account.address }
  await snooze({ storage, accountId }, `${threadId}`)
  // Takes the stored messages out of the Inbox, as the snooze was written straight into the table.
  await storage.reapplySnoozeHides(accountId, 'INBOX')
  await storage.updateEmailBody(emailId, {})
  const { email, threadMessages } = await openEmail(mailbox, params)
  // The opened message plus three members, itself among them, make four entries. Had the server's
  // answer been given a thread id of its own, the conversation would fall apart.
  expect([email, ...(threadMessages ?? [])].map(member => member.threadId)).toEqual(Array(4).fill(threadId))
  expect(await readEmail(mailbox, { ...params, forceRemote: true })).toMatchObject({ threadId })
  // No message has a folder row: neither the open nor the forced read has put the snoozed
  // conversation back.
  expect(query('SELECT email_id FROM email_folders WHERE account_id = ?', accountId)).toEqual([])
})

test('an invitation that this device has read stays readable while the backend is away, and without a network', async () => {
  const { mailbox, backend, accountId, account, open, stores, connectOtherClient, query } =
    await createImapMailbox({ messagesPerMailbox: 0, longPollOptions: { enabled: false } })
  const other = await connectOtherClient()
  const calendar = [
    ...['BEGIN:VCALENDAR', 'METHOD:REQUEST', 'BEGIN:VEVENT', 'UID:tea', 'SUMMARY:Tea'],
    ...['DTSTART:20270705T100000Z', 'DTEND:20270705T110000Z', 'END:VEVENT', 'END:VCALENDAR'],
  ]
  const headers = ['Message-ID: <tea@post.example>', 'Content-Type: text/calendar; charset=utf-8', '']
  await other.append('INBOX', [...headers, ...calendar, ''].join('\r\n'))
  await open()
  await stores().syncManager.updateFolder(accountId, 'INBOX')
  const [emailId = ''] = query('SELECT id FROM emails WHERE account_id = ?', accountId).map(String)
  // Clears the text first, so that each call has to try the server. Returns the invitation as
  // shown and as stored, since either could be lost alone.
  const openAgain = async () => {
    await stores().storage.updateEmailBody(emailId, {})
    const { email } = await openEmail(mailbox, { emailId, accountId, accountEmail: account.address })
    return [email.calendarInvitation, (await stores().storage.getEmail(emailId))?.calendarInvitation]
  }

  const known = await openAgain()
  expect(known).toMatchObject([{ summary: 'Tea' }, { summary: 'Tea' }])
  const prepare = 'POST /api/vu-zodar/mailbox/imap-smtp/accounts/{id}/calendar/prepare'
  const asked = backend.requests.to(prepare).length
  // The backend that reads invitations drops its requests, while the IMAP server still answers.
  // The message then comes with its calendar data but without a parsed invitation.
  backend.faults.plan(prepare, { drop: 'before-effect' }, 100)
  expect(await openAgain()).toEqual(known)
  // Shows that the backend was really asked again, so the invitation above was kept from the cache
  // and not spared by a skipped request.
  expect(backend.requests.to(prepare).length).toBeGreaterThan(asked)
  // Now the IMAP server is out of reach as well, and the message with its invitation has to come
  // from what is stored.
  forceOffline(true)
  onTestFinished(() => forceOffline(false))
  expect(await openAgain()).toEqual(known)
})

test('an earlier IMAP invitation shows the meeting as its organiser has moved it, is answered for that, and is called off with it', async () => {
  const { mailbox, accountId, account, open, stores, connectOtherClient, query } = await createImapMailbox({
    messagesPerMailbox: 0,
    longPollOptions: { enabled: false },
  })
  const other = await connectOtherClient()
  await open()
  // Gives each message a later date than the one before. Two versions with the same sequence
  // number are ordered by it.
  let hour = 0
  // Delivers one calendar message, syncs its folder and opens it. The sequence number also sets
  // the start hour, so number 2 starts at 12:00 and the shown time tells which version won.
  const receive = async (
    subject: string,
    method: string,
    sequence: number,
    { from = account.address, folder = 'INBOX', uid = 'tea', more = [] as readonly string[] } = {},
  ) => {
    const lines = [
      ...[`From: ${from}`, `Subject: ${subject}`, `Message-ID: <${subject}@post.example>`],
      ...[`Date: Mon, 5 Jul 2027 0${++hour}:00:00 +0000`, 'Content-Type: text/calendar; charset=utf-8', ''],
      ...['BEGIN:VCALENDAR', `METHOD:${method}`, 'BEGIN:VEVENT', `UID:${uid}`, `SEQUENCE:${sequence}`],
      ...[`SUMMARY:${subject}`, `ORGANIZER:mailto:${account.address}`, `ATTENDEE:mailto:${account.address}`],
      ...[`DTSTART:20270705T1${sequence}0000Z`, 'DTEND:20270705T200000Z', ...more],
      ...['END:VEVENT', 'END:VCALENDAR', ''],
    ]
    await other.append(folder, lines.join('\r\n'))
    await stores().syncManager.updateFolder(accountId, folder, { force: true })
    const [emailId = ''] = query('SELECT id FROM emails WHERE subject = ?', subject).map(String)
    const { email } = await openEmail(mailbox, { emailId, accountId, accountEmail: account.address })
    return email
  }
  // Applies later mail in the same way for each check: the message as it is read, then the present
  // state of the meeting.
  const shown = async ({ id }: EmailRow) => {
    const email = await readEmail(mailbox, { emailId: id, accountId, accountEmail: account.address })
    return (await applyLaterMeetingMail(mailbox, email)).calendarInvitation
  }

  const first = await receive('first', 'REQUEST', 1)
  const moved = await receive('moved', 'REQUEST', 2)
  // Two messages with a higher number that must not count: one from another sender, and one from
  // the same sender in the Junk folder.
  await receive('foreign', 'REQUEST', 3, { from: 'mallory@post.example' })
  await receive('forged', 'REQUEST', 3, { folder: 'Junk' })
  // Number 2 beats number 1, so the first message shows the subject of the second and its start at
  // 12:00.
  expect(await shown(first)).toMatchObject({ summary: 'moved', startTime: '2027-07-05T12:00:00.000Z' })
  // The answer names the first message but is sent and stored for the moved one. Both then show
  // it, because the first displays the invitation of the second.
  const answer = { accountId, emailId: first.id, platform: 'imap', response: 'ACCEPTED' } as const
  await respondCalendarInvite(mailbox, answer)
  expect([await shown(first), await shown(moved)]).toMatchObject([
    { userResponseStatus: 'ACCEPTED', status: 'CONFIRMED' },
    { userResponseStatus: 'ACCEPTED', status: 'CONFIRMED' },
  ])
  // The cancellation has the number of the moved invitation, so 2 - 2 is 0 and the date decides:
  // 05:00 is after 02:00. The details still come from the last request, and the cancellation
  // changes the status alone.
  await receive('off', 'CANCEL', 2)
  expect(await shown(first)).toMatchObject({ summary: 'moved', status: 'CANCELLED' })

  // A second event in the same file changes one date of the series. Its RECURRENCE-ID would mark
  // the mail as being about a single date, if the recurrence rule did not show that it covers the
  // whole series.
  const changedDate = ['UID:class', 'RECURRENCE-ID:20270712T110000Z', 'DTSTART:20270713T110000Z']
  const series = { uid: 'class', more: ['RRULE:FREQ=WEEKLY', 'END:VEVENT', 'BEGIN:VEVENT', ...changedDate] }
  const weekly = await receive('weekly', 'REQUEST', 1, series)
  // Again the numbers are equal and the later date decides, so the whole series is called off.
  await receive('ended', 'CANCEL', 1, series)
  expect(await shown(weekly)).toMatchObject({ summary: 'weekly', status: 'CANCELLED' })
})
