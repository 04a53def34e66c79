// Reads and changes an account on Dovecot that this device serves itself.

import { hash } from 'node:crypto'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { ImapFlow } from 'imapflow'
import { expect, test, vi } from 'vitest'
import { imapMessageIdForIntent } from '#shared/mail/message-ids.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { targetOf } from '#tests/support/app/message-target.ts'
import { CLIENT_CREDENTIALS, openDirectMail } from '#tests/support/mail-servers/open-direct-mail.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { messageRef } from '../direct/message-ref.ts'
import { createUnfiledCopies } from '../direct/smtp/unfiled-copies.ts'
import { imapMessageMovesFrom } from './imap-members.ts'
import { writeTimingOf } from './write-timing.ts'

/**
 * Opens one mailbox from two sides: `api` is the app under test, and `other` is a second IMAP
 * client that delivers, moves or deletes mail without the app being told.
 */
const openMailbox = async () => {
  const opened = await openDirectMail({ messagesPerMailbox: 5 })
  const { api, accountId, account, backend } = opened
  const other = await opened.connectOtherClient()

  /** The subject is also used as the Message-ID. */
  const deliver = async (
    subject: string,
    { folder = 'INBOX', answers = '', arrivedAt = new Date() } = {},
  ) => {
    const headers = [`Message-ID: <${subject}@mail.test>`, `Subject: ${subject}`, 'From: ben@mail.test']
    if (answers) headers.push(`References: <${answers}@mail.test>`)
    const appended = await other.append(folder, `${headers.join('\r\n')}\r\n\r\nOf ${subject}`, [], arrivedAt)
    // ImapFlow returns false for a failed append, and no UID when the server does not report one.
    // The reference below needs both the UID and the UIDVALIDITY.
    if (appended === false || !appended.uid) throw new Error('Dovecot took no message')
    const emailId = messageRef(accountId, folder, Number(appended.uidValidity), appended.uid)
    return { emailId, accountId, accountEmail: account.address }
  }
  const list = async (folderId: string) => (await api.listEmails({ accountId, folderId })).emails
  return {
    ...opened,
    other,
    deliver,
    list,
    // Sorted by name, so that tests compare which messages a folder has and not their order.
    subjectsIn: async (folder: string) => (await list(folder)).map(({ subject }) => subject).sort(),
    // Requests for credentials are left out, because a direct connection needs them too. Zero
    // therefore means that the backend did none of the mail work.
    mailRequests: () => backend.requests.all.length - backend.requests.to(CLIENT_CREDENTIALS).length,
  }
}

test('marking twenty messages of two accounts read takes one request, and one IMAP command per folder', async () => {
  const { api, mail, deliver, list, mailRequests } = await openMailbox()
  const items = Array.from({ length: 8 }, () => targetOf(mail.of('outlook'), mail.of('outlook').deliver()))
  // Even numbers go to Archive and odd ones to INBOX, six messages each.
  for (let index = 0; index < 12; index++)
    items.push(await deliver(`m${index}`, { folder: index % 2 ? 'INBOX' : 'Archive' }))
  // A spy on the prototype counts the calls of all connections, whichever one the app uses.
  const stores = vi.spyOn(ImapFlow.prototype, 'messageFlagsAdd')
  afterUse(() => stores.mockRestore())

  const result = await api.markReadBatch(items, true)
  // The eight Outlook messages share one backend request. Flag changes are grouped by account and
  // folder, so the twelve others need two commands and not twelve.
  expect([mailRequests(), stores.mock.calls.length]).toEqual([1, 2])
  const ids = items.map(({ emailId }) => emailId).sort()
  expect(result.success.sort()).toEqual(ids)
  // Each part of the batch has one timing, which `mergeBatchResult` copies to all messages of that
  // part.
  expect(Object.keys(result.timingByEmailId ?? {}).sort()).toEqual(ids)
  const rows = [...(await list('INBOX')), ...(await list('Archive'))]
  expect(rows.map(({ unread }) => unread)).toEqual(Array(12).fill(false))
})

test('moving a selection does not search all folders again for each message', async () => {
  const { api, deliver, subjectsIn } = await openMailbox()
  // Archiving is a move, and each move is a command of its own, so these three messages make three
  // commands.
  const items = [await deliver('one'), await deliver('two'), await deliver('three', { folder: 'Sent' })]
  const lists = vi.spyOn(ImapFlow.prototype, 'list')
  afterUse(() => lists.mockRestore())
  await api.archiveBatch(items)
  expect(await subjectsIn('Archive')).toEqual(['one', 'three', 'two'])
  // The count covers the three moves and also the listing of Archive after them.
  expect(lists.mock.calls.filter(([options]) => options?.statusQuery)).toHaveLength(1)
})

test('a missing message does not make the others fail', async () => {
  const { api, other, deliver, list } = await openMailbox()
  const items = [await deliver('a'), await deliver('b'), await deliver('c')]
  const [a, b, c] = items.map(({ emailId }) => emailId)
  await other.mailboxOpen('INBOX')
  // The string is a sequence number, not a UID. The second message in INBOX is `b`.
  await other.messageDelete('2')
  const outcome = { success: [a, c], failed: [{ emailId: b, errorCode: 'not_found', retryable: false }] }

  // Both messages and the missing one share a single star command, which fails as a whole. The
  // batch is then repeated message by message, so `a` and `c` still succeed.
  expect(await api.toggleStarBatch(items, true)).toMatchObject(outcome)
  // Here each message is alone in its group from the start, so the failure of `b` is reported
  // without another try.
  const archived = await api.archiveBatch(items)
  expect(archived).toMatchObject(outcome)
  const starred = (await list('Archive')).filter(({ isStarred }) => isStarred).map(({ id }) => id)
  expect(imapMessageMovesFrom(archived.moved)).toEqual(
    starred.sort().map((newId, index) => ({ oldId: [a, c][index], newId })),
  )
  // Without this check, the comparison above would also hold for two empty lists.
  expect(starred).toHaveLength(2)
})

test('only mail that the user deletes in the trash is deleted for good', async () => {
  const { api, deliver, subjectsIn } = await openMailbox()
  // Only `old` is deleted for good, because its folder name counts as trash. The third message is
  // in the trash as well but does not say so, so it is treated as a move to the trash and stays
  // there.
  const items = [
    { ...(await deliver('new')), folderWellKnownName: 'inbox' },
    { ...(await deliver('old', { folder: 'Trash' })), folderWellKnownName: 'deleteditems' },
    await deliver('unnamed', { folder: 'Trash' }),
  ]
  const result = await api.deleteBatch(items)
  expect([result.success.length, result.failed]).toEqual([3, []])
  await api.deleteEmail(await deliver('single'))
  expect(await subjectsIn('Trash')).toEqual(['new', 'single', 'unnamed'])
})

test('a sent message that is deleted before its copy was filed goes to the trash, not back to Sent', async () => {
  const { api, accountId, account, backend, userDataFolder, subjectsIn } = await openMailbox()
  // Has to be the folder in which the opened app looks for this user and account, or it would not
  // find the copies written below.
  const copies = join(userDataFolder, 'unfiled-copies', backend.store.user.id, hash('sha256', accountId))
  const [deleted, kept] = ['deleted', 'kept'].map(subject => imapMessageIdForIntent(accountId, subject))
  // Leaves the copies as an earlier run would that could not file them: appending fails, and the
  // signal is aborted from the start.
  const earlier = createUnfiledCopies({
    appendSent: () => Promise.reject(new Error('No line')),
    folder: copies,
    signal: AbortSignal.abort(),
  })
  for (const [subject, messageId = ''] of [
    ['deleted', deleted],
    ['kept', kept],
  ])
    await earlier.keep(Buffer.from(`Message-ID: ${messageId}\r\nSubject: ${subject}\r\n\r\nHello`), messageId)

  // The id is derived from a sending intent and names no message on the server. The trash command
  // therefore ends in `history_expired`, and the batch has the stored copy moved to the trash
  // instead.
  const result = await api.deleteBatch([{ emailId: deleted ?? '', accountId, accountEmail: account.address }])
  expect(result.success).toEqual([deleted])
  // A copy leaves this folder once it is dealt with. Listing the mailboxes sooner could miss a
  // message that is still being filed.
  await waitFor('the end of the stored copies', () => readdirSync(copies).length === 0)
  expect([await subjectsIn('Sent'), await subjectsIn('Trash')]).toEqual([['kept'], ['deleted']])
})

test('single actions return the new id, with which the next one finds the message', async () => {
  const { api, accountId, deliver, list, mailRequests } = await openMailbox()
  const parent = await api.createFolder({ accountId, folderName: 'Trips' })
  const { id: folderId, parentId } = await api.createFolder({
    accountId,
    folderName: 'Oslo',
    parentFolderId: parent.id,
  })
  expect([parent.parentId, parentId]).toEqual([null, parent.id])
  let target = await deliver('a')
  await api.markRead({ ...target, isRead: true })
  await api.toggleStar({ ...target, isStarred: true })
  // The functions read `target` when they are called, so each move uses the id that the move
  // before it returned.
  const moves = [
    ['Junk', () => api.moveToJunk(target)],
    ['INBOX', () => api.moveToInbox(target)],
    ['Archive', () => api.archive(target)],
    ['Junk', async () => (await api.reportPhishing(target)).mappings],
    ['Trips/Oslo', () => api.moveToFolder({ ...target, folderId })],
  ] as const
  for (const [folder, move] of moves) {
    const startedAt = Date.now()
    const mappings = await move()
    // The mappings carry the timing of their own request, which cannot be earlier than the moment
    // before the call.
    expect(writeTimingOf(mappings)?.providerRequestStartedAt).toBeGreaterThanOrEqual(startedAt)
    target = { ...target, emailId: mappings[0]?.destinationId ?? '' }
    // One expected entry means exactly one message in the folder. Its read and starred flags have
    // to survive all five moves.
    expect(await list(folder)).toMatchObject([{ id: target.emailId, unread: false, isStarred: true }])
  }
  expect(mailRequests()).toBe(0)
})

test('a conversation moves with the given members, or else with those of its folder', async () => {
  const { api, accountId, deliver, subjectsIn } = await openMailbox()
  const root = await deliver('root')
  await deliver('reply', { answers: 'root' })
  const own = await deliver('own', { answers: 'root', folder: 'Sent' })
  const thread = { accountId, threadId: (await api.readEmail(root)).threadId ?? '' }

  // No members are given, so they are taken from INBOX. `own` belongs to the conversation too but
  // stays in Sent.
  await api.threadArchive({ ...thread, sourceFolderId: 'INBOX' })
  expect(await subjectsIn('Archive')).toEqual(['reply', 'root'])
  // The conversation has nothing left in INBOX, which is an error and not an empty success.
  await expect(api.threadTrash({ ...thread, sourceFolderId: 'INBOX' })).rejects.toMatchObject({
    code: 'not_found',
  })
  // Given members are moved as they are: `root` and `reply` remain in Archive.
  await api.threadMove({ ...thread, folderId: 'Junk', memberIds: [own.emailId] })
  expect(await subjectsIn('Junk')).toEqual(['own'])
})

test('a conversation moves with its older members that no list has loaded yet, and with nothing else', async () => {
  const { api, accountId, deliver, subjectsIn } = await openMailbox()
  await deliver('plan')
  await deliver('first', { answers: 'plan' })
  // `plan-b` begins like `plan`, so a search for a part of the id would wrongly include this
  // message.
  await deliver('other', { answers: 'plan-b' })
  await deliver('quoting', { answers: 'other@mail.test> <plan' })
  const listed = await deliver('listed', { answers: 'plan' })
  await deliver('unseen', { answers: 'plan' })
  const thread = {
    accountId,
    threadId: (await api.readEmail(listed)).threadId ?? '',
    sourceFolderId: 'INBOX',
  }
  // Only `listed` is named. The older `plan` and `first` are added, while `unseen` arrived after
  // it and stays, as the user has not seen it in the list.
  await api.threadArchive({ ...thread, memberIds: [listed.emailId] })
  expect(await subjectsIn('Archive')).toEqual(['first', 'listed', 'plan'])
  expect(await subjectsIn('INBOX')).toEqual(['other', 'quoting', 'unseen'])
})

test('a conversation moves without a member that another device has just deleted', async () => {
  const { api, accountId, deliver, subjectsIn } = await openMailbox()
  const [root, gone, last] = [
    await deliver('root'),
    await deliver('gone', { answers: 'root' }),
    await deliver('last', { answers: 'root' }),
  ]
  // The folder name makes this a final deletion, so the id in `memberIds` no longer leads to a
  // message.
  await api.deleteEmail({ ...gone, folderWellKnownName: 'trash' })
  const memberIds = [root, gone, last].map(({ emailId }) => emailId)
  const thread = { accountId, threadId: (await api.readEmail(root)).threadId ?? '' }
  const moves = await api.threadArchive({ ...thread, sourceFolderId: 'INBOX', memberIds })
  expect(await subjectsIn('Archive')).toEqual(['last', 'root'])
  // The deleted member is reported as well, although only two messages reached Archive.
  expect(moves.map(({ sourceId }) => sourceId).sort()).toEqual(memberIds.toSorted())
})

test('a list reports the files of a message only together with its body, since servers report some names wrongly', async () => {
  const { other, list } = await openMailbox()
  const deliverNote = (lines: number) =>
    other.append(
      'INBOX',
      `Content-Type: text/plain; name=note.txt\r\n\r\n${'Tea is ready\r\n'.repeat(lines)}`,
    )
  await deliverNote(1)
  // These are 262,144 lines of 14 bytes, about 3.5 MiB, too much for the list to load the body
  // along with it.
  await deliverNote(2 ** 18)
  const files = (await list('INBOX')).map(({ attachments }) => attachments?.map(({ filename }) => filename))
  // The newest message comes first. For the large one the files are undefined, which means not
  // known, and not an empty list.
  expect(files).toEqual([undefined, ['note.txt']])
})

test('marking a folder read leaves mail unread that arrived after the click', async () => {
  const { api, accountId, deliver, list } = await openMailbox()
  // The click lies an hour back. `seen` arrived one second before it, and `later` gets the present
  // time, an hour after it.
  const clickedAt = Date.now() - 3_600_000
  await deliver('seen', { arrivedAt: new Date(clickedAt - 1000) })
  await deliver('later')
  await api.markFolderAllRead({ accountId, folderId: 'INBOX', clickedAt })
  expect((await list('INBOX')).filter(({ unread }) => unread)).toMatchObject([{ subject: 'later' }])
})

test('a message that was moved elsewhere opens by its Message-ID, although its conversation has a newer one', async () => {
  const { api, other, deliver, mailRequests } = await openMailbox()
  // An hour older than the reply, so that opening the newest message of the conversation would
  // give the wrong one.
  const root = await deliver('root', { arrivedAt: new Date(Date.now() - 3_600_000) })
  const reply = await deliver('reply', { answers: 'root' })
  const clicked = {
    ...root,
    threadId: (await api.readEmail(root)).threadId ?? '',
    rfcMessageId: 'root@mail.test',
  }
  expect((await api.openEmail(clicked)).email.id).toBe(root.emailId)
  await other.mailboxOpen('INBOX')
  // Sequence number 1 is `root`, which was delivered first. The id in `clicked` is stale from here
  // on.
  await other.messageMove('1', 'Archive')

  const email = { subject: 'root', folderId: 'Archive', textBody: expect.stringContaining('Of root') }
  // The message is found in Archive by its Message-ID, while the count of two still includes the
  // reply in INBOX.
  expect(await api.openEmail(clicked)).toMatchObject({
    email,
    isThread: true,
    threadMetadata: { messageCount: 2, unreadCount: 2, hasDraft: false },
    authoritativeRawMembership: false,
  })
  const alone = await api.openEmail({ ...clicked, conversationView: false })
  expect(alone).toMatchObject({ email, threadMessages: null })
  // The conversation still exists, but an unknown Message-ID has to fail and not open another of
  // its messages.
  await expect(api.openEmail({ ...clicked, rfcMessageId: 'other@mail.test' })).rejects.toMatchObject({
    code: 'not_found',
  })
  // The batch passes no Message-ID, so the moved message cannot be found again and is left out
  // without an error.
  const batch = await api.readEmailBatch({ ...root, emailIds: [root.emailId, reply.emailId] })
  expect(batch).toMatchObject([{ subject: 'reply' }])
  expect(mailRequests()).toBe(0)
})
