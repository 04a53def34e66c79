/*
 * Runs undos of archives and deletes through the operation queue and checks where the mail ends
 * up, on the simulated server and in the cache. A test usually delivers and pulls a message,
 * removes it, and then brings the operation into the wanted state: the server's answer is held by
 * a promise, the account's fiber is taken away, or the clock is moved. The undo follows, and the
 * queue has to settle before the final folders can be compared. Gmail, Outlook and IMAP differ in
 * what an archive is and in whether a removal can be reversed, so many tests run for more than one
 * provider.
 */
import { expect, test } from 'vitest'
import { CONFIRMED_TTL_MS } from '#db-worker/op-queue/queue-conditions.ts'
import { json, refusal } from '#local-backend/answers.ts'
import { GMAIL_SYNTHETIC_ARCHIVE_ID } from '#shared/mail/folder-ids.ts'
import { sendFrom } from '#tests/support/mailbox/mailbox-changes.ts'
import { openOpsMail } from '#tests/support/queue/open-ops-mail.ts'
import { openProviderMail } from '#tests/support/queue/open-provider-mail.ts'
import { waitFor } from '#tests/support/wait-for.ts'

type ProviderMail = Awaited<ReturnType<typeof openProviderMail>>

/**
 * Route keys for `faults.plan`, which holds or replaces the server's answer to that request.
 * TO_INBOX is the request by which the undo of an archive reaches the server.
 */
const ARCHIVE = 'POST /api/vu-zodar/emails/archive-batch'
const DELETE = 'POST /api/vu-zodar/emails/delete-batch'
const TO_INBOX = 'POST /api/vu-zodar/emails/move-to-inbox'

/**
 * The exact answers for a single operation. A cancelled one was taken out of the queue, a reversed
 * one gets a counter-operation, and a failed one leaves both counts at 0.
 */
const CANCELLED = { ok: true, path: 'discard', discarded: 1, reversed: 0 }
const REVERSED = { ok: true, path: 'reverse', discarded: 0, reversed: 1 }
const FAILED = { ok: false, path: 'failed', discarded: 0, reversed: 0 }

/** Archives a new message of the inbox, and returns the function that undoes this. */
const archiveNew = async (mail: ProviderMail, subject: string) => {
  const { inbox } = mail.folders
  await mail.deliver(subject, inbox)
  await mail.pull(mail.accountId, inbox)
  // The operation ids are caught here, so the caller can first bring the archive into some state
  // and undo it later, even more than once.
  const { opIds } = await mail.ops.archive({ ...(await mail.find(subject)), sourceFolder: inbox })
  return () => mail.ops.undoRemoval({ kind: 'archive', opIds })
}

/**
 * Reads both sides at once, since an undo is complete only when the server and the cache agree. A
 * message that is not found gives undefined on that side, which differs from an empty folder list.
 */
const placesOf = async (mail: ProviderMail, subject: string) => ({
  server: (await mail.onServer(subject))?.folders,
  cache: mail.inCache(subject)?.folders,
})

/**
 * Removes the confirmed rows from the queue. The queue must settle first: a row that is confirmed
 * after the clock has moved would not be old enough, and the wait for a count of 0 would hang.
 */
const sweep = async (mail: Pick<ProviderMail, 'untilSettled' | 'skipTime' | 'untilCount'>) => {
  await mail.untilSettled()
  mail.skipTime(CONFIRMED_TTL_MS)
  await mail.untilCount('confirmed', 0)
}

/**
 * State of the archive at the time of the undo, the expected answer, and the change requests that
 * the server should see in that round. After a first sweep the row is gone but the ledger still
 * knows the verdict, so the undo works. After a second wait the ledger has forgotten it too, and
 * the undo fails.
 */
const STATES = [
  ['queued', CANCELLED, []],
  ['running', REVERSED, ['archive-batch', 'move-to-inbox']],
  ['confirmed', REVERSED, ['archive-batch', 'move-to-inbox']],
  ['swept', REVERSED, ['archive-batch', 'move-to-inbox']],
  ['swept long ago', FAILED, ['archive-batch']],
] as const

test.for(['gmail', 'outlook'] as const)('an archive is undone in every state: %s', async provider => {
  const mail = await openProviderMail(provider)
  const { ops, accountId, backend } = mail
  const { inbox, archive } = mail.folders
  // The rounds share one mailbox, and the state serves as the subject, which keeps the messages
  // apart. The usage events checked after the loop come in the order of these rounds.
  for (const [state, answer, requests] of STATES) {
    // Requests pile up over the rounds, so the count taken here marks where this round begins.
    const earlierRequests = backend.requests.all.length
    const server = Promise.withResolvers<void>()
    mail.resetTime()
    // Without the account's fiber nothing sends the archive, so it is still waiting in the queue
    // when the undo comes.
    if (state === 'queued') await ops.removeFiber(accountId)
    // The fault has to be planned before the archive is made, or the request could be answered
    // before the undo.
    if (state === 'running') backend.faults.plan(ARCHIVE, { heldUntil: server.promise })
    const undo = await archiveNew(mail, state)
    if (state === 'running') await mail.untilCount('running', 1)
    if (state === 'confirmed') await mail.untilSettled()
    if (state.startsWith('swept')) await sweep(mail)
    // One millisecond beyond a further full period is enough for the pruning at the start of
    // `undoRemoval` to drop the ledger's entry.
    if (state === 'swept long ago') mail.skipTime(CONFIRMED_TTL_MS + 1)

    expect(await undo(), state).toEqual(answer)
    // Checked before the held answer is released: the message must be back in the inbox at once,
    // without waiting for the server.
    expect((await mail.shownIn(inbox, state)) !== null, state).toBe(answer.ok)
    // Matters in the running round, where the archive still waits for this promise. In the others
    // nothing depends on it.
    server.resolve()
    await sweep(mail)
    // When the undo has failed the message stays archived. Outlook has a folder for that, so the
    // list is [archive], while Gmail has none and the list is empty.
    const folders = answer.ok ? [inbox] : archive ? [archive] : []
    expect(await placesOf(mail, state), state).toEqual({ server: folders, cache: folders })
    // Reads and syncs also make requests, so the filter keeps just the paths that change messages.
    // A queued archive that was cancelled must leave this list empty.
    const changes = backend.requests.all
      .slice(earlierRequests)
      .filter(({ path }) => /zodar\/emails\//.test(path))
    expect(
      changes.map(({ path }) => path.split('/').at(-1)),
      state,
    ).toEqual(requests)
  }
  const undos = mail.usageEventsNamed('mail_action').filter(({ action }) => action === 'removal_undone')
  // A failed undo has a reason, which takes precedence over its path here. So the last round shows
  // as `unknown_state` and not as `failed`.
  expect(undos.map(event => event.undo_fail_reason ?? event.undo_path)).toEqual([
    'discard',
    'reverse',
    'reverse',
    'reverse',
    'unknown_state',
  ])
  // Of the three reversed rounds, the running one is undone before its result is committed to the
  // cache, the other two afterwards. One booking is therefore expected, not three.
  expect(mail.bridgeCalls.filter(([name]) => name === 'recordRetiredRemoval')).toHaveLength(1)
})

test.for(['gmail', 'outlook'] as const)(
  'an archive that the provider made before it failed is undone there too: %s',
  async provider => {
    const mail = await openProviderMail(provider)
    const { inbox, trash } = mail.folders
    const outage = json({ error_code: 'provider_outage', provider }, 503)
    // The server answers with an outage, although the message is moved by hand below. Together
    // this plays a provider that did the work and then failed to say so.
    mail.backend.faults.plan(ARCHIVE, { answer: outage })
    const undo = await archiveNew(mail, 'made')
    // The undo must come after the failed attempt has been noted on the row. Before that the
    // operation would count as queued or running, which other tests cover.
    await waitFor('the failure', async () => (await mail.queue.listOutbox())[0]?.lastError)
    // Gmail has no archive folder to move to, so the trash takes its place. What matters is that
    // the message is no longer in the inbox.
    await mail.moveOnServer('made', mail.folders.archive ?? trash)
    // The row is still in the queue, yet cancelling it would not do: the provider may have made
    // the change already. So a reversal is expected, not a discard.
    expect(await undo()).toEqual(REVERSED)
    expect(await mail.shownIn(inbox, 'made')).not.toBeNull()
    await sweep(mail)
    expect(await placesOf(mail, 'made')).toEqual({ server: [inbox], cache: [inbox] })
  },
)

test.for(['gmail', 'outlook'] as const)(
  'an archive that replaces a way back to the inbox is undone there and on the server: %s',
  async provider => {
    const mail = await openProviderMail(provider)
    const { inbox, spam } = mail.folders
    // Checks just `ok`, because the path depends on whether the archive was still waiting or had
    // already left.
    const archiveAndUndo = async (subject: string) => {
      const { opIds } = await mail.ops.archive({ ...(await mail.find(subject)), sourceFolder: inbox })
      expect(await mail.ops.undoRemoval({ kind: 'archive', opIds })).toMatchObject({ ok: true })
    }
    await mail.deliver('no spam', spam)
    await mail.pull(mail.accountId, spam)
    const server = Promise.withResolvers<void>()
    mail.backend.faults.plan(ARCHIVE, { heldUntil: server.promise })
    const undo = await archiveNew(mail, 'twice')
    // With the first archive running, its undo has to queue a way back to the inbox. The second
    // archive then meets that waiting way back, and its own undo must not lose it.
    await mail.untilCount('running', 1)
    await undo()
    await archiveAndUndo('twice')
    // On Gmail the message shows in the inbox only when the server has answered.
    const reported = provider === 'outlook' ? ['no spam'] : []
    for (const subject of reported) {
      // Taking a message out of spam is also a way into the inbox. It is archived and undone
      // before the server has answered the first request.
      await mail.ops.notSpam({ ...(await mail.find(subject)), sourceFolder: spam })
      await archiveAndUndo(subject)
    }

    server.resolve()
    await sweep(mail)
    // The message must have reached the inbox on the server too. If the replaced way back were
    // lost, the cache alone would show it there.
    for (const subject of ['twice', ...reported])
      expect(await placesOf(mail, subject), subject).toEqual({ server: [inbox], cache: [inbox] })
  },
)

test('Gmail mail that is deleted, taken back and archived while the server is slow does not stay in the trash', async () => {
  const mail = await openProviderMail('gmail')
  const { inbox } = mail.folders
  const server = Promise.withResolvers<void>()
  // Holds the deletion, so that the undo and the archive below are both made while its outcome is
  // still open.
  mail.backend.faults.plan(DELETE, { heldUntil: server.promise })
  await mail.deliver('archived', inbox)
  await mail.pull(mail.accountId, inbox)
  const message = { ...(await mail.find('archived')), sourceFolder: inbox }
  const { opIds } = await mail.ops.deleteEmail(message)
  // A deletion that was still queued would simply be cancelled, and the trash would never come
  // into play.
  await mail.untilCount('running', 1)
  await mail.ops.undoRemoval({ kind: 'delete', opIds })
  // Archiving takes the message out of the inbox, but the deletion that is under way will still
  // put it in the trash. The way back from there must survive this step.
  await mail.ops.archive(message)
  expect(await mail.shownIn(inbox, 'archived')).toBeNull()
  server.resolve()
  await sweep(mail)
  // An archived Gmail message has no label, so both lists are empty. A leftover trash label would
  // show up here.
  expect(await placesOf(mail, 'archived')).toEqual({ server: [], cache: [] })
})

test('a message can leave the folder to which an undo has just brought its conversation back', async () => {
  const mail = await openProviderMail('gmail')
  const { inbox, spam } = mail.folders
  await mail.deliver('no spam', spam)
  await mail.pull(mail.accountId, spam)
  const message = { ...(await mail.find('no spam')), sourceFolder: spam }
  const server = Promise.withResolvers<void>()
  // The route that deletes the conversation. While its answer is held, the undo finds the
  // operation running and has to reverse it.
  mail.backend.faults.plan('POST /api/vu-zodar/mailbox/thread/action', { heldUntil: server.promise })
  const { opIds } = await mail.ops.threadTrash(message)
  await mail.untilCount('running', 1)
  await mail.ops.undoRemoval({ kind: 'delete', opIds })
  server.resolve()
  await mail.untilSettled()
  // The undo has put the conversation back into spam. What was recorded to keep it there must not
  // hold back a later move of one of its messages.
  await mail.ops.notSpam(message)
  await mail.untilSettled()
  expect(await placesOf(mail, 'no spam')).toEqual({ server: [inbox], cache: [inbox] })
})

test('a message that is on its way elsewhere does not come back with its conversation', async () => {
  const { mail, ops, backend, pull, untilCount, untilSettled } = await openOpsMail()
  const box = mail.of('outlook')
  const { accountId } = box
  const [inbox, archive] = [box.folderId('inbox'), box.folderId('archive')]
  const moved = box.deliver()
  // `previous` puts the second message into the conversation of the first. Both start in the
  // inbox.
  const other = box.deliver({ previous: moved })
  await pull(accountId, inbox)
  const server = Promise.withResolvers<void>()
  backend.faults.plan('POST /api/vu-zodar/emails/move-to-folder-batch', { heldUntil: server.promise })
  // This move to the archive is still running when the conversation is deleted, so the inbox is no
  // longer where this message belongs.
  await ops.move({ accountId, emailId: moved.id, sourceFolder: inbox, targetFolderId: archive })
  await untilCount('running', 1)
  const { opIds } = await ops.threadTrash({ accountId, threadId: moved.threadId, sourceFolder: inbox })
  // The move and the deletion now both finish, and the undo below acts on a confirmed deletion.
  server.resolve()
  await untilSettled()
  expect(await ops.undoRemoval({ kind: 'delete', opIds })).toEqual(REVERSED)
  await untilSettled()
  // The message that was moving keeps its new folder, and the other one returns to the inbox.
  // Restoring both to the source folder of the deletion would undo the user's move as well.
  expect([moved, other].map(({ id }) => box.find(id)?.folderIds)).toEqual([[archive], [inbox]])
})

test('an IMAP removal is undone while it is held, and no longer once it has left', async () => {
  const mail = await openProviderMail('imap')
  const undoHeld = await archiveNew(mail, 'held')
  // An IMAP removal is first held on the device, so the undo can cancel it without a reversal.
  expect(await undoHeld()).toEqual(CANCELLED)
  expect(await mail.shownIn('INBOX', 'held')).not.toBeNull()
  // No dispatch may have started, which shows that the cancelled archive did not go out and come
  // back.
  expect(mail.logLines.filter(line => /dispatch start/i.test(line))).toEqual([])

  const undoLeft = await archiveNew(mail, 'left')
  // Sends the held archive now. From here on the undo would need a reversal, which is not offered
  // for IMAP.
  await mail.ops.flushHeldOps()
  expect(await undoLeft()).toEqual(FAILED)
  await sweep(mail)
  // Asks again after the row has been swept. A confirmed verdict in the ledger must not turn the
  // failure into a reversal.
  expect(await undoLeft()).toEqual(FAILED)
  expect([await placesOf(mail, 'held'), await placesOf(mail, 'left')]).toEqual([
    { server: ['INBOX'], cache: ['INBOX'] },
    { server: ['Archive'], cache: ['Archive'] },
  ])
})

test('Gmail mail gets all its labels back, and enters the inbox only when it was there', async () => {
  const mail = await openOpsMail()
  const { ops, storage } = mail
  const box = mail.mail.of('gmail')
  const { accountId } = box
  // The delivered label lists below are written in sorted order, because the final comparison
  // sorts what it reads but not what it expects.
  const labels = ['Label_a', 'Label_b']
  for (const id of labels) box.addFolder({ id, name: id, wellKnownName: null, parentId: null })
  const archived = box.deliver({ folderIds: ['INBOX', ...labels] })
  const trashed = box.deliver({ folderIds: ['INBOX', ...labels] })
  const deleted = box.deliver({ folderIds: labels })
  // A conversation in which just the answer is in the inbox. The deletion starts from a label, so
  // the undo must tell the two messages apart.
  const first = box.deliver({ folderIds: labels })
  const answer = box.deliver({ folderIds: ['INBOX', ...labels], previous: first })
  // This conversation has one message each in the inbox, among the sent mail, without a label and
  // in the trash. Restoring all four to the source folder would be wrong for three of them.
  const question = box.deliver({ folderIds: ['INBOX'] })
  const ownAnswer = box.deliver({ folderIds: ['SENT'], previous: question })
  const earlier = box.deliver({ folderIds: [], previous: question })
  const thrownAway = box.deliver({ folderIds: ['TRASH'], previous: question })
  // The same question for spam: the second message has no label and must not come back as spam.
  const spam = box.deliver({ folderIds: ['SPAM'] })
  const noSpam = box.deliver({ folderIds: [], previous: spam })
  // Pulls every folder used above, so the cache knows the labels before the removals take them
  // away.
  const folderIds = ['INBOX', 'SENT', 'TRASH', 'SPAM', GMAIL_SYNTHETIC_ARCHIVE_ID, ...labels]
  await mail.pull(accountId, ...folderIds)

  const receipts = [
    await ops.archive({ accountId, emailId: archived.id, sourceFolder: 'INBOX' }),
    await ops.deleteEmail({ accountId, emailId: trashed.id, sourceFolder: 'INBOX' }),
    await ops.deleteEmail({ accountId, emailId: deleted.id, sourceFolder: 'Label_a' }),
    await ops.threadTrash({ accountId, threadId: first.threadId, sourceFolder: 'Label_a' }),
    await ops.threadTrash({ accountId, threadId: question.threadId, sourceFolder: 'INBOX' }),
    await ops.threadTrash({ accountId, threadId: spam.threadId, sourceFolder: 'SPAM' }),
  ]
  await mail.untilSettled()
  // Undoes one archive and five deletions in one call. That works because `kind` is just written
  // to the log, and the operations are found by their ids.
  const undone = await ops.undoRemoval({ kind: 'delete', opIds: receipts.flatMap(({ opIds }) => opIds) })
  expect(undone).toMatchObject({ ok: true, reversed: 6 })
  // Five messages carry this label, and two of them share a conversation, so four entries are
  // expected.
  expect(await mail.shownIds(accountId, 'Label_a')).toHaveLength(4)
  const inInbox = await mail.shownIds(accountId, 'INBOX')
  // Read before the queue settles again: the sent answer must not appear in the inbox even for the
  // time until the server has confirmed.
  expect([inInbox.includes(question.id), inInbox.includes(ownAnswer.id)]).toEqual([true, false])
  await mail.untilSettled()
  // Syncs the inbox after the reversals, so that the comparison below also covers what a sync
  // makes of the restored state.
  await mail.manager.updateFolder(accountId, 'INBOX')
  await sweep(mail)

  const messages = [archived, trashed, deleted, first, answer, question, ownAnswer, earlier, thrownAway]
  // Compares the labels that the message was delivered with against the server and the cache. The
  // message that was in the trash beforehand must still be there.
  for (const { id, folderIds } of [...messages, spam, noSpam]) {
    // The synthetic archive is a folder id of the cache and not a label of the mailbox, so it is
    // left out before the two sides are compared.
    const cached = (await storage.getFoldersForEmail(id)).filter(
      label => label !== GMAIL_SYNTHETIC_ARCHIVE_ID,
    )
    expect([box.find(id)?.folderIds.toSorted(), cached.toSorted()]).toEqual([folderIds, folderIds])
  }
})

test("what a conversation in Gmail's inbox has elsewhere does not come into the inbox with an undo", async () => {
  const mail = await openOpsMail()
  const { ops } = mail
  const box = mail.mail.of('gmail')
  const { accountId } = box
  const question = box.deliver()
  const ownAnswer = box.deliver({ folderIds: ['SENT', 'IMPORTANT'], previous: question })
  const archived = box.deliver({ folderIds: [], previous: question })
  // A conversation of its own, which is moved to spam below. Its recent move must have no
  // influence on where the other messages return to.
  const { threadId } = box.deliver()
  await mail.pull(accountId, 'INBOX', 'SENT', GMAIL_SYNTHETIC_ARCHIVE_ID)
  // Stores the message as the opening of its conversation does.
  const unlabelled = box.deliver({ folderIds: [], unread: false, previous: question })
  const account = { accountId, accountEmail: box.owner.address }
  const email = await mail.api.readEmail({ ...account, emailId: unlabelled.id })
  // The message gets into the cache without a folder, so the cache cannot tell where it was. The
  // undo must not take this gap for the inbox.
  await mail.storage.setEmails([{ email, folders: [] }])
  const members = [question, ownAnswer, archived, unlabelled]
  // A function, because the folders have to be read after the loop has changed them.
  const foldersOf = () => members.map(({ id }) => box.find(id)?.folderIds)
  // Another conversation that was filed lately changes nothing, nor does an earlier undo.
  await ops.threadMove({ accountId, threadId, sourceFolder: 'INBOX', targetFolderId: 'SPAM' })
  // The sent answer comes twice, so its second deletion meets whatever the first undo has left
  // behind.
  for (const { id: emailId } of [...members, ownAnswer]) {
    // The inbox is named as the source for each message, also for those that are not in it, as
    // happens when a conversation is opened from the inbox. The undo has to go by the message's
    // real labels instead.
    const message = { accountId, emailId, sourceFolder: 'INBOX' }
    const { opIds } = await ops.deleteEmail(message)
    await mail.untilSettled()
    // Confirms that the deletion took the other labels away. Without this check, an undo that does
    // nothing could pass.
    expect(box.find(emailId)?.folderIds).toEqual(['TRASH'])
    await ops.undoRemoval({ kind: 'delete', opIds })
    await mail.untilSettled()
  }
  expect(foldersOf()).toEqual([['INBOX'], ['SENT', 'IMPORTANT'], [], []])
  expect(await mail.shownIds(accountId, 'SENT')).toContain(ownAnswer.id)
})

test('Gmail mail that was still on its way into the inbox returns there when its deletion is undone', async () => {
  const mail = await openOpsMail()
  const { ops } = mail
  const box = mail.mail.of('gmail')
  const { accountId } = box
  const { id: emailId } = box.deliver({ folderIds: [] })
  const message = { accountId, emailId }
  await mail.pull(accountId, GMAIL_SYNTHETIC_ARCHIVE_ID)
  // Keeps the move into the inbox waiting, so that the deletion is made while the server still has
  // the message without a label.
  await ops.removeFiber(accountId)
  await ops.move({ ...message, sourceFolder: GMAIL_SYNTHETIC_ARCHIVE_ID, targetFolderId: 'INBOX' })
  const { opIds } = await ops.deleteEmail({ ...message, sourceFolder: 'INBOX' })
  // Lets the waiting operations run now that both have been queued.
  mail.wakeAll()
  await mail.untilSettled()
  await ops.undoRemoval({ kind: 'delete', opIds })
  await mail.untilSettled()
  // The server's labels before the removal were empty, but the user had already sent the message
  // to the inbox. The undo has to honour that intention.
  expect(box.find(emailId)?.folderIds).toEqual(['INBOX'])
})

test.each([
  ['archived', 'moved elsewhere', 'trash'],
  ['deleted', 'archived', 'inbox'],
  ['deleted', 'deleted again', 'trash'],
] as const)(
  'without a network, what was %s, taken back and %s shows in one place at most',
  async (first, then, target) => {
    const { ops, ...mail } = await openProviderMail('outlook')
    const { accountId, folders } = mail
    const { inbox, archive = '' } = folders
    await mail.deliver('Plans', inbox)
    await mail.pull(accountId, inbox)
    const message = { ...(await mail.find('Plans')), sourceFolder: inbox }
    const isArchived = first === 'archived'
    const { opIds } = await (isArchived ? ops.archive(message) : ops.deleteEmail(message))
    // The first removal must be confirmed before the network goes, so that its undo becomes a
    // reversal that cannot be sent.
    await mail.untilSettled()
    // From here on the reversal and the next operation pile up on the device, and the folders show
    // nothing but what the queue makes of them.
    ops.reportNavigator(false)
    await ops.undoRemoval({ kind: isArchived ? 'archive' : 'delete', opIds })
    // `target` is used just in this case. The other two cases carry a value for the shape of the
    // table.
    if (then === 'moved elsewhere') await ops.move({ ...message, targetFolderId: folders[target] })
    else await (then === 'archived' ? ops.archive(message) : ops.deleteEmail(message))
    // Collects the folders that show the message, so that one shown twice is noticed as well as
    // one in the wrong place.
    const places = []
    for (const folderId of [inbox, archive, folders.trash])
      if (await mail.shownIn(folderId, 'Plans')) places.push(folderId)
    // The message may be missing until the server answers, as in the first two cases, but it must
    // not stand in two folders. After a second deletion the trash is where it already is, so it
    // shows there.
    expect(places).toEqual(then === 'deleted again' ? [folders.trash] : [])
  },
)

test('a Gmail conversation deleted and taken back twice without a sync is in its old folders, archived mail in the archive', async () => {
  const mail = await openOpsMail()
  const { ops } = mail
  const box = mail.mail.of('gmail')
  const { accountId } = box
  const question = box.deliver()
  const answer = box.deliver({ previous: question })
  const archived = box.deliver({ previous: question })
  await mail.pull(accountId, 'INBOX')
  await ops.archive({ accountId, emailId: archived.id, sourceFolder: 'INBOX' })
  await mail.untilSettled()
  // Makes sure that the cache has filed the message in the archive by itself, since no sync has
  // told it so.
  expect(await mail.shownIds(accountId, GMAIL_SYNTHETIC_ARCHIVE_ID)).toContain(archived.id)

  const { threadId } = question
  // No pull happens between the rounds, so the second deletion and its undo rely on what the first
  // round has left in the cache. An error in the restored folders would show in the second round.
  for (const _ of [1, 2]) {
    const { opIds } = await ops.threadTrash({ accountId, threadId, sourceFolder: 'INBOX' })
    await mail.untilSettled()
    await ops.undoRemoval({ kind: 'delete', opIds })
    await mail.untilSettled()
  }
  expect([question, answer, archived].map(({ id }) => box.find(id)?.folderIds)).toEqual([
    ['INBOX'],
    ['INBOX'],
    [],
  ])
})

test('a Gmail conversation deleted from a label and taken back twice without a sync is in the inbox as far as it was', async () => {
  const mail = await openOpsMail()
  const box = mail.mail.of('gmail')
  const { accountId } = box
  const filed = box.deliver({ folderIds: ['Label_1'] })
  // Delivered without folders, so it lands in the inbox, while the first message has just the
  // label.
  const answer = box.deliver({ previous: filed })
  await mail.pull(accountId, 'INBOX', 'Label_1')
  for (const _ of [1, 2]) {
    // The source is the label, which holds one of the two messages. The answer has to return to
    // the inbox and must not gain the label.
    const thread = { accountId, threadId: filed.threadId, sourceFolder: 'Label_1' }
    const { opIds } = await mail.ops.threadTrash(thread)
    await mail.untilSettled()
    await mail.ops.undoRemoval({ kind: 'delete', opIds })
    await mail.untilSettled()
  }
  expect([filed, answer].map(({ id }) => box.find(id)?.folderIds)).toEqual([['Label_1'], ['INBOX']])
})

test('archived mail without any label stays out of the inbox when its Gmail conversation returns to a label', async () => {
  const mail = await openOpsMail()
  const box = mail.mail.of('gmail')
  const { accountId } = box
  const filed = box.deliver({ folderIds: ['Label_1'] })
  const archived = box.deliver({ folderIds: [], unread: false, previous: filed })
  // Pulls the label alone, so the archived message is not in the cache until it is stored below.
  await mail.pull(accountId, 'Label_1')
  // Stores the message as the opening of its conversation does.
  const account = { accountId, accountEmail: box.owner.address }
  const email = await mail.api.readEmail({ ...account, emailId: archived.id })
  // Stored without a folder, the message belongs to the conversation, but the cache has no place
  // for it.
  await mail.storage.setEmails([{ email, folders: [] }])

  const thread = { accountId, threadId: filed.threadId, sourceFolder: 'Label_1' }
  const { opIds } = await mail.ops.threadTrash(thread)
  await mail.untilSettled()
  await mail.ops.undoRemoval({ kind: 'delete', opIds })
  await mail.untilSettled()
  // Not knowing a place must lead neither to the inbox nor to the label from which the
  // conversation was deleted.
  expect([filed, archived].map(({ id }) => box.find(id)?.folderIds)).toEqual([['Label_1'], []])
})

test('a message that an undo has brought back leaves the inbox again with its Gmail conversation', async () => {
  const mail = await openOpsMail()
  const { ops } = mail
  const box = mail.mail.of('gmail')
  const { accountId } = box
  const filed = box.deliver({ folderIds: ['Label_1'] })
  const answer = box.deliver({ folderIds: ['INBOX'], previous: filed })
  await mail.pull(accountId, 'INBOX', 'Label_1')
  const { opIds } = await ops.deleteEmail({ accountId, emailId: answer.id, sourceFolder: 'INBOX' })
  await mail.untilSettled()
  await ops.undoRemoval({ kind: 'delete', opIds })
  // There is no sync after the undo, so the cache knows from the undo alone that the answer is in
  // the inbox again.
  await mail.untilSettled()
  const { threadId } = filed
  // The move starts from the label, but it has to take the answer out of the inbox too. A stale
  // memory of the undo would keep it shown there.
  await ops.threadMove({ accountId, threadId, sourceFolder: 'Label_1', targetFolderId: 'SPAM' })
  await mail.untilSettled()
  expect(await mail.shownIds(accountId, 'INBOX')).not.toContain(answer.id)
})

test.for(['with', 'without'])('an undo that lands in a commit wins, %s unread corrections', async hooks => {
  const mail = await openProviderMail('outlook')
  const { bridge, bridgeCalls } = mail
  const corrections = bridge.unreadCorrections
  const undone = Promise.withResolvers<void>()
  const reached = Promise.withResolvers<void>()
  // Stops the commit at the point where it is called: `reached` tells the test that the commit has
  // begun, and the commit goes on when `undone` is resolved.
  const pause = () => {
    reached.resolve()
    return undone.promise
  }
  if (hooks === 'with' && corrections) {
    const { trackCommit } = corrections
    // With corrections the commit passes through `trackCommit`, so the pause goes before the
    // original function.
    bridge.unreadCorrections = {
      ...corrections,
      trackCommit: commit => pause().then(() => trackCommit(commit)),
    }
  } else {
    bridge.unreadCorrections = undefined
    const { listThreadMembersInFolder } = bridge
    // Without corrections the pause sits in the listing of the conversation's members. It is
    // installed once the operation has settled, so that earlier listings are not stopped.
    mail.ops.onOpSettled(() => {
      bridge.listThreadMembersInFolder = (...args) => pause().then(() => listThreadMembersInFolder(...args))
    })
  }
  const { inbox } = mail.folders
  const server = Promise.withResolvers<void>()
  // Holds the reversal at the server. Otherwise it could bring the message back in the cache and
  // hide a commit that wrongly went through.
  mail.backend.faults.plan(TO_INBOX, { heldUntil: server.promise })
  await mail.deliver('undone', inbox)
  await mail.pull(mail.accountId, inbox)
  const { opIds } = await mail.ops.threadArchive({ ...(await mail.find('undone')), sourceFolder: inbox })
  // The undo must fall between the start of the commit and its write, so the test waits here until
  // the commit is paused.
  await reached.promise
  expect(await mail.ops.undoRemoval({ kind: 'archive', opIds })).toEqual(REVERSED)
  undone.resolve()
  await mail.backend.requests.waitFor(TO_INBOX)

  // The resumed commit must not have moved the message, although the server had confirmed the
  // archive.
  expect(mail.inCache('undone')?.folders).toEqual([inbox])
  // The space at the end of the pattern keeps `undone` from also matching `undone_during_commit`.
  await mail.untilLogged(`commit skipped reason:${hooks === 'with' ? 'undone' : 'undone_during_commit'} `)
  expect(mail.heldCommits.size).toBe(0)
  // With corrections the removal that was not committed is still booked as retired, and then
  // settled as successful, since the server did carry it out.
  if (hooks === 'with')
    expect(bridgeCalls.filter(([name]) => name.includes('Retired'))).toMatchObject([
      ['recordRetiredRemoval', { sourceFolderId: inbox, targetFolderIds: [mail.folders.archive] }],
      ['settleRetiredRemoval', opIds[0], 'ok', {}],
    ])
  server.resolve()
})

test.for([true, false])(
  'the undo of a removal that the cache could not write is booked only if nothing had changed: %s',
  async rawChanged => {
    const mail = await openProviderMail('outlook')
    const { bridge, bridgeCalls } = mail
    const corrections = bridge.unreadCorrections
    bridge.unreadCorrections = corrections && {
      ...corrections,
      async trackCommit({ onCommitted }) {
        // Reports first whether the write has changed the cache and then fails, as when an error
        // comes after part of the work.
        onCommitted?.({ rawChanged, booked: 0 })
        throw new Error('disk full')
      },
    }
    const undo = await archiveNew(mail, 'half written')
    await mail.untilSettled()
    expect(await undo()).toEqual(REVERSED)
    // If the cache had already changed, the removal is in it and needs no booking. If nothing had
    // changed, the undo has to book it once.
    expect(bridgeCalls.filter(([name]) => name === 'recordRetiredRemoval')).toHaveLength(rawChanged ? 0 : 1)
  },
)

test('an undone removal fails in silence, a refused one needs no undo, and a refused undo is rolled back', async () => {
  const mail = await openProviderMail('outlook')
  const { faults } = mail.backend
  const { inbox, archive } = mail.folders
  const answer = refusal(400, 'refused')
  const server = Promise.withResolvers<void>()
  // The archive is first held and then refused, so its refusal arrives after it has been undone.
  faults.plan(ARCHIVE, { heldUntil: server.promise, answer })
  faults.plan(TO_INBOX, { answer })
  const undoRunning = await archiveNew(mail, 'never archived')
  await mail.untilCount('running', 1)
  await undoRunning()
  server.resolve()
  await waitFor('the report', () => mail.heard.failures[0])
  // The first failure heard is that of the reversal. The refused archive must not be reported,
  // because the user no longer wants it.
  expect(mail.heard.failures).toMatchObject([{ groups: [{ opType: 'not-spam' }] }])
  expect(await placesOf(mail, 'never archived')).toEqual({ server: [inbox], cache: [inbox] })

  faults.plan(ARCHIVE, { answer })
  const undoRefused = await archiveNew(mail, 'refused')
  await waitFor('the report', () => mail.heard.failures[1])
  // The refusal has already put the message back, so the undo counts as a discard instead of
  // failing for want of a row.
  expect(await undoRefused()).toEqual(CANCELLED)

  faults.plan(TO_INBOX, { answer })
  const undoConfirmed = await archiveNew(mail, 'stays archived')
  await mail.untilSettled()
  await undoConfirmed()
  await waitFor('the report', () => mail.heard.failures[2])
  // The archive was confirmed and its reversal refused, so the cache must drop the undo again and
  // show the message where the server has it.
  expect(await placesOf(mail, 'stays archived')).toEqual({ server: [archive], cache: [archive] })
})

test('ids that name no removal fail and change nothing, and the others are still undone', async () => {
  const mail = await openOpsMail()
  const { ops, queue } = mail
  const box = mail.mail.of('outlook')
  const { accountId } = box
  const archive = () =>
    ops.archive({ accountId, emailId: box.deliver().id, sourceFolder: box.folderId('inbox') })
  const confirmed = await archive()
  await mail.untilSettled()
  // Keeps the next archive and the send waiting, so the list holds one confirmed and one queued
  // removal.
  await ops.removeFiber(accountId)
  const queued = await archive()
  const sendId = await mail.enqueue(sendFrom(box))

  // An empty request is a success without a path: nothing was taken back, and nothing failed.
  expect(await ops.undoRemoval({ kind: 'archive', opIds: [] })).toMatchObject({ ok: true, path: null })
  // An unknown id, an operation that is not a removal, a confirmed removal named twice, and a
  // queued one. The duplicate must count once, or `reversed` would be 2.
  const opIds = ['unknown', sendId, ...confirmed.opIds, ...confirmed.opIds, ...queued.opIds]
  expect(await ops.undoRemoval({ kind: 'archive', opIds })).toEqual({
    ok: false,
    path: 'mixed',
    discarded: 1,
    reversed: 1,
  })
  // The send must still be there, while the queued archive is gone. The other row is the reversal
  // of the confirmed archive.
  expect((await queue.listOutbox()).map(op => op.opType)).toEqual(['send', 'not-spam'])
  await ops.stop()
  await expect(ops.undoRemoval({ kind: 'archive', opIds })).rejects.toThrow('not started')
})

test.each(['message', 'conversation'])(
  'a deleted %s that the server does not bring back is not shown under its Gmail label as if it had',
  async kind => {
    const mail = await openProviderMail('gmail')
    const { ops, accountId, backend } = mail
    const { other, trash } = mail.folders
    await mail.deliver('Plan', other)
    await mail.pull(accountId, other)
    const removed = { ...(await mail.find('Plan')), sourceFolder: other }
    const { opIds } = await (kind === 'message' ? ops.deleteEmail(removed) : ops.threadTrash(removed))
    await mail.untilSettled()
    // A message and a conversation return by different routes, so both are refused. This has to
    // wait until the deletion has settled, because a conversation is also deleted through the
    // second route.
    for (const route of [TO_INBOX, 'POST /api/vu-zodar/mailbox/thread/action'] as const)
      backend.faults.plan(route, { answer: refusal(422, 'invalid_request') })
    // An undo counts as reversed once the reversal is queued. The server's refusal comes later and
    // does not change this answer.
    expect(await ops.undoRemoval({ kind: 'delete', opIds })).toEqual(REVERSED)
    await mail.untilSettled()
    expect(await mail.shownIn(other, 'Plan')).toBeNull()
    expect(await placesOf(mail, 'Plan')).toEqual({ server: [trash], cache: [trash] })
  },
)
