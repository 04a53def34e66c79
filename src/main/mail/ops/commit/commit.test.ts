/*
 * Checks that the cache and the lists agree with the server after queued mail changes are
 * answered, undone, refused or interrupted. Each test runs real queue operations against a
 * simulated provider, waits until they settle, and then compares folders in the cache with what
 * the server holds. Many go on past the lifetime of a confirmed change, when a sweep writes its
 * effect again and drops the row. Timing is steered by hand: the queue of an account is halted
 * with `removeFiber` and woken with `wakeAll`, answers are held back, and syncs are either run or
 * imitated by writing folders into the cache.
 */
import { expect, test, vi } from 'vitest'
import { CONFIRMED_TTL_MS } from '#db-worker/op-queue/queue-conditions.ts'
import { refusal } from '#local-backend/answers.ts'
import { MailApiError } from '#main/mail-api/mail-api-error.ts'
import { GMAIL_SYNTHETIC_ARCHIVE_ID } from '#shared/mail/folder-ids.ts'
import { openOpsMail } from '#tests/support/queue/open-ops-mail.ts'
import { openProviderMail } from '#tests/support/queue/open-provider-mail.ts'
import { waitFor } from '#tests/support/wait-for.ts'

/** Opens an Outlook account whose new inbox messages are cached. */
const openInbox = async (count: number) => {
  const mail = await openOpsMail()
  const box = mail.mail.of('outlook')
  const { accountId } = box
  const inbox = box.folderId('inbox')
  const items = Array.from({ length: count }, () => box.deliver()).map(({ id, threadId }) => ({
    accountId,
    emailId: id,
    threadId,
    sourceFolder: inbox,
  }))
  // The operations find their mail in the cache, so the delivered messages have to be pulled
  // first.
  await mail.pull(accountId, inbox)
  const [first] = items
  if (!first) throw new Error('No message')
  return {
    ...mail,
    box,
    accountId,
    inbox,
    archive: box.folderId('archive'),
    items,
    first,
    foldersOf: mail.storage.getFoldersForEmail,
    // Lets the changes settle before the clock moves, so that they are confirmed by then and
    // expire. The sweep is done when no confirmed row is left.
    async sweep(): Promise<void> {
      await mail.untilSettled()
      mail.skipTime(CONFIRMED_TTL_MS)
      await mail.untilCount('confirmed', 0)
    },
  }
}

test('the sweep writes again what a late answer has overwritten, but leaves a new reply in the inbox', async () => {
  const mail = await openInbox(2)
  const { ops, box, accountId, inbox, archive, items, first } = mail
  // One item leaves as a conversation and the other as a message in a batch, so both ways of
  // writing again are covered.
  await ops.threadArchive(first)
  await ops.archiveBatch({ items: items.slice(1) })
  await mail.untilSettled()
  // Belongs to the archived conversation but arrives after the change, so the sweep must not take
  // it along.
  const reply = box.deliver({ previous: box.find(first.emailId) })
  await mail.pull(accountId, inbox)
  // Puts the archived mail back into the inbox in the cache alone, as an answer would that was
  // read before the change.
  for (const { emailId } of items) await mail.storage.setEmailFolders(emailId, accountId, [inbox])
  // Nothing has expired yet, so an early sweep must leave the confirmed rows alone.
  expect(await ops.sweepExpiredConfirmed()).toBe(0)

  await mail.sweep()
  const ids = [...items.map(({ emailId }) => emailId), reply.id]
  expect(await Promise.all(ids.map(id => mail.foldersOf(id)))).toEqual([[archive], [archive], [inbox]])
})

// The three subjects go out and back in different ways: one as a message by spam verdicts, one as
// a conversation both times, and one out with its conversation but back as a single message. In
// the last case the return has to prevail over an earlier change of the other kind.
test.for(['gmail', 'outlook', 'imap'] as const)(
  'mail that is moved back shows at once: %s',
  async provider => {
    const mail = await openProviderMail(provider)
    const { ops, accountId } = mail
    const { inbox, spam } = mail.folders
    const subjects = ['message', 'conversation', 'member']
    for (const subject of subjects) await mail.deliver(subject, inbox)
    await mail.pull(accountId, inbox)
    const [message, conversation] = [await mail.find('message'), await mail.find('conversation')]
    await ops.threadMove({ ...(await mail.find('member')), sourceFolder: inbox, targetFolderId: spam })
    await ops.markSpam({ ...message, sourceFolder: inbox })
    // The first change has to be confirmed before its reversal is queued. Otherwise the test would
    // meet a waiting change instead of one that still masks the folder.
    await mail.untilSettled()
    await ops.notSpam({ ...message, sourceFolder: spam })
    await ops.threadMove({ ...conversation, sourceFolder: inbox, targetFolderId: spam })
    await mail.untilSettled()
    await ops.threadMove({ ...conversation, sourceFolder: spam, targetFolderId: inbox })
    await ops.move({ ...(await mail.find('member')), sourceFolder: spam, targetFolderId: inbox })
    await mail.untilSettled()

    for (const subject of subjects) {
      // Checks server and list separately: a leftover mask would hide the mail although the server
      // has it in the right place.
      expect((await mail.onServer(subject))?.folders, subject).toEqual([inbox])
      expect(await mail.shownIn(inbox, subject), subject).not.toBeNull()
    }
  },
)

// The first message and its 100 answers make 101, all in one conversation.
test('a conversation of 101 messages leaves the Gmail inbox as a whole', async () => {
  const { api, mail, ops, storage, storedIds, untilSettled } = await openOpsMail()
  const box = mail.of('gmail')
  const account = { accountId: box.accountId, accountEmail: box.owner.address }
  const first = box.deliver()
  const answers = Array.from({ length: 100 }, () => box.deliver({ previous: first }))
  const read = ({ id }: typeof first) => api.readEmail({ ...account, emailId: id })
  const emails = await Promise.all([first, ...answers].map(read))
  // Stores the messages directly instead of pulling the folder, so that the cache surely holds the
  // whole conversation. The count below confirms it before the archiving.
  await storage.setEmails(emails.map(email => ({ email, folders: ['INBOX'] })))
  expect(storedIds(box.accountId, 'INBOX')).toHaveLength(101)

  await ops.threadArchive({ ...account, threadId: first.threadId, sourceFolder: 'INBOX' })
  await untilSettled()
  expect(storedIds(box.accountId, 'INBOX')).toEqual([])
})

// The two messages cross over: the first is archived as a message and returns as a conversation,
// the second is archived as a conversation and returns as a message. A new change must therefore
// end the mask of an older one even though the two rows name their mail differently.
test('a move of a message replaces an earlier move of its conversation, and the other way round', async () => {
  const mail = await openInbox(2)
  const { ops, accountId, inbox, archive, first, items } = mail
  const [, second = first] = items
  await ops.archive(first)
  await ops.threadArchive(second)
  await mail.untilSettled()
  const back = { sourceFolder: archive, targetFolderId: inbox }
  await ops.threadMove({ ...first, ...back })
  await ops.move({ ...second, ...back })
  await mail.untilSettled()
  expect(await mail.shownIds(accountId, inbox)).toEqual(
    expect.arrayContaining([first.emailId, second.emailId]),
  )
})

// The first move has the archive as its source and so takes the conversation out of that list. If
// this confirmed change kept its effect after the later archiving, the message would be missing
// from the archive.
test('a Gmail message that is archived again after its conversation had left the archive shows there', async () => {
  const mail = await openProviderMail('gmail')
  const { ops, accountId, storage } = mail
  const { inbox } = mail.folders
  await mail.deliver('back and forth', inbox)
  await mail.pull(accountId, inbox)
  const message = await mail.find('back and forth')
  await ops.threadMove({ ...message, sourceFolder: GMAIL_SYNTHETIC_ARCHIVE_ID, targetFolderId: inbox })
  await mail.untilSettled()
  await ops.archive({ ...message, sourceFolder: inbox })
  await mail.untilSettled()
  // Files the message as the next sync does.
  await storage.setEmailFolders(message.emailId, accountId, [GMAIL_SYNTHETIC_ARCHIVE_ID])
  expect(await mail.shownIn(GMAIL_SYNTHETIC_ARCHIVE_ID, 'back and forth')).not.toBeNull()
})

// Here the cache has the message in the inbox before the return is even queued, so writing the
// move changes no folder. The earlier archiving must lose its effect on the list all the same.
test('a conversation that a sync has brought back before the answer to its move shows at once', async () => {
  const { ops, storage, accountId, inbox, archive, first, ...mail } = await openInbox(1)
  await ops.archive(first)
  await mail.untilSettled()
  await storage.setEmailFolders(first.emailId, accountId, [inbox])
  await ops.threadMove({ ...first, sourceFolder: archive, targetFolderId: inbox })
  await mail.untilSettled()
  expect(await mail.shownIds(accountId, inbox)).toContain(first.emailId)
})

// An earlier confirmed change and its reversal meet across a restart. If the acceptance of the
// reversal were lost in the stop, the older change would still mask the mail after the start.
test('what the server accepts during the stop is not hidden by an earlier change after the next start', async () => {
  const mail = await openInbox(5)
  const { ops, storage, bridge, backend, accountId, inbox, archive, items, first: marked } = mail
  const [, ...moved] = items
  const back = { sourceFolder: archive, targetFolderId: inbox }
  const [move, threadMove] = ['emails/move-to-folder-batch', 'mailbox/thread/action'] as const
  // Together with the archiving below, the index gives all four pairs: 0 leaves as a conversation
  // and returns as a message, 1 is a message both times, 2 is a conversation both times, and 3
  // leaves as a message and returns as a conversation.
  const returns = moved.map((item, index) =>
    index < 2
      ? { path: move, act: () => ops.move({ ...item, ...back }) }
      : { path: threadMove, act: () => ops.threadMove({ ...item, ...back }) },
  )
  await ops.markRead({ ...marked, isRead: true })
  for (const [index, item] of moved.entries()) await (index % 2 ? ops.archive(item) : ops.threadArchive(item))
  await mail.untilSettled()

  // Reverses the confirmed "read" mark, so that the read state is tested like the folders.
  const markUnread = () => ops.markRead({ ...marked, isRead: false })
  for (const { path, act } of [{ path: 'emails/mark-unread-batch', act: markUnread } as const, ...returns]) {
    const endpoint = `POST /api/vu-zodar/${path}` as const
    // Lets the request reach the server while its answer stays open until the stop has begun.
    const answer = Promise.withResolvers<void>()
    backend.faults.plan(endpoint, { heldUntil: answer.promise })
    // The two moves share an endpoint, as do the two conversation moves, so the wait is for one
    // request more than before.
    const count = backend.requests.to(endpoint).length
    await act()
    await backend.requests.waitFor(endpoint, count + 1)
    // Is not awaited yet: a stop that waits for the running request could not end before the
    // answer is released.
    const stopping = ops.stop()
    answer.resolve()
    await stopping
    // Each change gets a stop and a start of its own, so the next round begins with a running
    // queue.
    await mail.start()
    mail.wakeAll()
  }
  // Writes the server's state into the cache as the next sync does.
  await bridge.applyLocalReadUpdate(marked.emailId, accountId, false)
  // From here the cache holds what the server has. Mail that is still missing from the list can
  // only be hidden by a change in the queue.
  for (const { emailId } of moved) await storage.setEmailFolders(emailId, accountId, [inbox])
  const shown = await mail.shownIds(accountId, inbox)
  expect(moved.map(({ emailId }) => shown.includes(emailId))).toEqual([true, true, true, true])
  expect((await storage.getEmail(marked.emailId))?.unread).toBe(true)
})

// Every message takes another way through the labels, and the table at the end lists what the
// server and the cache must both hold after the sweep.
test('the sweep leaves Gmail mail with the labels that the server keeps', async () => {
  const mail = await openOpsMail()
  const { ops, storage } = mail
  const box = mail.mail.of('gmail')
  const { accountId } = box
  for (const id of ['Label_a', 'Label_b'])
    box.addFolder({ id, name: id, wellKnownName: null, parentId: null })
  // Gives `Label_a` as the source even for mail that is also in the inbox, because archiving from
  // a label must take the inbox label away and not the label on the screen.
  const deliver = (...folderIds: string[]) => {
    const { id, threadId } = box.deliver({ folderIds })
    return { accountId, emailId: id, threadId, sourceFolder: 'Label_a' }
  }
  // A conversation with one message under the label and a later one in the inbox. It is moved to
  // the inbox as a whole further down.
  const question = box.deliver({ folderIds: ['Label_a'] })
  box.deliver({ folderIds: ['INBOX'], previous: question })
  const archived = deliver('INBOX', 'Label_a')
  const conversation = deliver('INBOX', 'Label_a')
  const relabelled = deliver('INBOX', 'Label_a')
  const returned = deliver('Label_a')
  const returnedThread = deliver('Label_a')
  // Delivered without any label, so it lies in the archive alone.
  const filed = { ...deliver(), sourceFolder: GMAIL_SYNTHETIC_ARCHIVE_ID }
  const movedFirst = deliver('INBOX', 'Label_a')
  await mail.pull(accountId, 'INBOX', 'Label_a', GMAIL_SYNTHETIC_ARCHIVE_ID)
  // Halts the queue of the account. The changes up to `wakeAll` wait, and the lists in between
  // show what waiting changes do to them.
  await ops.removeFiber(accountId)
  // Two waiting changes of one message: the archiving that follows must not cost it the label that
  // the move gives it.
  await ops.move({ ...movedFirst, sourceFolder: 'INBOX', targetFolderId: 'Label_b' })
  await ops.archive(movedFirst)
  await ops.threadMove({ ...returnedThread, targetFolderId: 'INBOX' })
  await ops.move({ ...filed, targetFolderId: 'Label_b' })
  await ops.archive(archived)
  await ops.threadArchive(conversation)
  const removed = [archived.emailId, conversation.emailId]
  // Neither an archived message nor a conversation that returns to the inbox loses its user label,
  // so both still show under it.
  expect(await mail.shownIds(accountId, 'Label_a')).toEqual(
    expect.arrayContaining([...removed, returnedThread.emailId]),
  )
  // A user label does not take mail out of the archive, so the message shows there also while it
  // waits to be labelled.
  expect(await mail.shownIds(accountId, GMAIL_SYNTHETIC_ARCHIVE_ID)).toContain(filed.emailId)
  expect((await mail.shownIds(accountId, 'INBOX')).filter(id => removed.includes(id))).toEqual([])
  mail.wakeAll()
  await ops.move({ ...relabelled, targetFolderId: 'Label_b' })
  // A single message that moves from a label to the inbox loses that label, whereas the
  // conversation moved next keeps it.
  await ops.move({ ...returned, targetFolderId: 'INBOX' })
  const answered = { ...returned, emailId: question.id, threadId: question.threadId }
  await ops.threadMove({ ...answered, targetFolderId: 'INBOX' })
  await mail.untilSettled()
  expect(await mail.shownIds(accountId, GMAIL_SYNTHETIC_ARCHIVE_ID)).toEqual(
    expect.arrayContaining([archived, conversation, relabelled].map(({ emailId }) => emailId)),
  )
  // Another device labels the message again, and the change feed brings that before the sweep.
  box.update(returned.emailId, { folderIds: ['INBOX', 'Label_a'] })
  // The cache now has a label that the confirmed move once removed. The sweep must not write that
  // move again over the newer state.
  await storage.setEmailFolders(returned.emailId, accountId, box.find(returned.emailId)?.folderIds ?? [])
  mail.skipTime(CONFIRMED_TTL_MS)
  await mail.untilCount('confirmed', 0)

  for (const [{ emailId }, labels] of [
    [archived, ['Label_a']],
    [conversation, ['Label_a']],
    [relabelled, ['Label_b']],
    [movedFirst, ['Label_b']],
    [filed, ['Label_b']],
    [returned, ['INBOX', 'Label_a']],
    [returnedThread, ['INBOX', 'Label_a']],
    [answered, ['INBOX', 'Label_a']],
  ] as const) {
    const cached = await storage.getFoldersForEmail(emailId)
    // A message without an inbox label lies in the archive as well.
    const places = labels[0] === 'INBOX' ? labels : [...labels, GMAIL_SYNTHETIC_ARCHIVE_ID]
    // Compares the server first and the cache second. For `['Label_a']` the server has just that
    // label, while the cache has the archive in addition.
    expect([box.find(emailId)?.folderIds.toSorted(), cached.toSorted()]).toEqual([labels, places])
  }
})

// Each row names the action, then the labels that the first message and its answer must have after
// the undo. A message move drops `Label_a` on the way back and does not touch the answer. A
// conversation move keeps the label and gives both labels to the answer too.
test.for([
  ['move', ['INBOX', 'STARRED'], ['SENT']],
  ['threadMove', ['INBOX', 'Label_a', 'STARRED'], ['INBOX', 'Label_a', 'SENT']],
] as const)(
  'a Gmail %s and its undo keep the labels that a sync has brought before the commit',
  async ([action, ...labelsAfterUndo]) => {
    const mail = await openOpsMail()
    const { ops, bridge, storage } = mail
    const box = mail.mail.of('gmail')
    const { accountId } = box
    box.addFolder({ id: 'Label_a', name: 'a', wellKnownName: null, parentId: null })
    const first = box.deliver({ folderIds: ['INBOX'], starred: true })
    const answer = box.deliver({ folderIds: ['SENT'], previous: first })
    await mail.pull(accountId, 'INBOX', 'SENT')

    const message = { accountId, emailId: first.id, threadId: first.threadId }
    // Forces the order server, sync, commit. The sync thus brings the new labels before the queue
    // writes its own effect, which then has to add nothing wrong and remove nothing.
    const moveAndSync = async (sourceFolder: string, targetFolderId: string) => {
      const synced = Promise.withResolvers<void>()
      // Tracked commits take their turn behind this write, so they are held back for as long as
      // its promise is open.
      const held = bridge.unreadCorrections?.fenceRawWrite(() => synced.promise)
      await ops[action]({ ...message, sourceFolder, targetFolderId })
      // The pull may start only when the server has made the move, or it would bring the old
      // labels.
      await waitFor('the move', () => box.find(first.id)?.folderIds.includes(targetFolderId))
      await mail.pull(accountId, 'INBOX', 'SENT', 'Label_a')
      synced.resolve()
      await held
      await mail.untilSettled()
    }
    const cachedLabels = () =>
      Promise.all([first, answer].map(async ({ id }) => (await storage.getFoldersForEmail(id)).toSorted()))

    await moveAndSync('INBOX', 'Label_a')
    // The inbox label is gone and the star stays. Without the inbox the message also lies in the
    // archive.
    expect((await cachedLabels())[0]).toEqual(['Label_a', 'STARRED', GMAIL_SYNTHETIC_ARCHIVE_ID])
    await moveAndSync('Label_a', 'INBOX')
    expect(await cachedLabels()).toEqual(labelsAfterUndo)
    mail.skipTime(CONFIRMED_TTL_MS)
    await mail.untilCount('confirmed', 0)
    // The sweep writes confirmed changes again, which must leave the labels as they are.
    expect(await cachedLabels()).toEqual(labelsAfterUndo)
  },
)

test.for(['gmail', 'outlook'] as const)(
  'old mail shows at once in the folder into which the user has moved it, also when a sync has brought it before the answer: %s',
  async provider => {
    const mail = await openProviderMail(provider)
    const { ops, bridge, accountId } = mail
    const { inbox, other } = mail.folders
    // Far older than the message that the target folder already holds, so it does not belong among
    // the newest mail there.
    await mail.deliver('old', inbox, Date.UTC(2001, 0))
    await mail.deliver('new', other)
    await mail.pull(accountId, inbox, other)
    const message = await mail.find('old')
    // The open promise keeps the commit waiting while both folders are synced, as in the test
    // above.
    const synced = Promise.withResolvers<void>()
    const held = bridge.unreadCorrections?.fenceRawWrite(() => synced.promise)
    await ops.move({ ...message, sourceFolder: inbox, targetFolderId: other })
    // Without this wait the sync could run before the move and bring nothing new.
    await waitFor('the move', async () => (await mail.onServer('old'))?.folders.includes(other))
    await mail.manager.updateFolder(accountId, inbox)
    await mail.manager.updateFolder(accountId, other)
    synced.resolve()
    await held
    await mail.untilSettled()
    expect(await mail.shownIn(other, 'old')).not.toBeNull()
  },
)

test("Gmail's sent mail and drafts stay what they are when their conversation gets a label and loses it again", async () => {
  const mail = await openOpsMail()
  const { ops, storage } = mail
  const box = mail.mail.of('gmail')
  const { accountId } = box
  box.addFolder({ id: 'Label_a', name: 'a', wellKnownName: null, parentId: null })
  const first = box.deliver({ folderIds: ['INBOX'] })
  const [sent, draft] = ['SENT', 'DRAFT'].map(id => box.deliver({ folderIds: [id], previous: first }))
  if (!sent || !draft) throw new Error('Nothing was delivered')
  await mail.pull(accountId, 'INBOX', 'SENT', 'DRAFT')
  const cachedLabels = () =>
    Promise.all([first, sent, draft].map(async ({ id }) => (await storage.getFoldersForEmail(id)).toSorted()))

  const thread = { accountId, threadId: first.threadId, sourceFolder: 'INBOX' }
  await ops.threadMove({ ...thread, targetFolderId: 'Label_a' })
  await mail.untilSettled()
  // The received message leaves the inbox and so counts as archived. The sent one and the draft
  // gain the label but must not show up in the archive.
  expect(await cachedLabels()).toEqual([
    ['Label_a', GMAIL_SYNTHETIC_ARCHIVE_ID],
    ['Label_a', 'SENT'],
    ['DRAFT', 'Label_a'],
  ])
  const back = { accountId, emailId: sent.id, sourceFolder: 'Label_a' }
  // Moving the sent message to the archive merely takes the label off; it stays sent mail and is
  // not filed as archived.
  await ops.move({ ...back, targetFolderId: GMAIL_SYNTHETIC_ARCHIVE_ID })
  await mail.untilSettled()
  expect((await cachedLabels())[1]).toEqual(['SENT'])
  // The source is a label that the sent message no longer has. It still goes into the trash with
  // its conversation and loses its sent label there.
  await ops.threadTrash({ ...thread, sourceFolder: 'Label_a' })
  await mail.untilSettled()
  expect((await cachedLabels())[1]).toEqual(['TRASH'])
})

// Both messages are accepted by the server, but the write into the cache fails. The sweep later
// repeats it for the one and must leave the group post where it is.
test('a failed commit releases its hold and is made up for by the sweep, and a group post is never filed', async () => {
  const mail = await openInbox(2)
  const { ops, bridge, accountId, inbox, archive, items } = mail
  const [failing = '', post = ''] = items.map(({ emailId }) => emailId)
  const { relocateEmailToFolder } = bridge
  bridge.relocateEmailToFolder = () => Promise.reject(new Error('disk full'))
  // Keeps the batch waiting, so that the second message can be put into a group folder after it
  // was queued and before the commit.
  await ops.removeFiber(accountId)
  await ops.archiveBatch({ items })
  await mail.storage.setEmailFolders(post, accountId, ['group-1'])
  mail.wakeAll()
  await mail.untilSettled()
  // The failed write leaves the old folder in the cache, although the server has archived the
  // message.
  expect(await mail.foldersOf(failing)).toEqual([inbox])

  // Puts the working write back, so that the sweep can do what the commit could not.
  bridge.relocateEmailToFolder = relocateEmailToFolder
  await mail.sweep()
  expect([await mail.foldersOf(failing), await mail.foldersOf(post)]).toEqual([[archive], ['group-1']])
})

test('a batch reports one result, and none while all of it waits', async () => {
  const mail = await openInbox(5)
  const { ops, accountId, backend, box, items } = mail
  const results = () => mail.usageEventsNamed('mail_action_result')
  await ops.removeFiber(accountId)
  // The last two of the five no longer exist on the server, which gives the 2 failures beside the
  // 3 successes.
  for (const { emailId } of items.slice(3)) box.remove(emailId)
  // Refuses the first request for the whole batch with a temporary error, so all five changes go
  // back to waiting.
  backend.faults.plan('POST /api/vu-zodar/emails/archive-batch', { answer: refusal(503, 'busy') })
  await ops.archiveBatch({ items })
  // Counts each change at each attempt: 5 after the refused request and 10 after the one that
  // succeeds.
  let answers = 0
  ops.onOpSettled(() => answers++)
  mail.wakeAll()
  await waitFor('the first answers', () => answers >= 5)
  // Clears the time of the next attempt, so the test need not wait for it.
  mail.query('UPDATE op_queue SET next_retry_at = NULL')
  mail.wakeAll()
  await waitFor('the second answers', () => answers === 10)
  // `toMatchObject` also compares the length of an array, so a report for the first, wholly
  // waiting attempt would fail here.
  expect(results()).toMatchObject([
    { action: 'archive', result: 'success', success_count: 3, fail_count: 2, attempt_count: 1 },
  ])
})

test('an account that is removed during a commit or a sweep gets no late write', async () => {
  const mail = await openInbox(3)
  const { ops, bridge, cache, accountId, inbox, items, first } = mail
  // Registers the same account id again at once. The account is there afterwards, but leases taken
  // before are expired, so a check for the id alone would let the late write through.
  const removeAndAddAgain = () => {
    cache.invalidateAccount(accountId)
    cache.registerAccount(accountId)
  }
  // Strikes after the answer of the server and before the write into the cache.
  ops.onOpSettled(removeAndAddAgain)
  await ops.archive(first)
  await mail.untilLogged('Account cache lease expired')
  await mail.untilSettled()
  expect(await mail.foldersOf(first.emailId)).toEqual([inbox])

  await ops.archiveBatch({ items: items.slice(1) })
  await mail.untilSettled()
  // Without a running queue, the direct call below is what sweeps the three confirmed changes.
  await ops.removeFiber(accountId)
  mail.skipTime(CONFIRMED_TTL_MS, { isQuiet: true })
  const written: string[] = []
  // Removes the account during the second write. The first change is finished by then, the second
  // loses its lease midway, and the third must not be written at all.
  bridge.relocateEmailToFolder = async emailId => {
    if (written.push(emailId) === 2) removeAndAddAgain()
  }
  // One of three changes was completed. Two writes were begun, and two rows stay confirmed.
  expect(await ops.sweepExpiredConfirmed(accountId)).toBe(1)
  expect([written.length, (await mail.queue.countByStatus()).confirmed]).toEqual([2, 2])
})

// One verdict is already made on the server and the other still waits when both are discarded.
// Only the waiting one may be taken back in the cache.
test('a discarded "not spam" goes back to the spam folder, unless the server has made it', async () => {
  const mail = await openProviderMail('outlook')
  const { ops, accountId, queue } = mail
  const { inbox, spam } = mail.folders
  for (const subject of ['made', 'dropped']) await mail.deliver(subject, spam)
  await mail.pull(accountId, spam)
  await ops.notSpam({ ...(await mail.find('made')), sourceFolder: spam })
  await mail.untilSettled()
  await ops.removeFiber(accountId)
  await ops.notSpam({ ...(await mail.find('dropped')), sourceFolder: spam })
  // The list holds the settled change too, which is why two discards are reported below.
  for (const { id } of await queue.listOutbox()) await ops.discardOp(id)

  expect([mail.inCache('made')?.folders, mail.inCache('dropped')?.folders]).toEqual([[inbox], [spam]])
  expect(mail.usageEventsNamed('mail_action_result').map(({ result }) => result)).toEqual([
    'success',
    'discarded',
    'discarded',
  ])
})

// Each row gives the folder in which the message starts and the verdicts that are queued one after
// the other while nothing is sent. The refusal has to lead back to that first folder.
test.for([
  ['inbox', ['markSpam', 'notSpam']],
  ['spam', ['notSpam', 'markSpam', 'notSpam']],
] as const)(
  'a refused "not spam" that has replaced other verdicts stays in the %s',
  async ([key, verdicts]) => {
    const mail = await openProviderMail('outlook')
    const { ops, accountId, folders } = mail
    await mail.deliver('doubtful', folders[key])
    await mail.pull(accountId, folders[key])
    await ops.removeFiber(accountId)
    const message = await mail.find('doubtful')
    for (const verdict of verdicts)
      await ops[verdict]({ ...message, sourceFolder: verdict === 'notSpam' ? folders.spam : folders.inbox })
    mail.backend.faults.plan('POST /api/vu-zodar/emails/move-to-inbox', { answer: refusal(400, 'refused') })
    mail.wakeAll()
    await waitFor('the report', () => mail.heard.failures[0])
    // The source of the last verdict is the spam folder in both rows. Going back to it would be
    // wrong for the message that never left the inbox on the server.
    expect(mail.inCache('doubtful')?.folders).toEqual([folders[key]])
  },
)

// The server accepts the change, but no sync runs, so the cached message is still unread when the
// confirmed change expires.
test('a folder read that no sync has confirmed is repaired before its mask falls', async () => {
  const mail = await openInbox(1)
  const { accountId, inbox } = mail
  const clickedAt = Date.now()
  await mail.ops.markFolderRead({ accountId, folderId: inbox, watermarkDateTs: clickedAt, clickedAt })
  await mail.sweep()
  // The order matters: the confirmation comes with the answer, and the repair with the sweep at
  // the end of the lifetime.
  expect(mail.bridgeCalls).toEqual([
    ['onFolderReadConfirmed', accountId, inbox],
    ['repairFolderReadOnFuse', accountId, inbox],
  ])
  const [residual] = mail.usageEventsNamed('mail_mark_all_read_residual')
  expect(residual?.residual_count).toBeGreaterThan(0)
})

// The server has moved the mail, but the cache still has it in the old folder when the queue
// stops. After the start, the confirmed change has to hide it there until the server confirms that
// it is gone.
test.each(['message', 'conversation'])(
  'an IMAP %s that has moved leaves its old folder also when the application ends before it could store that',
  async kind => {
    const mail = await openProviderMail('imap')
    const { ops, accountId, bridge } = mail
    const { inbox, trash } = mail.folders
    await mail.deliver('moved', trash)
    await mail.pull(accountId, trash)
    const moved = { ...(await mail.find('moved')), sourceFolder: trash, targetFolderId: inbox }
    const { relocateEmailToFolder, relocateThreadToFolder } = bridge
    // Makes both kinds of relocation fail, so the cache learns nothing of the move whichever way
    // the mail goes.
    const endEarly = () => Promise.reject(new Error('ended'))
    Object.assign(bridge, { relocateEmailToFolder: endEarly, relocateThreadToFolder: endEarly })
    await (kind === 'message' ? ops.move(moved) : ops.threadMove(moved))
    await mail.untilSettled()
    await ops.stop()
    expect([mail.inCache('moved')?.folders, (await mail.onServer('moved'))?.folders]).toEqual([
      [trash],
      [inbox],
    ])

    Object.assign(bridge, { relocateEmailToFolder, relocateThreadToFolder })
    await mail.start()
    ops.reportNetSignal({ kind: 'network' })
    // Without a network the old folder cannot be checked, so the change stays and goes on hiding
    // the mail.
    expect(await ops.sweepExpiredConfirmed()).toBe(0)
    ops.reportNetSignal({ kind: 'ok' })
    const isUnreachable = new MailApiError({ message: 'the line has broken', code: 'provider_unavailable' })
    // Now the network is reported as back, but the question to the server fails. That must not
    // count as proof that the mail has gone.
    const ask = vi.spyOn(mail.api, 'confirmAbsentFromFolder').mockRejectedValue(isUnreachable)
    expect(await ops.sweepExpiredConfirmed()).toBe(0)
    // Shows that the server was asked; a sweep that had nothing to do would also return 0.
    expect(ask).toHaveBeenCalled()
    expect(await mail.shownIn(trash, 'moved')).toBeNull()
    ask.mockRestore()
    mail.wakeAll()
    await mail.untilCount('confirmed', 0)
    // Once the absence is confirmed, the old copy is removed from the cache instead of being
    // refiled. The next pull of the inbox brings the mail anew.
    expect(mail.inCache('moved')).toBeNull()
    await mail.pull(accountId, inbox)
    expect(mail.inCache('moved')?.folders).toEqual([inbox])
  },
)

test('an IMAP conversation that the backend has moved does not come back to its old folder', async () => {
  const mail = await openOpsMail()
  const box = mail.mail.of('imap')
  const { accountId } = box
  const [inbox, trash] = [box.folderId('inbox'), box.folderId('trash')]
  const { id, threadId } = box.deliver()
  await mail.pull(accountId, inbox)
  // Makes sure that the message was listed at all, since the check for its absence would otherwise
  // prove nothing.
  expect(await mail.shownIds(accountId, inbox)).toContain(id)
  await mail.ops.threadMove({ accountId, threadId, sourceFolder: inbox, targetFolderId: trash })
  await mail.untilSettled()
  mail.skipTime(CONFIRMED_TTL_MS)
  await mail.untilCount('confirmed', 0)
  expect(await mail.shownIds(accountId, inbox)).not.toContain(id)
  await mail.pull(accountId, trash)
  // Finds the moved mail by its conversation, because an IMAP message can have another id in its
  // new folder.
  const moved = box.messages.filter(message => message.threadId === threadId)
  expect(await mail.shownIds(accountId, trash)).toEqual(moved.map(message => message.id))
})
