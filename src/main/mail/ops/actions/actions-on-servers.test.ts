/*
 * Runs the mail actions against Gmail, Outlook and IMAP mailboxes, and compares what a folder
 * shows, what the server holds and what the cache stores. A typical test delivers mail, pulls it
 * into the cache and calls `removeFiber`, after which changes stay in the queue while the test
 * looks at the view or alters the server. `wakeAll`, `flushHeldOps` or `skipTime` then let them
 * leave, and `untilSettled` has to come before the final comparison. Refusals, lost requests and
 * ids that change in between are made through planned faults, direct SQL on `op_queue` and a
 * second IMAP client.
 */
import { chmodSync } from 'node:fs'
import { join } from 'node:path'
import type { ImapFlow } from 'imapflow'
import { expect, inject, test } from 'vitest'
import { CONFIRMED_TTL_MS } from '#db-worker/op-queue/queue-conditions.ts'
import { ok, refusal } from '#local-backend/answers.ts'
import { accountEmailFromAccountId } from '#shared/mail/account-ids.ts'
import { GMAIL_SYNTHETIC_ARCHIVE_ID } from '#shared/mail/folder-ids.ts'
import { IMAP_REMOVAL_UNDO_HOLD_MS } from '#shared/mail/limits.ts'
import { imapMessageIdForIntent } from '#shared/mail/message-ids.ts'
import { SNOOZE_IMMOVABLE_CODE } from '#shared/mail/refusals.ts'
import { plainMessage } from '#tests/support/mail-servers/open-imap.ts'
import { openImapOpsMail, openOpsMail } from '#tests/support/queue/open-ops-mail.ts'
import { type MessageState, openProviderMail } from '#tests/support/queue/open-provider-mail.ts'
import { switchSnooze } from '#tests/support/snooze-gate.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import type { OpSettledEvent } from '../ops-context.ts'

const PROVIDERS = ['gmail', 'outlook', 'imap'] as const

/**
 * Holds both ids, so that one result of `mail.find` can be spread into actions on a message and
 * into actions on a conversation.
 */
type Target = Readonly<{ accountId: string; emailId: string; threadId: string; sourceFolder: string }>

/**
 * The state of freshly delivered mail that has at most been moved. An `undefined` folder gives an
 * empty list: archived mail is then expected to be in no folder at all.
 */
const unreadIn = (folderId: string | undefined): MessageState => ({
  folders: folderId ? [folderId] : [],
  unread: true,
  starred: false,
})

// Runs the whole table for one provider at a time, with a message of its own for each action, so
// that no action can hide or change the result of another.
test.for(PROVIDERS)(
  'each action shows at once, reaches the server and ends in the cache: %s',
  async provider => {
    const mail = await openProviderMail(provider)
    const { ops, accountId } = mail
    const { inbox, spam, trash, archive, other: targetFolderId } = mail.folders
    const read = { ...unreadIn(inbox), unread: false }
    const starred = { ...unreadIn(inbox), starred: true }
    // Sets the two deletions for good apart from the others: for a trash folder `deleteOpType`
    // returns 'delete-permanent', otherwise 'delete-soft'.
    const inTrash = { folderWellKnownName: 'trash' }
    // A row has the subject, by which the message is found again, the folder where it starts, the
    // action, and the state expected on the server and in the cache at the end. Null means that
    // the message no longer exists.
    const cases: readonly (readonly [
      string,
      string,
      (of: Target) => Promise<unknown>,
      MessageState | null,
    ])[] = [
      ['read', inbox, of => ops.markRead({ ...of, isRead: true }), read],
      ['star', inbox, of => ops.toggleStar({ ...of, isStarred: true }), starred],
      ['archive', inbox, of => ops.archive(of), unreadIn(archive)],
      ['move', inbox, of => ops.move({ ...of, targetFolderId }), unreadIn(targetFolderId)],
      ['delete', inbox, of => ops.deleteEmail(of), unreadIn(trash)],
      ['delete for good', trash, of => ops.deleteEmail({ ...of, ...inTrash }), null],
      ['spam', inbox, of => ops.markSpam(of), unreadIn(spam)],
      ['phishing', inbox, of => ops.reportPhishing(of), unreadIn(provider === 'outlook' ? trash : spam)],
      ['not spam', spam, of => ops.notSpam(of), unreadIn(inbox)],
      ['read many', inbox, of => ops.markReadBatch({ items: [of], isRead: true }), read],
      ['star many', inbox, of => ops.toggleStarBatch({ items: [of], isStarred: true }), starred],
      ['archive many', inbox, of => ops.archiveBatch({ items: [of] }), unreadIn(archive)],
      ['move many', inbox, of => ops.moveBatch({ items: [of], targetFolderId }), unreadIn(targetFolderId)],
      ['delete many', inbox, of => ops.deleteBatch({ items: [of] }), unreadIn(trash)],
      ['delete many for good', trash, of => ops.deleteBatch({ items: [{ ...of, ...inTrash }] }), null],
      ['move thread', inbox, of => ops.threadMove({ ...of, targetFolderId }), unreadIn(targetFolderId)],
      ['archive thread', inbox, of => ops.threadArchive(of), unreadIn(archive)],
      ['trash thread', inbox, of => ops.threadTrash(of), unreadIn(trash)],
    ]
    for (const [subject, folderId] of cases) await mail.deliver(subject, folderId)
    await mail.pull(accountId, inbox, spam, trash)

    // From here on the changes wait on the device. The loop can therefore find the view already
    // changed while the server still has the old state.
    await ops.removeFiber(accountId)
    for (const [subject, sourceFolder, act, after] of cases) {
      await act({ ...(await mail.find(subject)), sourceFolder })
      // Works out what the source folder must show right after the action. For 'read',
      // `after.folders` contains the inbox, so the message is still there with `unread: false`.
      // For 'archive' it does not, and for 'delete for good' `after` is null, so both expect null.
      const shown = after?.folders.includes(sourceFolder)
        ? { unread: after.unread, starred: after.starred }
        : null
      expect(await mail.shownIn(sourceFolder, subject), subject).toEqual(shown)
      expect(await mail.onServer(subject), subject).toEqual(unreadIn(sourceFolder))
    }
    // The loop has found this message gone from spam for all three providers. While the change
    // waits, it already shows in the inbox for Outlook, but not for Gmail or IMAP.
    expect((await mail.shownIn(inbox, 'not spam')) !== null).toBe(provider === 'outlook')

    // Waking the worker is not enough, because a removal can carry a later first try, as
    // `removalHold` gives it for IMAP. `flushHeldOps` lets those leave without waiting for the end
    // of Undo.
    mail.wakeAll()
    await ops.flushHeldOps()
    await mail.untilSettled()
    for (const [subject, , , after] of cases) expect(await mail.onServer(subject), subject).toEqual(after)

    // Confirmed rows stay in the queue for this time. The cache is compared after they are gone,
    // so the expected state must be in the cache itself and cannot come from a row that still
    // covers it.
    mail.skipTime(CONFIRMED_TTL_MS)
    await mail.untilCount('confirmed', 0)
    for (const [subject, , , after] of cases) expect(mail.inCache(subject), subject).toEqual(after)
    expect(mail.heard.failures).toEqual([])
  },
)

// Separates mail that was here when the user acted from mail that arrived before the change
// reached the server. Sender dates cannot decide this alone, so the messages are dated on both
// sides of the click, against the order in which they arrive.
test.for(['gmail', 'outlook'] as const)(
  'mail that came while a change waited for the network is neither thrown away nor read with the rest: %s',
  async provider => {
    const mail = await openProviderMail(provider)
    const { ops, accountId } = mail
    const { inbox, trash, other } = mail.folders
    const subjects = ['Plan', 'Menu', 'Other']
    for (const subject of subjects) await mail.deliver(subject, inbox)
    await mail.deliver('Filed', other)
    const box = mail.mail.of(provider)
    const plan = box.messages.find(({ subject }) => subject === 'Plan')
    // Dated ten hours ahead, yet pulled before 'Plan' is put in the trash, so it must go there
    // too. Comparing its date with the time of the action would leave it behind.
    box.deliver({ previous: plan, subject: 'From the future', date: Date.now() + 10 * 3_600_000 })
    const old = box.deliver({ subject: 'Old', date: Date.now() - 2 * 3_600_000 })
    // The clock of this sender is five minutes fast.
    box.deliver({ subject: 'Fast', date: Date.now() + 5 * 60_000 })
    await mail.pull(accountId, inbox, other)
    await ops.removeFiber(accountId)
    await ops.threadTrash({ ...(await mail.find('Filed')), sourceFolder: other })
    for (const subject of ['Plan', 'Menu', 'Old', 'Fast'])
      await ops.threadTrash({ ...(await mail.find(subject)), sourceFolder: inbox })
    const clickedAt = Date.now()
    // Comes after the conversations were put in the trash, so of the three first subjects only
    // 'Other' is still in the inbox to be read.
    await ops.markFolderRead({ accountId, folderId: inbox, watermarkDateTs: clickedAt, clickedAt })
    // This answer was on the server before the click, but nobody could see it here.
    box.deliver({ previous: old, subject: 'Re: Old', date: clickedAt - 3_600_000 })
    // The clock is moved on by 3,600,000 ms below, and these answers are dated 3,660,000 ms after
    // the click. Even at the time of sending they lie in the future, and they still have to stay
    // out of the trash.
    for (const answered of ['Plan', 'Filed']) {
      const previous = box.messages.find(({ subject }) => subject === answered)
      // A minute after the change reaches the server: its sender's clock is fast.
      box.deliver({ previous, subject: `Re: ${answered}`, date: clickedAt + 3_660_000 })
    }
    // These are dated 1,001 to 1,060 ms after the click, just beyond the watermark, and reach the
    // server before the change does. All 60 must be unread in the end.
    for (let index = 1; index <= 60; index++)
      box.deliver({ subject: `News ${index}`, date: clickedAt + 1000 + index })

    // By the time of this request the server has marked the whole folder as read.
    const markUnread = 'POST /api/vu-zodar/emails/mark-unread-batch'
    // The answer as a whole is a success, and the refusals are listed inside it, one for each
    // 'News' message. Whoever looks at the status alone would take the messages for changed.
    const throttled = { error_code: 'provider_throttled', error: 'Too many changes', retryable: true }
    const failed = box.messages
      .filter(({ subject }) => subject.startsWith('News'))
      .map(({ id }) => ({ account_id: accountId, email_id: id, ...throttled }))
    // The faults are used up in order: the first request is lost before it has an effect, and the
    // second is answered with 60 retryable failures. The mail can therefore become unread with the
    // third request at the earliest.
    mail.backend.faults.plan(markUnread, { drop: 'before-effect' })
    mail.backend.faults.plan(markUnread, { answer: ok({ results: { success: [], failed } }) })
    mail.skipTime(3_600_000)
    // Waits for the request of this round, and then until no row is running, because a row in
    // progress may still set its next try. Clearing `next_retry_at` makes the repetition due at
    // once, so the test need not know the delay between tries.
    for (const attempt of [0, 1]) {
      await waitFor('the lost request', () => mail.backend.requests.to(markUnread).at(attempt))
      await mail.untilCount('running', 0)
      mail.query('UPDATE op_queue SET next_retry_at = NULL')
      mail.wakeAll()
    }
    await mail.untilSettled()
    expect(box.messages.filter(({ subject, unread }) => subject.startsWith('News') && unread)).toHaveLength(
      60,
    )
    await mail.pull(accountId, inbox)
    expect([await mail.shownIn(inbox, 'Plan'), await mail.shownIn(inbox, 'Re: Plan')]).toMatchObject([
      null,
      { unread: true },
    ])
    // The expected states below follow this order. The three answers that came after the action
    // stay in the inbox, while 'From the future' and 'Fast', which were already here, go to the
    // trash. For 'Re: Old' the unread flag is left open: it is dated an hour before the click, so
    // its date lies within the watermark.
    const told = [...subjects, 'Re: Plan', 'Filed', 'Re: Filed', 'From the future', 'Old', 'Re: Old', 'Fast']
    expect(await Promise.all(told.map(mail.onServer))).toMatchObject([
      { folders: [trash] },
      { folders: [trash] },
      { folders: [inbox], unread: false },
      { folders: [inbox], unread: true },
      { folders: [trash] },
      { folders: [inbox], unread: true },
      { folders: [trash] },
      { folders: [trash] },
      { folders: [inbox] },
      { folders: [trash] },
    ])
  },
)

// Shows that the watermark, not the time of the click, limits what is marked as read. 'Seen' is
// dated two hours before the click and 'Unseen' one hour before it, with the watermark at two
// hours: 'Unseen' is older than the click, but later than the newest mail the user had here.
test.for(PROVIDERS)(
  'mail that came without a network stays unread when all is marked read before it is here: %s',
  async provider => {
    const mail = await openProviderMail(provider)
    const { ops, accountId } = mail
    const { inbox } = mail.folders
    const clickedAt = Date.now()
    const watermarkDateTs = clickedAt - 2 * 3_600_000
    // Dated exactly at the watermark, which must count as read: the limit includes its own value.
    await mail.deliver('Seen', inbox, watermarkDateTs)
    await mail.pull(accountId, inbox)
    await ops.removeFiber(accountId)
    await ops.markFolderRead({ accountId, folderId: inbox, watermarkDateTs, clickedAt })
    await mail.deliver('Unseen', inbox, clickedAt - 3_600_000)
    mail.skipTime(3_600_000)
    await mail.untilSettled()
    expect([await mail.onServer('Seen'), await mail.onServer('Unseen')]).toMatchObject([
      { unread: false },
      { unread: true },
    ])
  },
)

// The later change concerns the same message as the archive, but takes it out of another folder.
// It must not undo the effect of the order in which the archive and the marking were queued.
test.each(['move', 'threadMove'] as const)(
  'unread mail that left the inbox before all was marked read there stays unread after a later %s',
  async change => {
    const mail = await openProviderMail('gmail')
    const { ops, accountId, folders } = mail
    const { inbox, other: sourceFolder, spam: targetFolderId } = folders
    // The message is in two folders at once. Archiving takes it out of the inbox, and it remains
    // in the other folder, from where the last change moves it to spam.
    mail.mail.of('gmail').deliver({ subject: 'Plan', folderIds: [inbox, sourceFolder] })
    await mail.pull(accountId, inbox, sourceFolder)
    const plan = await mail.find('Plan')
    // While the network is away, the cache still has the message in the inbox.
    await ops.removeFiber(accountId)
    await ops.threadArchive({ ...plan, sourceFolder: inbox })
    const clickedAt = Date.now()
    // Queued after the archive, so 'Plan' no longer belongs to the mail that it covers. If the
    // server handled this first, or the archive were dropped in favor of the later move, the
    // message would end up read.
    await ops.markFolderRead({ accountId, folderId: inbox, watermarkDateTs: clickedAt, clickedAt })
    await ops[change]({ ...plan, sourceFolder, targetFolderId })
    mail.wakeAll()
    await ops.flushHeldOps()
    await mail.untilSettled()
    expect(await mail.onServer('Plan')).toMatchObject({ folders: [targetFolderId], unread: true })
  },
)

// A conversation that got a new answer while its change was waiting must still be moved in full as
// far as it was known: the new answer stays in the inbox, and nothing older stays behind with it.
test('a newer answer holds back nothing else of its conversation: gmail', async () => {
  const mail = await openProviderMail('gmail')
  const { ops, accountId } = mail
  const { inbox, trash, other } = mail.folders
  const box = mail.mail.of('gmail')
  const archived = ['Back', 'On']
  for (const subject of archived) box.deliver({ subject, folderIds: [inbox], unread: false })
  const filed = box.deliver({ subject: 'Filed', folderIds: [other] })
  // Belongs to the conversation of 'Filed' but is in the inbox. Putting the conversation in the
  // trash from the other folder must take this message along, as the expected list shows.
  box.deliver({ previous: filed, subject: 'Re: Filed', folderIds: [inbox], unread: false })
  await mail.pull(accountId, inbox, other)
  const [back, on] = await Promise.all(archived.map(mail.find))
  for (const conversation of [back, on])
    if (conversation) await ops.threadArchive({ ...conversation, sourceFolder: inbox })
  // The archiving has to be finished on the server first. The moves below then start from mail
  // that is really archived, and not from a change that is still in the queue.
  await mail.untilSettled()

  await ops.removeFiber(accountId)
  // Archived Gmail mail has no folder id of its own to be moved out of, so the archive is named by
  // this synthetic id.
  const sourceFolder = GMAIL_SYNTHETIC_ARCHIVE_ID
  if (back) await ops.threadMove({ ...back, sourceFolder, targetFolderId: inbox })
  if (on) await ops.threadMove({ ...on, sourceFolder, targetFolderId: other })
  await ops.threadTrash({ ...(await mail.find('Filed')), sourceFolder: other })
  for (const subject of ['Back', 'On', 'Filed']) {
    // Delivered after the changes were queued and never pulled, so these answers are known to the
    // server alone when the changes leave.
    const previous = box.messages.find(message => message.subject === subject)
    box.deliver({ previous, subject: `New: ${subject}`, date: Date.now() + 1000 })
  }
  mail.skipTime(3_600_000)
  await mail.untilSettled()
  const foldersOf = async (subject: string) => (await mail.onServer(subject))?.folders
  const older = await Promise.all(['Back', 'On', 'Filed', 'Re: Filed'].map(foldersOf))
  expect(older).toEqual([[inbox], [other], [trash], [trash]])
  const newer = await Promise.all(['New: Back', 'New: On', 'New: Filed'].map(foldersOf))
  expect(newer).toEqual([[inbox], [inbox], [inbox]])
})

// The last two values are the waiting time and the age of the answer as a multiple of it. With an
// hour and 0.5 the answer is dated 30 minutes after the click. With 1.5 it is dated 30 minutes
// before the click, although it arrives later, so its date alone would wrongly count it among the
// old mail.
test.each([
  ['an hour without a network', 3_600_000, 0.5],
  ['an hour without a network, though it was written before the click', 3_600_000, 1.5],
  ['the seconds in which that can be undone', IMAP_REMOVAL_UNDO_HOLD_MS, 0.5],
])('an answer that is here before its conversation leaves, after %s, stays: imap', async (_, waitMs, age) => {
  const mail = await openImapOpsMail()
  const { ops, accountId, query } = mail
  const client = await mail.connectOtherClient()
  const deliver = (subject: string, agoMs: number, headers: string) => {
    const date = new Date(Date.now() - agoMs)
    return client.append('INBOX', `${headers}\r\nDate: ${date.toUTCString()}\r\n${plainMessage(subject)}`)
  }
  // Twice the waiting time puts the first message before the click in all three cases.
  await deliver('Plan', 2 * waitMs, 'Message-ID: <plan@mail.test>')
  await mail.pull(accountId, 'INBOX')
  const [threadId] = query('SELECT thread_id FROM emails WHERE account_id = ?', accountId).map(String)
  await ops.removeFiber(accountId)
  await ops.threadTrash({ accountId, threadId: threadId ?? '', sourceFolder: 'INBOX' })
  // Makes the click look `waitMs` old without moving the clock. The answer, which is dated from
  // the present time, then falls before or after the click as the table intends.
  query('UPDATE op_queue SET created_at = created_at - ?', waitMs)
  await deliver('Re: Plan', waitMs * age, 'Message-ID: <re@mail.test>\r\nReferences: <plan@mail.test>')
  // Brings the answer into the cache, and into the conversation, before the change leaves. The
  // change must not simply take whatever the conversation contains at the time of sending.
  await mail.pull(accountId, 'INBOX')

  mail.wakeAll()
  await ops.flushHeldOps()
  await mail.untilSettled()
  const { emails } = await mail.storage.getEmailsForFolder(accountId, 'INBOX')
  expect(emails.map(({ subject }) => subject)).toEqual(['Re: Plan'])
  // `status` can return false instead of an object. The empty object then makes the comparison
  // fail with a readable difference.
  expect((await client.status('INBOX', { messages: true })) || {}).toMatchObject({ messages: 1 })
})

// After a final refusal nothing may remain of the change: view, cache and server must agree on the
// original folder, and listeners must hear of it.
test.for(['gmail', 'outlook'] as const)(
  'a refused change is back where the server keeps it: %s',
  async provider => {
    const mail = await openProviderMail(provider)
    const { ops, accountId, backend } = mail
    const { inbox, spam, other: targetFolderId } = mail.folders
    // One route for each of the four actions below. The refusal has status 400 and settles the
    // change as 'reject', unlike the 503 in a later test, which is followed by another try.
    for (const route of ['archive-batch', 'move-to-folder-batch', 'move-to-junk', 'move-to-inbox'])
      backend.faults.plan(`POST /api/vu-zodar/emails/${route}`, { answer: refusal(400, 'refused') })
    const cases = [
      ['archive', inbox, (of: Target) => ops.archive(of)],
      ['move', inbox, (of: Target) => ops.move({ ...of, targetFolderId })],
      ['spam', inbox, (of: Target) => ops.markSpam(of)],
      ['not spam', spam, (of: Target) => ops.notSpam(of)],
    ] as const
    for (const [subject, folderId] of cases) await mail.deliver(subject, folderId)
    await mail.pull(accountId, inbox, spam)
    const settled: OpSettledEvent[] = []
    // The first listener throws, and the others must still be called. The third is removed at once
    // by calling the function that `onOpSettled` returns: if it still listened, `settled` would
    // have two entries for a change, and the comparison below would fail.
    ops.onOpSettled(() => {
      throw new Error('a faulty listener')
    })
    ops.onOpSettled(event => settled.push(event))
    ops.onOpSettled(event => settled.push(event))()

    for (const [subject, sourceFolder, act] of cases)
      await act({ ...(await mail.find(subject)), sourceFolder })
    await waitFor('the refusals', () => settled.length >= cases.length)
    // The event and the restored view are awaited separately, as the event does not promise that
    // the message already shows again.
    await waitFor('the way back', () => mail.shownIn(spam, 'not spam'))
    expect(settled.map(({ opType, result }) => `${opType} ${result}`)).toEqual(
      ['archive', 'move', 'mark-spam', 'not-spam'].map(opType => `${opType} reject`),
    )
    for (const [subject, folderId] of cases) {
      expect(await mail.shownIn(folderId, subject), subject).not.toBeNull()
      expect([mail.inCache(subject), await mail.onServer(subject)]).toEqual([
        unreadIn(folderId),
        unreadIn(folderId),
      ])
    }
  },
)

// Covers two ways back to the inbox, the undo of an archive and 'not spam', both still waiting
// when the app stops.
test('mail whose way back to the inbox has waited for more than a day is where the server keeps it after a start', async () => {
  const mail = await openProviderMail('outlook')
  const { ops, accountId } = mail
  const { inbox, spam } = mail.folders
  await mail.deliver('not spam', spam)
  await mail.deliver('undone', inbox)
  await mail.pull(accountId, inbox, spam)
  const { opIds } = await ops.archive({ ...(await mail.find('undone')), sourceFolder: inbox })
  // The archive must have reached the server, so that the undo needs a change of its own there and
  // cannot just drop a waiting row.
  await mail.untilSettled()
  await ops.removeFiber(accountId)
  await ops.undoRemoval({ kind: 'archive', opIds })
  await ops.notSpam({ ...(await mail.find('not spam')), sourceFolder: spam })
  const subjects = ['undone', 'not spam']
  for (const subject of subjects) expect(await mail.shownIn(inbox, subject), subject).not.toBeNull()

  await ops.stop()
  // 25 hours is just over a day. The rows are aged while the queue is stopped, so that it meets
  // them as old ones when it starts.
  mail.query('UPDATE op_queue SET created_at = created_at - ?', 25 * 3_600_000)
  await mail.start()
  // Compares the cache with whatever the server has, without naming a folder: what matters after
  // the start is that the two agree.
  for (const subject of subjects) expect(mail.inCache(subject), subject).toEqual(await mail.onServer(subject))
})

// Here the refusal comes from the mail server itself, which cannot write into the target folders.
// It also checks which refused changes are reported to the to-do they came from.
test('a refused change is back where the server keeps it: imap', async () => {
  const mail = await openProviderMail('imap')
  const { ops, accountId, bridge } = mail
  const reopened: string[] = []
  bridge.onTodoChangeRefused = todoId => void reopened.push(todoId)
  const { inbox, spam, archive = '' } = mail.folders
  const cases = [
    ['archive', inbox],
    ['markSpam', inbox],
    ['notSpam', spam],
  ] as const
  // The message 'archived earlier' makes sure that the archive exists on disk, since `chmodSync`
  // throws for a path that does not.
  for (const [action, folderId] of [...cases, ['archived earlier', archive]])
    await mail.deliver(action, folderId)
  await mail.pull(accountId, inbox, spam)
  // Dovecot files new mail through the "tmp" of a folder.
  const maildir = join(inject('imapServer').folder, 'mail', accountEmailFromAccountId(accountId), 'mail')
  // Mode 0o555 takes away the right to write, so any move into these folders fails. This must come
  // after the deliveries, which need the same directories. '.' is the inbox, and the other folders
  // have names that start with a dot.
  for (const folder of ['.', `.${spam}`, `.${archive}`]) chmodSync(join(maildir, folder, 'tmp'), 0o555)
  const results: string[] = []
  ops.onOpSettled(({ result }) => results.push(result))

  // All three actions carry a to-do, but only the one of the archive is expected in `reopened`.
  for (const [action, sourceFolder] of cases)
    await ops[action]({ ...(await mail.find(action)), sourceFolder, todoId: `to-do of ${action}` })
  await ops.flushHeldOps()
  await waitFor('the answers', () => results.length >= cases.length)
  expect(results).toEqual(['reject', 'reject', 'reject'])
  await waitFor('the to-do to be told', () => reopened.length > 0)
  expect(reopened).toEqual(['to-do of archive'])
  for (const [action, folderId] of cases) {
    expect(await mail.shownIn(folderId, action), action).not.toBeNull()
    expect(await mail.onServer(action), action).toEqual(unreadIn(folderId))
  }
})

// Repeating a move whose answer was lost finds nothing left in the source folder. That has to
// settle as 'gone' and not as 'reject', which would bring the message back to the inbox.
test('an IMAP archive that the server made before a kill is no failure when it is repeated', async () => {
  const mail = await openProviderMail('imap')
  const { ops, accountId } = mail
  const { inbox, archive = '' } = mail.folders
  await mail.deliver('moved', inbox)
  await mail.pull(accountId, inbox)
  await ops.removeFiber(accountId)
  await ops.archive({ ...(await mail.find('moved')), sourceFolder: inbox })
  // Does on the server what the queued archive was going to do, as if the first try had worked and
  // the app had ended before it heard so.
  await mail.moveOnServer('moved', archive)
  // One counted attempt makes the row look as if it had been sent before. Clearing `next_retry_at`
  // also ends the hold for Undo, so `wakeAll` is enough here without `flushHeldOps`.
  mail.query('UPDATE op_queue SET attempt_count = 1, next_retry_at = NULL')
  const results: string[] = []
  ops.onOpSettled(({ result }) => results.push(result))
  mail.wakeAll()
  await waitFor('the answer', () => results.length > 0)
  expect(results).toEqual(['gone'])
  expect(await mail.shownIn(inbox, 'moved')).toBeNull()
  await mail.pull(accountId, archive)
  expect(await mail.shownIn(archive, 'moved')).not.toBeNull()
})

/**
 * Lists the subjects in one folder as the server has them, in mailbox order. `flags` narrows the
 * search, for example `{ seen: true }` to read mail. `search` can return false, which counts as no
 * result, and `fetchAll` is skipped for an empty list, because there is no range to ask for. The
 * folder stays open in `client` afterwards.
 */
const subjectsIn = async (client: ImapFlow, folder: string, flags = {}) => {
  await client.mailboxOpen(folder)
  const uids = (await client.search({ all: true, ...flags })) || []
  const messages = uids.length > 0 ? await client.fetchAll(uids, { envelope: true }) : []
  return messages.map(({ envelope }) => envelope?.subject)
}

// IMAP finds a message by folder name and number, and both can change while a change is waiting.
// The Message-ID header remains the same in all three cases.
test.for(['has another name', 'is numbered anew', 'is numbered anew, and listed,'])(
  'changes reach their IMAP mail also when its folder %s before they leave',
  async change => {
    const { ops, accountId, storage, ...mail } = await openImapOpsMail()
    const client = await mail.connectOtherClient()
    await client.mailboxCreate('Plans')
    for (const subject of ['archived', 'read', 'deleted'])
      await client.append('Plans', `Message-ID: <${subject}@mail.test>\r\n${plainMessage(subject)}`)
    await mail.pull(accountId, 'Plans')
    const { emails } = await storage.getEmailsForFolder(accountId, 'Plans')
    const find = (subject: string) => {
      const { id: emailId, threadId = '' } = emails.find(email => email.subject === subject) ?? { id: '' }
      return { accountId, emailId, threadId: threadId ?? '', sourceFolder: 'Plans' }
    }
    await ops.removeFiber(accountId)
    await ops.archive(find('archived'))
    await ops.markRead({ ...find('read'), isRead: true })
    await ops.threadTrash(find('deleted'))

    // The folder that has the mail after the server was altered: the new name if it was only
    // renamed, otherwise the folder created again under the old name.
    const present = change === 'has another name' ? 'Ideas' : 'Plans'
    const listShown = async () =>
      (await storage.getEmailsForFolder(accountId, present)).emails.map(({ subject, unread }) => [
        subject,
        unread,
      ])
    await client.mailboxRename('Plans', 'Ideas')
    // Moving the messages into a new 'Plans' gives them new numbers under the familiar name, so
    // the numbers from the first pull no longer lead to them.
    if (present === 'Plans') {
      await client.mailboxCreate('Plans')
      await client.mailboxOpen('Ideas')
      await client.messageMove('1:*', 'Plans')
    }
    // Here the cache learns the new numbers while the three changes still wait. The view must
    // apply them to the newly listed messages: 'archived' and 'deleted' stay hidden, and 'read'
    // stays read.
    if (change.includes('listed')) {
      await mail.pull(accountId, 'Plans')
      expect(await listShown()).toEqual([['read', false]])
    }
    mail.wakeAll()
    await ops.flushHeldOps()
    await mail.untilSettled()
    expect(await subjectsIn(client, 'Archive')).toEqual(['archived'])
    expect(await subjectsIn(client, 'Trash')).toEqual(['deleted'])
    expect(await subjectsIn(client, present, { seen: true })).toEqual(['read'])
    expect(await listShown()).toEqual([['read', false]])
  },
)

// One message that can no longer be found must not hold up the change of the other, and it must
// not stay in the cache either.
test.for(['not listed yet', 'listed'])(
  'a message that is missing from its IMAP folder, which was created again and is %s, disappears, and all others still get their star',
  async state => {
    const { ops, accountId, storage, ...mail } = await openImapOpsMail()
    const client = await mail.connectOtherClient()
    // The first call has two subjects and always pulls 'Plans'. The second has one, so it pulls
    // the folder only in the 'listed' case. In the other case the cache still has the state from
    // before the folder was deleted.
    const fillPlans = async (...subjects: readonly string[]) => {
      await client.mailboxCreate('Plans')
      for (const subject of subjects)
        await client.append('Plans', `Message-ID: <${subject}@mail.test>\r\n${plainMessage(subject)}`)
      await mail.pull(accountId, ...(state === 'listed' || subjects.length > 1 ? ['Plans'] : []))
    }
    await fillPlans('missing', 'present')
    await ops.removeFiber(accountId)
    for (const emailId of await mail.shownIds(accountId, 'Plans'))
      await ops.toggleStar({ accountId, emailId, isStarred: true })
    await client.mailboxDelete('Plans')
    await fillPlans('present')
    mail.wakeAll()
    await mail.untilSettled()
    expect(await subjectsIn(client, 'Plans', { flagged: true })).toEqual(['present'])
    await mail.pull(accountId, 'Plans')
    expect(mail.query('SELECT subject FROM emails WHERE account_id = ?', accountId)).toEqual(['present'])
  },
)

// A sent message is in the cache under an id made from its Message-ID before its copy in 'Sent'
// has been listed. Actions on it must find the copy if there is one, and end sensibly if there is
// none.
test.for(['not listed yet', 'missing'])(
  'a sent message whose copy on the IMAP server is %s can be starred, deleted and filed',
  async state => {
    const hasCopy = state !== 'missing'
    const { ops, accountId, storage, ...mail } = await openImapOpsMail()
    const client = await mail.connectOtherClient()
    await client.append('Sent', plainMessage('earlier'))
    await mail.pull(accountId, 'Sent')
    const [earlier] = (await storage.getEmailsForFolder(accountId, 'Sent')).emails
    // Writes the row that stands for a sent message without pulling it. In the 'missing' case the
    // server gets nothing, so that row is all there is.
    const send = async (subject: string, threadId = `thread of ${subject}`) => {
      const messageId = imapMessageIdForIntent(accountId, subject)
      if (hasCopy) await client.append('Sent', `Message-ID: ${messageId}\r\n${plainMessage(subject)}`)
      const row = { id: messageId, messageId, accountId, platform: 'imap', subject, threadId }
      await storage.setEmail({ ...row, date: new Date().toISOString(), localSmtpSent: true }, ['Sent'])
      return { accountId, emailId: messageId, threadId, sourceFolder: 'Sent' }
    }
    await ops.toggleStar({ ...(await send('starred')), isStarred: true })
    await ops.archive(await send('archived'))
    await ops.deleteEmail(await send('deleted'))
    await ops.threadTrash(await send('alone'))
    // Shares the conversation with 'earlier', which the server does have. Even if the copy of
    // 'later' is missing, 'earlier' must therefore reach the trash.
    await ops.threadTrash(await send('later', earlier?.threadId ?? ''))
    await ops.threadArchive(await send('filed'))
    await ops.flushHeldOps()
    await mail.untilSettled()
    mail.skipTime(CONFIRMED_TTL_MS)
    await mail.untilCount('confirmed', 0)

    const { emails } = await storage.getEmailsForFolder(accountId, 'Sent')
    const shown = emails.map(({ subject, isStarred }) => [subject, isStarred]).sort()
    // Nothing could bring it back from an archive that does not have it.
    const unfiled = hasCopy ? [] : ['archived', 'filed']
    // With copies, 'starred' alone remains in 'Sent'. Without them 'archived' and 'filed' remain
    // too, both without a star, while the deleted ones are gone in either case.
    expect(shown).toEqual([...unfiled.map(subject => [subject, false]), ['starred', true]])
    expect(await subjectsIn(client, 'Archive')).toEqual(hasCopy ? ['archived', 'filed'] : [])
    expect(await subjectsIn(client, 'Sent', { flagged: true })).toEqual(hasCopy ? ['starred'] : [])
    expect(await subjectsIn(client, 'Trash')).toEqual([
      ...(hasCopy ? ['deleted', 'alone', 'later'] : []),
      'earlier',
    ])
  },
)

// The second move is asked for with the id from before the first. While it is being prepared the
// first one finishes, and the message gets another id. `admit` therefore looks the id up again
// right before the row is stored, as `followMovedId` does.
test('an IMAP move is taken back also when it ends while the way back is being queued', async () => {
  const mail = await openProviderMail('imap')
  const { ops, accountId, bridge } = mail
  const { inbox, other } = mail.folders
  await mail.deliver('moved', inbox)
  await mail.pull(accountId, inbox)
  const message = await mail.find('moved')
  await ops.removeFiber(accountId)
  await ops.move({ ...message, sourceFolder: inbox, targetFolderId: other })
  switchSnooze(true)
  // Uses the snooze check as a point in the middle of the second action: it lets the waiting move
  // run to its end and then answers that the message is not hidden.
  bridge.isSnoozeHidden = async () => {
    mail.wakeAll()
    await mail.untilSettled()
    return false
  }
  await ops.move({ ...message, sourceFolder: other, targetFolderId: inbox })
  await mail.untilSettled()
  expect(await mail.onServer('moved')).toEqual(unreadIn(inbox))
})

// Covers reports that were already sent and one that still waits. In each case the message must
// return to the folder it was reported from and not to the inbox.
test.for(['outlook', 'imap'] as const)(
  'a message returns to its folder when its spam or phishing report is taken back: %s',
  async provider => {
    const mail = await openProviderMail(provider)
    const { ops, accountId } = mail
    const { spam, other } = mail.folders
    const subjects = ['spam', 'phishing', 'not sent']
    for (const subject of subjects) await mail.deliver(subject, other)
    await mail.pull(accountId, other)
    const [reported, phishing, waiting] = await Promise.all(subjects.map(mail.find))
    if (!reported || !phishing || !waiting) throw new Error('There is no such mail')
    // `restoreFolderId` names that folder. The source is given as spam for all of them, though the
    // first test expects Outlook to put phishing mail in the trash, so the message must be found
    // there as well.
    const takeBack = (message: Omit<Target, 'sourceFolder'>) =>
      ops.notSpam({ ...message, sourceFolder: spam, restoreFolderId: other })
    await ops.markSpam({ ...reported, sourceFolder: other })
    await ops.reportPhishing({ ...phishing, sourceFolder: other })
    await mail.untilSettled()
    await ops.removeFiber(accountId)
    await ops.markSpam({ ...waiting, sourceFolder: other })
    expect(await mail.shownIn(other, 'not sent')).toBeNull()
    // The report has not left yet, so taking it back must show the message in its folder at once,
    // before anything is sent.
    await takeBack(waiting)
    expect(await mail.shownIn(other, 'not sent')).not.toBeNull()
    await takeBack(reported)
    await takeBack(phishing)
    mail.wakeAll()
    await mail.untilSettled()
    for (const subject of subjects) {
      expect(await mail.onServer(subject), subject).toEqual(unreadIn(other))
      expect(await mail.shownIn(other, subject), subject).not.toBeNull()
    }
  },
)

// The columns are a description for the title, whether the report has left, the labels of the
// message, and the folder from which it is reported. In the last row these two differ: the message
// has SENT alone but is reported from the inbox, and it must not gain INBOX when it returns.
test.for([
  ['archived mail', 'sent', [], GMAIL_SYNTHETIC_ARCHIVE_ID],
  ['archived mail', 'waiting', [], GMAIL_SYNTHETIC_ARCHIVE_ID],
  ['mail under a label alone', 'sent', ['Label_1'], 'Label_1'],
  ['mail with a label in the inbox', 'sent', ['INBOX', 'Label_1'], 'Label_1'],
  ["the user's own answer to mail in the inbox", 'sent', ['SENT'], 'INBOX'],
] as const)(
  'when its spam report is taken back, Gmail has %s where it was: the report is %s',
  async ([, report, folderIds, sourceFolder]) => {
    const { ops, mail, storage, pull, wakeAll, untilSettled } = await openOpsMail()
    const box = mail.of('gmail')
    const { accountId } = box
    const { id: emailId } = box.deliver({ folderIds })
    await pull(accountId, sourceFolder, ...folderIds)
    if (report === 'waiting') await ops.removeFiber(accountId)
    await ops.markSpam({ accountId, emailId, sourceFolder })
    if (report === 'sent') await untilSettled()
    await ops.notSpam({ accountId, emailId, sourceFolder: 'SPAM', restoreFolderId: sourceFolder })
    wakeAll()
    await untilSettled()
    // Compared as sets, because the order of labels carries no meaning. For archived mail both are
    // empty.
    expect(new Set(box.find(emailId)?.folderIds)).toEqual(new Set(folderIds))
    const { emails } = await storage.getEmailsForFolder(accountId, 'INBOX', { limit: 500 })
    expect(emails.some(({ id }) => id === emailId)).toBe(folderIds.some(id => id === 'INBOX'))
  },
)

// The label to restore has to survive a failed try: the repeated request must still bring back
// both INBOX and 'Label_1'.
test('Gmail mail returns to the inbox under its label also when the server is busy at first', async () => {
  const { ops, mail, backend, pull, skipTime, wakeAll, untilSettled, query } = await openOpsMail()
  const box = mail.of('gmail')
  const { accountId } = box
  const { id: emailId } = box.deliver({ folderIds: ['INBOX', 'Label_1'] })
  await pull(accountId, 'INBOX', 'Label_1')
  await ops.move({ accountId, emailId, sourceFolder: 'INBOX', targetFolderId: 'Label_2' })
  await untilSettled()
  backend.faults.plan('POST /api/vu-zodar/emails/move-to-folder-batch', { answer: refusal(503, 'busy') })
  // Moving to INBOX alone would not give back the label that the first move took away, so the way
  // back names it in `inboxLabelId`.
  const inbox = { targetFolderId: 'INBOX', inboxLabelId: 'Label_1' }
  await ops.move({ accountId, emailId, sourceFolder: 'Label_2', ...inbox })
  // The attempt must have been counted before the clock moves. Otherwise the skipped minute would
  // pass before the next try is scheduled, and that try would still lie ahead.
  await waitFor('the refusal', () => query('SELECT max(attempt_count) FROM op_queue')[0] === 1)
  skipTime(60_000)
  wakeAll()
  await untilSettled()
  const cached = query('SELECT folder_id FROM email_folders WHERE email_id = ?', emailId)
  for (const folderIds of [box.find(emailId)?.folderIds, cached])
    expect(new Set(folderIds)).toEqual(new Set(['INBOX', 'Label_1']))
})

// IMAP gives a message a new id when it moves, but a caller that offers Undo still has the old
// one. All four kinds of way back are called with the ids from before.
test('IMAP moves and a spam report are taken back by the ids from before, and the mail shows again', async () => {
  const mail = await openProviderMail('imap')
  const { ops, accountId } = mail
  const { inbox, spam, other } = mail.folders
  const subjects = ['moved', 'moved with others', 'thread', 'reported', 'moved to nowhere']
  for (const subject of subjects) await mail.deliver(subject, inbox)
  await mail.pull(accountId, inbox)
  const findIn = async (subject: string) => ({ ...(await mail.find(subject)), sourceFolder: inbox })
  const moved = await findIn('moved')
  const selected = await findIn('moved with others')
  const thread = await findIn('thread')
  const reported = await findIn('reported')
  await ops.move({ ...moved, targetFolderId: other })
  await ops.move({ ...selected, targetFolderId: other })
  await ops.threadMove({ ...thread, targetFolderId: other })
  await ops.markSpam(reported)
  // No such folder exists, so this move fails. The message has to be in the inbox again without
  // any way back being asked for.
  await ops.move({ ...(await findIn('moved to nowhere')), targetFolderId: 'No such folder' })
  await mail.untilSettled()
  expect(await mail.onServer('reported')).toEqual(unreadIn(spam))

  await ops.move({ ...moved, sourceFolder: other, targetFolderId: inbox })
  const moves = await ops.moveBatch({ items: [{ ...selected, sourceFolder: other }], targetFolderId: inbox })
  await ops.threadMove({ ...thread, sourceFolder: other, targetFolderId: inbox })
  await ops.notSpam({ ...reported, sourceFolder: spam })
  await mail.untilSettled()
  // The result for a selection names the message by the id that the caller passed in, not by its
  // present one, so the caller can match it to its own item.
  expect(moves).toMatchObject([{ emailId: selected.emailId }])
  for (const subject of subjects) {
    expect(await mail.onServer(subject), subject).toEqual(unreadIn(inbox))
    expect(await mail.shownIn(inbox, subject), subject).not.toBeNull()
  }
})

// Checks that the old id works for changes of flags, alone and in a selection, and also for the
// snooze guard that runs before an archive.
test('an IMAP message that has moved is still found by its earlier id', async () => {
  const mail = await openProviderMail('imap')
  const { ops, accountId } = mail
  const { inbox, other } = mail.folders
  await mail.deliver('moved', inbox)
  await mail.pull(accountId, inbox)
  const message = await mail.find('moved')
  await ops.move({ ...message, sourceFolder: inbox, targetFolderId: other })
  await mail.untilSettled()
  await ops.toggleStar({ ...message, isStarred: true })
  await ops.markReadBatch({ items: [message], isRead: true })
  await mail.untilSettled()
  expect(await mail.onServer('moved')).toEqual({ folders: [other], unread: false, starred: true })

  const { emailId } = await mail.find('moved')
  // Answers yes for the present id alone. As the archive is asked for with the old id, the refusal
  // shows that the id was followed before the guard was asked.
  mail.bridge.isSnoozeHidden = async (_, reference) => reference.emailId === emailId
  switchSnooze(true)
  const filed = { ...message, sourceFolder: other }
  await expect(ops.archive(filed)).rejects.toThrow(SNOOZE_IMMOVABLE_CODE)
  await expect(ops.archiveBatch({ items: [filed] })).rejects.toThrow(SNOOZE_IMMOVABLE_CODE)
})

// The view shows earlier mail as read because of the waiting change, while the stored messages
// keep their flag. This is why the last expectation has 'earlier' unread in the cache although the
// server has it as read.
test('marking a folder read writes no cached message, and leaves later mail unread', async () => {
  const mail = await openProviderMail('imap')
  const { ops, accountId } = mail
  const { inbox } = mail.folders
  const clickedAt = Date.now() - 3_600_000
  await mail.deliver('earlier', inbox, clickedAt - 60_000)
  await mail.pull(accountId, inbox)

  await ops.removeFiber(accountId)
  await ops.markFolderRead({ accountId, folderId: inbox, watermarkDateTs: clickedAt, clickedAt })
  await mail.deliver('later', inbox)
  await mail.pull(accountId, inbox)
  expect([await mail.shownIn(inbox, 'earlier'), await mail.shownIn(inbox, 'later')]).toMatchObject([
    { unread: false },
    { unread: true },
  ])

  mail.wakeAll()
  await mail.untilSettled()
  expect([
    await mail.onServer('earlier'),
    await mail.onServer('later'),
    mail.inCache('earlier'),
  ]).toMatchObject([{ unread: false }, { unread: true }, { unread: true }])
})

// The archive is held back for Undo, so on the server the message is still in the inbox when the
// folder is marked as read. The marking must not reach it there.
test('unread mail that is archived right before its IMAP folder is marked read stays unread', async () => {
  const mail = await openProviderMail('imap')
  const { ops, accountId } = mail
  const { inbox, archive } = mail.folders
  for (const subject of ['archived', 'other']) await mail.deliver(subject, inbox)
  await mail.pull(accountId, inbox)
  await ops.archive({ ...(await mail.find('archived')), sourceFolder: inbox })
  const clickedAt = Date.now()
  await ops.markFolderRead({ accountId, folderId: inbox, watermarkDateTs: clickedAt, clickedAt })
  // Once the star is there, everything has left that was not held back.
  await ops.toggleStar({ ...(await mail.find('other')), isStarred: true })
  // Waits for a change that is not held, and does not use `untilSettled`, since the archive is
  // meant to stay on the device until `flushHeldOps`.
  await waitFor('the star', async () => (await mail.onServer('other'))?.starred)
  expect(await mail.shownIn(inbox, 'other')).toMatchObject({ unread: false })

  await ops.flushHeldOps()
  await mail.untilSettled()
  expect([await mail.onServer('archived'), await mail.onServer('other')]).toEqual([
    unreadIn(archive),
    { folders: [inbox], unread: false, starred: true },
  ])
})

// With a slow clock, mail that is already here can have a date after the click. It was in front of
// the user all the same, and has to be marked as read.
test('marking a folder read reaches its newest mail also when the clock of this device is slow: imap', async () => {
  const mail = await openProviderMail('imap')
  const { ops, accountId } = mail
  const { inbox } = mail.folders
  await mail.deliver('newest', inbox)
  await mail.pull(accountId, inbox)
  // The message was delivered at the real time, so it is about an hour later than both the click
  // and the watermark. A plain comparison of dates would leave it unread.
  const clickedAt = Date.now() - 3_600_000
  // The clock is set to a minute before the click, so that a busy machine is not late for it.
  mail.skipTime(clickedAt - 60_000 - Date.now())
  await ops.markFolderRead({ accountId, folderId: inbox, watermarkDateTs: clickedAt, clickedAt })
  await mail.untilSettled()
  expect(await mail.onServer('newest')).toMatchObject({ unread: false })
})
