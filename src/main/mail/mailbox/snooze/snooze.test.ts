/*
 * Exercises the snoozing of mail conversations through the application's own calls, and compares
 * what the inbox and the snoozed list show with what the backend has stored. Each test starts from
 * openInbox, which gives a device with two conversations and direct access to the server's side.
 * Steps taken through the calls stand for this device, while changes made to the mail server or to
 * the kept snoozes stand for time passing or for another device. Such outside changes reach the
 * local store through a sync or a pull, so the order of change, sync and check matters. Tests
 * about several devices add a second one that shares the same backend.
 */
import { expect, test } from 'vitest'
import { CONFIRMED_TTL_MS } from '#db-worker/op-queue/queue-conditions.ts'
import { ok } from '#local-backend/answers.ts'
import { snoozes, stateOf } from '#local-backend/mail/snoozes.ts'
import { SNOOZED_FOLDER_ID } from '#shared/mail/folder-ids.ts'
import { UNSNOOZE_GUARD_MS } from '#shared/mail/limits.ts'
import { dataOf } from '#tests/support/data-of.ts'
import { openMailCalls } from '#tests/support/mailbox/open-mail-calls.ts'
import { addDevice } from '#tests/support/mailbox/open-mailbox.ts'
import { seededRandom } from '#tests/support/seeded-random.ts'
import { switchSnooze } from '#tests/support/snooze-gate.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { SYNC_CONFIG } from '../../tuning.ts'
import { removeAccount } from '../accounts/remove-account.ts'
import { healSnoozeIfDisabled } from '../accounts/snooze-heal.ts'
import { fetchAbsentSnoozes } from './absent-snoozes.ts'
import { _reconcileSnoozeProjection } from './projection-repair.ts'
import { acknowledgeSnooze, snoozeThread, unsnoozeThread } from './snooze.ts'
import { listSnoozedEmails } from './snoozed-folder.ts'

/**
 * Shared prefix of the snooze requests. It serves both to count what reached the backend and to
 * plan how the backend answers.
 */
const ROUTE = '/api/vu-zodar/threads'
const HOUR_MS = 3_600_000

/**
 * Gives an ISO string, the form the snooze calls take; kept.start takes milliseconds instead. A
 * negative number gives a time in the past.
 */
const inHours = (hours: number): string => new Date(Date.now() + hours * HOUR_MS).toISOString()

/** Opens an inbox of two conversations, the newer one on top. */
const openInbox = async (platform: 'gmail' | 'outlook' = 'gmail') => {
  // Set anew at each opening, because two of the tests switch snooze off and leave it off.
  switchSnooze(true)
  const opened = await openMailCalls()
  const server = opened.mail.of(platform)
  const { accountId } = server
  const inboxId = server.folderId('inbox')
  const deliver = (hoursAgo: number) => server.deliver({ date: Date.now() - hoursAgo * HOUR_MS })
  // The dates lie five and two hours back, so that both orders can be told apart. By date the list
  // reads newer, older; a conversation that returns from a snooze sorts at the time of its return,
  // which is later than two hours ago, and so comes first.
  const [older, newer] = [deliver(5), deliver(2)]
  // Fills the local store before the test begins, so that the list can be read without a sync.
  await opened.pull(accountId, inboxId)
  // Reads the inbox as stored on a device, top row first. The default is worked out at each call
  // and means the first device; passing the stores of another device reads that one's inbox
  // instead.
  const list = async ({ storage } = opened.stores()) =>
    (await storage.getEmailsForFolder(accountId, inboxId, { limit: 50 })).emails.map(({ id }) => id)
  // The snoozes as the backend stores them. A change made here is not known to the device until it
  // synchronises, which is how the tests play another device or a snooze that falls due.
  const kept = opened.backend.store.of(snoozes)
  return {
    ...opened,
    server,
    list,
    kept,
    older,
    newer,
    inboxId,
    thread: { accountId, platform, threadId: older.threadId },
    // Goes past the throttle because tests synchronise several times within moments, and a skipped
    // sync would leave the list as it was.
    sync: () => opened.stores().syncManager.updateFolder(accountId, inboxId, { bypassThrottle: true }),
    // Makes the snooze of the older conversation fall due at the backend without waiting for its
    // time. It throws when there is none, so that a wrong set-up fails here and not in a later
    // comparison. The device learns of the return at its next sync.
    bringBack(): void {
      const snooze = kept.find(server, older.threadId)
      if (!snooze) throw new Error('It is not snoozed')
      kept.resurface(snooze)
    },
  }
}

test('a snoozed conversation leaves the inbox, returns on top, and keeps its badge until it is opened', async () => {
  const { call, thread, older, newer, list, sync, bringBack, pushed, backend } = await openInbox()
  const { accountId } = thread
  expect(await list()).toEqual([newer.id, older.id])

  await dataOf(call.snoozeThread({ ...thread, snoozedUntil: inHours(1) }))
  // Snoozing again replaces the time: the first call said one hour, this one says three, and the
  // answer and the snoozed list must both show the later time.
  const snoozedUntil = inHours(3)
  const changed = await dataOf(call.snoozeThread({ ...thread, snoozedUntil }))
  expect(changed).toMatchObject({ threadId: thread.threadId, snoozedUntil, state: 'snoozed' })
  // Looks at the first of the two requests, made while the mail was still in the inbox, which is
  // the folder its snapshot has to name.
  expect(backend.requests.to(`POST ${ROUTE}/snooze`)[0]?.json()).toMatchObject({
    snapshot: { latest_email_id: older.id, folder_id: 'INBOX' },
  })
  expect(await list()).toEqual([newer.id])
  expect(pushed('onEmailsUpdated')).toContainEqual({ accountId, folderId: null })
  const { emails, ...snoozed } = await dataOf(call.listSnoozedEmails(thread))
  expect(emails.map(({ id }) => id)).toEqual([older.id])
  expect(snoozed).toMatchObject({ total: 1, snoozedUntilByThread: { [thread.threadId]: snoozedUntil } })
  expect(snoozed.threads[thread.threadId]).toMatchObject({ messageCount: 1 })

  // The mail is five hours old and would stand below the other by its date; on top it shows that
  // the time of the return decides.
  bringBack()
  await sync()
  expect(await list()).toEqual([older.id, newer.id])
  const badges = async () =>
    (await dataOf(call.listResurfaced({ accountId }))).map(({ acknowledged }) => acknowledged)
  expect(await badges()).toEqual([false])
  // Opened twice on purpose. The first opening tells the server and clears the badge, the second
  // finds nothing left to acknowledge. Neither moves the conversation from the top.
  const open = () => dataOf(call.snoozeAcknowledge(thread))
  expect(await open()).toEqual({ serverAcknowledged: true, localMark: 'ordinary' })
  expect(await open()).toEqual({ serverAcknowledged: false, localMark: 'none' })
  expect([await badges(), await list()]).toEqual([[true], [older.id, newer.id]])
  expect((await dataOf(call.listSnoozedEmails(thread))).total).toBe(0)
})

test.each([
  ['gmail', 'here'],
  ['outlook', 'here'],
  ['gmail', 'on another device'],
] as const)(
  '%s: archived and taken back just before, a conversation that is snoozed %s leaves the inbox and stays away',
  async (platform, place) => {
    const { call, thread, older, newer, server, inboxId, list, sync, kept, untilSettled, query, stores } =
      await openInbox(platform)
    const { accountId, threadId } = thread
    const { opIds } = await dataOf(call.archive({ accountId, emailId: older.id, folderId: inboxId }))
    await untilSettled()
    // The undo leaves a confirmed return to the inbox in the queue. The rest of the test makes
    // sure that this older change does not win over the snooze that follows it.
    await dataOf(call.undoRemoval({ kind: 'archive', opIds }))
    await untilSettled()
    expect(await list()).toEqual([newer.id, older.id])

    if (place === 'here') await dataOf(call.snoozeThread({ ...thread, snoozedUntil: inHours(1) }))
    else {
      // Starting the snooze at the backend plays the other device, so this one has to learn of it
      // by the sync below.
      const mailbox = { accountId, provider: platform, address: server.owner.address }
      kept.start(mailbox, threadId, Date.now() + HOUR_MS)
      await sync()
    }
    expect(await list()).toEqual([newer.id])
    // After five minutes the return to the inbox is written once more, unless the feed has named the message since.
    stores().syncManager.context.feedNews.clear()
    // Moves the confirmation back by the whole time that confirmed changes are kept, so that the
    // sweep treats them as expired without the test having to wait.
    query(`UPDATE op_queue SET confirmed_at = confirmed_at - ${CONFIRMED_TTL_MS}`)
    await stores().opsService.sweepExpiredConfirmed()
    expect(await list()).toEqual([newer.id])
  },
)

test('archived after its return, a conversation is back on top at once when that is undone', async () => {
  const { call, backend, thread, older, newer, inboxId, list, sync, bringBack, untilSettled } =
    await openInbox()
  const { accountId } = thread
  await dataOf(call.snoozeThread({ ...thread, snoozedUntil: inHours(1) }))
  bringBack()
  await sync()
  const { opIds } = await dataOf(call.archive({ accountId, emailId: older.id, folderId: inboxId }))
  await untilSettled()
  expect(await list()).toEqual([newer.id])

  const { promise: heldUntil, resolve: release } = Promise.withResolvers<void>()
  // Holds back the answer to the move, so that the next check sees what the device shows by
  // itself. The same check after the release makes sure that the server's answer does not change
  // the order.
  backend.faults.plan('POST /api/vu-zodar/emails/move-to-inbox', { heldUntil })
  await dataOf(call.undoRemoval({ kind: 'archive', opIds }))
  expect(await list()).toEqual([older.id, newer.id])
  release()
  await untilSettled()
  expect(await list()).toEqual([older.id, newer.id])
})

test('archived after its return, a conversation stays in the archive when snooze is switched off', async () => {
  const { call, mailbox, thread, older, newer, inboxId, list, sync, bringBack, untilSettled, query } =
    await openInbox()
  const { accountId } = thread
  await dataOf(call.snoozeThread({ ...thread, snoozedUntil: inHours(1) }))
  bringBack()
  await sync()
  await dataOf(call.archive({ accountId, emailId: older.id, folderId: inboxId }))
  await untilSettled()
  // Days later nothing is left of the change.
  query('DELETE FROM op_queue')

  switchSnooze(false)
  // The elements are evaluated from left to right, so the list is read after the healing has
  // finished. The snooze is healed, but the archived mail must not be put into the inbox by it.
  expect([await healSnoozeIfDisabled(mailbox), await list()]).toEqual([1, [newer.id]])
})

test('ended by the user, a snooze leaves the conversation where its date puts it', async () => {
  const { call, thread, older, newer, list, sync } = await openInbox()
  await dataOf(call.snoozeThread({ ...thread, snoozedUntil: inHours(1) }))
  // Unlike a snooze that falls due, one that the user ends gives no new sort time: the mail of
  // five hours ago goes back below the one of two hours ago, and a sync must not lift it either.
  await dataOf(call.unsnoozeThread(thread))
  expect(await list()).toEqual([newer.id, older.id])
  await sync()
  expect(await list()).toEqual([newer.id, older.id])
  // Ending a snooze that has already ended still succeeds, so a repeated call does no harm.
  expect(await dataOf(call.unsnoozeThread(thread))).toBe(true)
})

test('a snoozed conversation with an unfinished answer is listed by its mail, and not by the draft', async () => {
  const { call, thread, older, server, pull } = await openInbox()
  // Adds a draft to the snoozed conversation. It belongs to the same thread and could be taken for
  // its latest message.
  server.deliver({ previous: older, folderIds: ['DRAFT'], unread: false })
  await pull(thread.accountId, 'DRAFT')
  await dataOf(call.snoozeThread({ ...thread, snoozedUntil: inHours(1) }))
  const { emails, threads } = await dataOf(call.listSnoozedEmails(thread))
  expect(emails.map(({ id }) => id)).toEqual([older.id])
  // Both messages are counted, the mail and the draft, although the row of the conversation is
  // that of the mail.
  expect(threads[thread.threadId]).toMatchObject({ messageCount: 2, hasDraft: true })
})

test.each(['gmail', 'outlook'] as const)(
  '%s: reported as spam, a snoozed conversation is listed and counted no more, until the report is undone',
  async platform => {
    const { call, backend, thread, older, newer, inboxId, server, list, sync, untilSettled } =
      await openInbox(platform)
    const { accountId } = thread
    // Names the snoozed list as the folder, as the mail is reported from there and not from the
    // inbox.
    const message = { accountId, emailId: older.id, folderId: SNOOZED_FOLDER_ID }
    // Puts the rows and the total of the snoozed list beside the number of records behind the
    // count, since the three must agree at every stage. The forced call asks the backend again
    // instead of sharing an earlier answer.
    const listSnoozed = async () => {
      const { emails, total } = await dataOf(call.listSnoozedEmails(thread))
      const { records } = await dataOf(call.listSnoozed({ ...thread, force: true }))
      return [emails.map(({ id }) => id), total, records.length]
    }
    await dataOf(call.snoozeThread({ ...thread, snoozedUntil: inHours(1) }))
    expect(await listSnoozed()).toEqual([[older.id], 1, 1])
    // Checked twice: at once, while the report may still be on its way, and again when the queue
    // has settled, so that the conversation does not reappear in between.
    await dataOf(call.markSpam(message))
    expect(await listSnoozed()).toEqual([[], 0, 0])
    await untilSettled()
    expect(await listSnoozed()).toEqual([[], 0, 0])

    const { promise: heldUntil, resolve: release } = Promise.withResolvers<void>()
    // With the move held back, the conversation must be in the snoozed list again before the
    // server has confirmed anything.
    backend.faults.plan('POST /api/vu-zodar/emails/move-to-inbox', { heldUntil })
    await dataOf(call.markNotSpam({ ...message, restoreFolderId: SNOOZED_FOLDER_ID }))
    expect(await listSnoozed()).toEqual([[older.id], 1, 1])
    release()
    await untilSettled()
    await sync()
    expect(await listSnoozed()).toEqual([[older.id], 1, 1])
    // On the server the mail lies in the inbox again, while the local inbox goes on leaving it out
    // because the snooze still runs.
    expect([await list(), server.find(older.id)?.folderIds]).toEqual([[newer.id], [inboxId]])
  },
)

test.each(['deleted', 'reported as spam'])(
  'a snoozed reminder to oneself that is %s leaves the list at once, although Gmail has it in Sent too',
  async change => {
    const { call, thread, older, server, sync, untilSettled } = await openInbox()
    // Mail to oneself carries both labels. Taking it out of the inbox alone would leave it in
    // Sent, from where the snoozed list could still find it.
    server.update(older.id, { folderIds: ['INBOX', 'SENT'] })
    await sync()
    await dataOf(call.snoozeThread({ ...thread, snoozedUntil: inHours(1) }))
    const countSnoozed = async () => (await dataOf(call.listSnoozedEmails(thread))).total
    expect(await countSnoozed()).toBe(1)
    const message = { accountId: thread.accountId, emailId: older.id, folderId: SNOOZED_FOLDER_ID }
    if (change === 'deleted') await dataOf(call.deleteBatch({ items: [message] }))
    else await dataOf(call.markSpam(message))
    // The second count after the queue has settled makes sure that the server's answer does not
    // bring the row back.
    expect(await countSnoozed()).toBe(0)
    await untilSettled()
    expect(await countSnoozed()).toBe(0)
  },
)

test.for([
  ['taken back here', 'the archive'],
  ['taken back on another device', 'the archive'],
  ['ended there later', 'the inbox'],
] as const)(
  'archived mail that the user has answered is in its place when its snooze is %s: %s',
  async ([event, place]) => {
    const { call, thread, older, server, list, sync, kept } = await openInbox()
    // An empty list of folders means archived. The answer added next lies in Sent, so the
    // conversation has mail elsewhere while none of it is in the inbox.
    server.update(older.id, { folderIds: [] })
    server.deliver({ previous: older, folderIds: ['SENT'] })
    await sync()
    await dataOf(call.snoozeThread({ ...thread, snoozedUntil: inHours(1) }))
    const snooze = kept.find(server, thread.threadId) ?? expect.fail()
    // The age of the snooze tells the two endings on another device apart. Cancelled within
    // moments of its start it counts as taken back, and the mail returns to the archive; with a
    // start set one hour back it counts as ended later, and the mail goes to the inbox. Here on
    // this device, isUndo says so directly.
    if (event === 'taken back here') await dataOf(call.unsnoozeThread({ ...thread, isUndo: true }))
    else if (event === 'ended there later') kept.cancel({ ...snooze, snoozedAt: Date.now() - HOUR_MS })
    else kept.cancel(snooze)
    await sync()
    expect((await list()).includes(older.id)).toBe(place === 'the inbox')
  },
)

test('an answer brings a snoozed conversation back at once, and one that was thrown away stays in the trash', async () => {
  const { call, thread, older, newer, server, list, sync, bringBack } = await openInbox()
  const snooze = () => dataOf(call.snoozeThread({ ...thread, snoozedUntil: inHours(1) }))
  await snooze()
  const answer = server.deliver({ previous: older })
  await sync()
  // The older message and its answer both sort at the time of the return.
  expect(new Set(await list())).toEqual(new Set([older.id, answer.id, newer.id]))
  // The sets above ignore the order, because the two returning messages share one sort time. What
  // is certain is that the untouched conversation comes last.
  expect((await list()).at(-1)).toBe(newer.id)

  await snooze()
  // Thrown away at the server while snoozed, and synchronised before the snooze falls due. The
  // return must then not put the messages back into the inbox.
  for (const { id } of [older, answer]) server.update(id, { folderIds: ['TRASH'] })
  await sync()
  bringBack()
  await sync()
  expect(await list()).toEqual([newer.id])
})

test('an answer that only a comparison has found brings the conversation back, and no mail beside the inbox does', async () => {
  const { call, thread, older, newer, server, list, sync, pull, kept } = await openInbox()
  const { accountId, threadId } = thread
  await sync()
  await dataOf(call.snoozeThread({ ...thread, snoozedUntil: inHours(1) }))
  // Delivers an answer that the server's change feed does not mention, so that the device can find
  // it just by pulling the folder and comparing.
  const answerUnheard = (fields: Parameters<typeof server.deliver>[0]) =>
    server.withoutEvents(() => server.deliver({ previous: older, ...fields }))
  // Neither a message filed under a label nor one written by the owner may end the snooze. Both
  // are pulled, so the unchanged inbox is not due to the device not knowing them.
  answerUnheard({ folderIds: ['Label_1'] })
  answerUnheard({ from: server.owner })
  await pull(accountId, 'INBOX', 'Label_1', 'SENT')
  expect(await list()).toEqual([newer.id])

  // Had one of them made this device ask the server, it would not do so again for a minute.
  const { id } = answerUnheard({})
  await pull(accountId, 'INBOX')
  // The pull does not wait for the return, so the test has to. The older message comes back along
  // with the answer, and the backend's record is acknowledged too.
  await waitFor('the return', async () => (await list()).includes(id))
  expect(await list()).toContain(older.id)
  expect(kept.find(server, threadId)).toMatchObject({ isAcknowledged: true })
})

test('an answer does not bring back a conversation that another device has snoozed again since', async () => {
  const { mailbox, thread, older, newer, server, list, pull, stores, kept } = await openInbox()
  const { accountId, threadId } = thread
  const { storage } = stores()
  server.withoutEvents(() => server.deliver({ previous: older, date: Date.now() - HOUR_MS }))
  await pull(accountId, 'INBOX')
  // Local state written by hand: snoozed three hours ago until an hour from now. The answer of one
  // hour ago falls within that span, so judged by this state alone it would end the snooze.
  const cycle = { snoozedAt: inHours(-3), snoozedUntil: inHours(1), version: 1, resurfacedAt: null }
  await storage.upsertThreadSnooze({ ...cycle, accountId, threadId, state: 'snoozed', effectiveSortAt: null })
  await storage.removeThreadFromFolder(threadId, accountId, 'INBOX')
  const snoozedUntil = Date.now() + 5 * HOUR_MS
  // The other device's snooze starts after the answer and runs five hours, so the answer does not
  // count against it.
  kept.start({ accountId, provider: 'gmail', address: server.owner.address }, threadId, snoozedUntil)

  // The repair has to go by the backend: the conversation stays hidden, the newer snooze is not
  // acknowledged, and the local end moves from one hour ahead to five.
  await _reconcileSnoozeProjection(mailbox, thread, 'folder_open')
  expect(await list()).toEqual([newer.id])
  expect(kept.find(server, threadId)).toMatchObject({ snoozedUntil, isAcknowledged: false })
  expect(await storage.getThreadSnooze(accountId, threadId)).toMatchObject({
    snoozedUntil: new Date(snoozedUntil).toISOString(),
  })
})

test('what was dealt with elsewhere after its return does not come back to the inbox', async () => {
  const { call, thread, older, newer, server, list, sync, bringBack } = await openInbox()
  await dataOf(call.snoozeThread({ ...thread, snoozedUntil: inHours(1) }))
  // Meanwhile this device sleeps, and then learns of both at once.
  bringBack()
  // Return and archiving reach the device in one sync. The return by itself would put the mail on
  // top, so the archiving has to win.
  server.update(older.id, { folderIds: [] })
  await sync()
  expect(await list()).toEqual([newer.id])

  // A new answer does enter the inbox, but without pulling the archived older message along.
  const answer = server.deliver({ previous: older })
  await sync()
  expect((await list()).toSorted()).toEqual([answer.id, newer.id].toSorted())
})

test('what the backend or this device refuses changes nothing', async () => {
  const { call, thread, newer, older, list, server, stores, backend } = await openInbox()
  const { accountId } = thread
  const post = { id: 'post', accountId, threadId: 'post', date: inHours(0), groupId: 'group' }
  // A group post that exists in the local store alone, for the case that is refused because of its
  // group.
  await stores().storage.setEmail(post, ['group-1'])
  // The first two are refused by the backend and carry a code, the other three by this device and
  // carry a message. That is why two snooze requests are counted at the end. The second asks for
  // 24 × 366 hours, which is 366 days.
  const refused = [
    [{ snoozedUntil: inHours(-1) }, { code: 'snoozed_until_in_past' }],
    [{ snoozedUntil: inHours(24 * 366) }, { code: 'snoozed_until_too_far' }],
    [{ threadId: 'post' }, { message: 'GROUP_OP_UNSUPPORTED' }],
    [{ accountId: 'gmail-nobody' }, { message: 'account_not_registered' }],
    [{ platform: '' }, { message: 'invalid_args' }],
  ] as const
  for (const [fields, error] of refused) {
    // The fields of the case come last and override a request that is otherwise valid, so each
    // refusal has a single cause.
    const request = { ...thread, snoozedUntil: inHours(1), ...fields }
    expect(await call.snoozeThread(request)).toMatchObject({ success: false, error })
  }
  switchSnooze(false)
  expect(await call.snoozeThread({ ...thread, snoozedUntil: inHours(1) })).toMatchObject({
    error: { message: 'SNOOZE_DISABLED' },
  })
  // With snooze switched off, opening a conversation is no error: it succeeds, marks nothing and
  // sends no request.
  expect(await dataOf(call.snoozeAcknowledge(thread))).toEqual({
    serverAcknowledged: false,
    localMark: 'none',
  })
  expect(backend.requests.to(`POST ${ROUTE}/snooze`)).toHaveLength(2)
  expect(backend.requests.to(`POST ${ROUTE}/snooze/acknowledge`)).toHaveLength(0)
  expect(server.messages).toHaveLength(2)
  expect(await list()).toEqual([newer.id, older.id])
})

test('a conversation that is opened before this device has heard of its return comes back without a badge', async () => {
  const { call, thread, list, newer, older, sync, bringBack } = await openInbox()
  await dataOf(call.snoozeThread({ ...thread, snoozedUntil: inHours(1) }))
  bringBack()
  // The backend knows of the return and accepts the opening, but this device still has the
  // conversation hidden. It keeps the mark ahead of time, so that the return shows without a badge
  // once the sync brings it.
  expect(await dataOf(call.snoozeAcknowledge(thread))).toEqual({
    serverAcknowledged: true,
    localMark: 'ahead',
  })
  expect(await list()).toEqual([newer.id])
  await sync()
  expect(await list()).toEqual([older.id, newer.id])
  expect(await dataOf(call.listResurfaced(thread))).toMatchObject([{ acknowledged: true }])
})

test('an answer that comes after another device has ended the snooze hides nothing', async () => {
  const { api, call, thread, sync, server, kept, list, newer, older } = await openInbox()
  const { snoozeThread: snoozeOnServer } = api
  // Wraps the request so that the snooze is cancelled at the backend, and the end synchronised
  // here, before the caller gets its answer. The device thus hears of the end before the start is
  // confirmed, and the late answer must not hide the conversation.
  Object.assign(api, {
    async snoozeThread(request: Parameters<typeof snoozeOnServer>[0]) {
      const answer = await snoozeOnServer(request)
      const snooze = kept.find(server, thread.threadId)
      if (snooze) kept.cancel(snooze)
      await sync()
      return answer
    },
  })
  await dataOf(call.snoozeThread({ ...thread, snoozedUntil: inHours(1) }))
  expect(await list()).toEqual([newer.id, older.id])
})

test('a new device hides what is snoozed without waiting for the next change', async () => {
  const { backend, kept, ...first } = await openInbox()
  const mailboxes = ['gmail', 'outlook'] as const
  const snoozed = mailboxes.map(provider => {
    const server = first.mail.of(provider)
    const { threadId } = server.deliver()
    const address = server.owner.address
    // Snoozed at the backend before the new device exists, so the device has no change to hear of
    // and must ask for the snoozes itself.
    kept.start({ accountId: server.accountId, provider, address }, threadId, Date.now() + HOUR_MS)
    return { accountId: server.accountId, folderId: server.folderId('inbox'), threadId }
  })
  const device = addDevice({ ...first, backend })
  await device.open()
  for (const { accountId, folderId, threadId } of snoozed) {
    await device.stores().syncManager.updateFolder(accountId, folderId)
    // The hiding may come after the folder has been updated. No second sync is made, so the wait
    // would fail if another one were needed.
    await waitFor('the snooze', async () => {
      const { emails } = await device.stores().storage.getEmailsForFolder(accountId, folderId, { limit: 9 })
      return !emails.some(email => email.threadId === threadId)
    })
  }
})

test('old mail that another device puts off is listed here as well, and returns with a notice', async () => {
  const first = await openInbox()
  const { thread, older, server, backend } = first
  const { accountId } = thread
  // A whole batch of newer mail pushes the older conversation out of what a new device fetches
  // first, as the check for null below confirms.
  for (let index = 0; index < SYNC_CONFIG.headerBatchSize; index++) server.deliver()
  const device = addDevice(first)
  await device.open()
  const { storage, syncManager } = device.stores()
  const sync = () => syncManager.updateFolder(accountId, 'INBOX', { bypassThrottle: true })
  await sync()
  // Lets the first reading of snoozes end before any are made, so that what follows is due to the
  // later syncs and not to that reading.
  await waitFor('the first snoozes', () => device.mailbox.firstSnoozeReadsInFlight.size === 0)
  expect(await storage.getEmail(older.id)).toBeNull()

  const gone = server.deliver()
  await snoozeThread(first.mailbox, { ...thread, snoozedUntil: inHours(1) })
  await snoozeThread(first.mailbox, { ...thread, threadId: gone.threadId, snoozedUntil: inHours(2) })
  // Snoozed and then removed from the server: the device will ask for this mail and cannot get it.
  server.remove(gone.id)
  const isListed = async () => {
    const { emails } = await listSnoozedEmails(device.mailbox, thread)
    // The joined ids equal one id exactly when the list holds that single row, so the conversation
    // whose mail is gone must not appear.
    return emails.map(({ id }) => id).join() === older.id
  }
  await sync()
  await waitFor('the mail', isListed)
  const asked = () => backend.requests.to('POST /api/vu-zodar/mailbox/thread/messages')
  // One request for each of the two conversations that this device does not hold. The count stays
  // at two after another sync, so the vain request is not repeated at once.
  await waitFor('the request for what is gone', () => asked().length === 2)
  await sync()
  expect(await first.list(device.stores())).not.toContain(older.id)
  expect(asked()).toHaveLength(2)

  const due: unknown[] = []
  // Listens before the return is synchronised, so that the notice cannot be missed; exactly one is
  // expected, naming the older conversation alone.
  syncManager.on('snoozeResurfaced', event => due.push(event))
  first.bringBack()
  await sync()
  expect((await first.list(device.stores()))[0]).toBe(older.id)
  expect(due).toEqual([{ accountId, threadIds: [older.threadId] }])

  // The state of a device that was off until the return.
  await storage.deleteEmail(older.id)
  device.clock.advance(HOUR_MS)
  await sync()
  await waitFor('the return', async () => (await first.list(device.stores()))[0] === older.id)

  const former = asked().length
  // Tries once an hour for a day. Fewer than eight requests for 24 attempts means that mail which
  // cannot be found is asked for more and more rarely, or at least not each time.
  for (let hour = 0; hour < 24; hour++) {
    device.clock.advance(HOUR_MS)
    await fetchAbsentSnoozes(device.mailbox, accountId)
  }
  expect(asked().length - former).toBeLessThan(8)
})

test('old mail that was answered and put off returns on a device that holds only the answer', async () => {
  const first = await openInbox()
  const { thread, older, server } = first
  const { accountId } = thread
  for (let index = 0; index < SYNC_CONFIG.headerBatchSize; index++) server.deliver()
  // Makes the conversation partly known to the new device: the answer comes from Sent, while the
  // mail being answered lies beyond the first batch.
  const sent = server.deliver({ previous: older, folderIds: ['SENT'], unread: false })
  const device = addDevice(first)
  await device.open()
  const { storage, syncManager } = device.stores()
  await syncManager.updateFolder(accountId, 'SENT')
  // Confirms the starting point, without which the test would prove nothing: the older mail is
  // absent and the answer is present.
  expect([await storage.getEmail(older.id), (await storage.getEmail(sent.id))?.id]).toEqual([null, sent.id])

  await snoozeThread(first.mailbox, { ...thread, snoozedUntil: inHours(1) })
  const sync = () => syncManager.updateFolder(accountId, 'INBOX', { bypassThrottle: true })
  await sync()
  // Having the answer must not count as having the conversation; the mail that will return has to
  // be fetched as well.
  await waitFor('the mail', async () => (await storage.getEmail(older.id)) !== null)
  first.bringBack()
  await sync()
  expect((await first.list(device.stores()))[0]).toBe(older.id)
})

test('counts share their requests, and one after a change gets an answer of its own', async () => {
  const { call, thread, backend, service } = await openInbox()
  const asked = () => backend.requests.to(`GET ${ROUTE}/snoozed`).length
  const held = Promise.withResolvers<void>()
  backend.faults.plan(`GET ${ROUTE}/snoozed`, { heldUntil: held.promise })
  const early = [call.listSnoozed(thread), call.listSnoozed(thread)]
  await waitFor('the first request', () => asked() === 1)
  // Asked while the first request is under way. Its answer may predate a change, so forced calls
  // do not join it, but they do share one new request between them: four calls, two requests.
  const forced = [1, 2].map(() => call.listSnoozed({ ...thread, force: true }))
  held.resolve()
  for (const answer of [...early, ...forced]) expect(await answer).toMatchObject({ success: true })
  expect(asked()).toBe(2)

  const waiting = call.listSnoozed(thread)
  // Closing ends the waiting call with a failure instead of leaving it open, and no third request
  // goes out.
  await service.close()
  expect(await waiting).toMatchObject({ success: false })
  expect(asked()).toBe(2)
})

test('everything that is snoozed is counted once, however much it is', async () => {
  const { call, thread, kept, server, backend } = await openInbox()
  const owner = { accountId: server.accountId, provider: 'gmail', address: server.owner.address } as const
  for (let index = 0; index < 101; index++) kept.start(owner, `later-${index}`, Date.now() + HOUR_MS)
  // Another conversation was put off between two requests, and has moved this one to the next page.
  const answer = ok({ threads: [{ thread_id: 'later-0', snooze_state: 'snoozed' }], next_cursor: '0' })
  // The planned page holds later-0, and its cursor leads on to the stored snoozes, where later-0
  // comes up again. Of the 1 + 101 rows received, 101 records must remain, so repeated
  // conversations are counted once.
  backend.faults.plan(`GET ${ROUTE}/snoozed`, { answer })
  expect((await dataOf(call.listSnoozed(thread))).records).toHaveLength(101)
})

test('two devices agree on the inbox, in whatever order they snooze, end, open and synchronise', async () => {
  const first = await openInbox()
  const second = addDevice(first)
  await second.open()
  const { thread, server, kept, older } = first
  const { accountId } = thread
  const sync = async ({ stores }: Pick<typeof second, 'stores'>, force = false) => {
    const options = force ? { force } : { bypassThrottle: true }
    expect(await stores().syncManager.updateFolder(accountId, 'INBOX', options)).toMatchObject({ ok: true })
  }
  // The second device starts with a forced sync and finishes its first reading of snoozes, so that
  // both devices begin the rounds knowing the inbox.
  await sync(second, true)
  await waitFor('the first snoozes', () => second.mailbox.firstSnoozeReadsInFlight.size === 0)
  const devices = [first, second]
  // A fixed seed gives the same steps in each run, so a failure can be repeated.
  const random = seededRandom(53)
  // The backend's record is the measure for both devices: no record, or one in another state,
  // means that the conversation belongs in the inbox.
  const isSnoozed = () => {
    const snooze = kept.find(server, older.threadId)
    return snooze !== undefined && stateOf(snooze) === 'snoozed'
  }
  // What can happen between two comparisons. A snooze falls due at the backend and not on a
  // device, and that step is passed over when nothing is snoozed, since bringBack needs a snooze
  // to work on.
  const steps: Readonly<Record<string, (device: typeof second) => unknown>> = {
    snooze: ({ mailbox }) => snoozeThread(mailbox, { ...thread, snoozedUntil: inHours(1) }),
    end: ({ mailbox }) => unsnoozeThread(mailbox, thread),
    open: ({ mailbox }) => acknowledgeSnooze(mailbox, thread),
    sync: device => sync(device),
    due: () => isSnoozed() && first.bringBack(),
  }
  for (let round = 0; round < 25; round++) {
    // One to six steps, each given to one of the two devices at random, and run one after the
    // other so that their order is the one recorded.
    const taken = Array.from({ length: 1 + random.below(6) }, () => {
      const name = random.pick(Object.keys(steps))
      return { name, device: random.below(2) }
    })
    for (const { name, device } of taken) await steps[name]?.(devices[device] as typeof second)
    // A hide that arrives just after the user has ended the snooze here counts only later.
    for (const { clock } of devices) clock.advance(UNSNOOZE_GUARD_MS + 1)
    for (const device of devices) {
      // One sync per device has to be enough. None of the steps archives the mail, so it must be
      // listed exactly when the backend does not hold it as snoozed. The message names the round,
      // the steps and the device.
      await sync(device)
      const isListed = (await first.list(device.stores())).includes(older.id)
      expect(isListed, JSON.stringify({ round, taken, device: devices.indexOf(device) })).toBe(!isSnoozed())
    }
  }
})

test('added again after its removal, an account shows what was snoozed before: the server has forgotten it', async () => {
  const { call, thread, older, newer, server, list, sync, mail, mailbox, service } = await openInbox()
  await sync()
  await dataOf(call.snoozeThread({ ...thread, snoozedUntil: inHours(1) }))
  await removeAccount(mailbox, { email: server.owner.address, platform: 'gmail' })
  // Connects the account at the server again; the forced refresh then lets this device learn of
  // it, before a sync can fetch its mail.
  mail.reconnect(thread.accountId)
  await service.refreshAccountsFromServer({ force: true })
  await sync()
  await waitFor('both conversations', async () => (await list()).length === 2)
  // The order by date shows that no trace of the snooze is left, neither the hiding nor a sort
  // time of a return.
  expect(await list()).toEqual([newer.id, older.id])
})
