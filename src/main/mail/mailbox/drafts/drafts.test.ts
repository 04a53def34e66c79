/*
 * Drives drafts through the calls a window makes, against a simulated backend and mail servers,
 * and compares three places: the server's messages, the stored rows and what the window is shown.
 * Nearly every case follows one path: a save is queued, its upload runs, the draft may come back
 * under another id, and a later save, send, discard or restart has to find it again. Faults
 * planned on a route refuse, drop or hold a request, and they must be planned before the save that
 * is to meet them. Because a save resolves before its upload, the cases wait for the queue to
 * settle before they look at a server.
 */
import { expect, test } from 'vitest'
import { ok, refusal } from '#local-backend/answers.ts'
import { saveDraft } from '#local-backend/mail/sending/drafts.ts'
import { findFolderByKey } from '#shared/mail/folder-tree.ts'
import type { Account } from '#shared/types/account.ts'
import { composeData } from '#tests/support/compose-data.ts'
import { dataOf } from '#tests/support/data-of.ts'
import { plainMessage } from '#tests/support/mail-servers/open-imap.ts'
import { multipart, rawMail } from '#tests/support/mail-servers/raw-mail.ts'
import { readMail } from '#tests/support/mail-servers/read-mail.ts'
import { openImapMailCalls, openMailCalls } from '#tests/support/mailbox/open-mail-calls.ts'
import { READ } from '#tests/support/mailbox/open-reading.ts'
import { openSending, WINDOW } from '#tests/support/mailbox/open-sending.ts'
import { SAVE_ROUTE, SEND_ROUTE } from '#tests/support/queue/open-composer.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { scheduleSend } from '../sending/scheduled-send.ts'
import { _localRowFromValue } from './composed-row.ts'
import { _pullDraftDetailIntoCache } from './draft-rows.ts'

/**
 * Fault plans and request waits pick a request by this method and path, so the text has to equal
 * the route that is called.
 */
const SCHEDULE_ROUTE = 'POST /api/vu-zodar/emails/schedule-send'
const DISCARD_ROUTE = 'POST /api/vu-zodar/emails/draft/delete'

/**
 * The size of 5 matches the bytes of "hello", which the cases upload under this name.
 */
const NOTES = { filename: 'notes.txt', mimeType: 'text/plain', size: 5 }

/**
 * A draft as another mail program would leave it: one text part and one attached file. The file
 * lets a case check that an attachment known only from the server goes out with a send.
 */
const THEIR_DRAFT = Buffer.concat([
  rawMail('Subject: Theirs', 'Message-ID: <theirs@mail.test>', 'MIME-Version: 1.0'),
  multipart(
    'mixed',
    rawMail('Content-Type: text/plain', '', 'Here it is'),
    rawMail('Content-Type: text/plain', 'Content-Disposition: attachment; filename=map.txt', '', 'north'),
  ),
])

/**
 * Opens the whole mailbox with one account of the provider in focus. The spread comes first, so
 * the members below add to what the opened mailbox offers, and each call starts from its own
 * state.
 */
const openDrafts = async (provider: 'gmail' | 'outlook') => {
  const opened = await openMailCalls()
  const server = opened.mail.of(provider)
  const { accountId } = server
  // Resolves once the queue has the draft, so the id returned can still be a local one that the
  // upload replaces later.
  const save = async (given: Parameters<typeof composeData>[0]) =>
    (await dataOf(opened.call.upsertDraft(composeData({ accountId, ...given })))).emailId
  return {
    ...opened,
    server,
    accountId,
    save,
    /** Uploads a draft and returns the server's id. */
    async upload(given: Parameters<typeof composeData>[0]) {
      // The id from the save can be outdated by the time the queue settles, so it is resolved
      // afterwards. If the upload is refused, no new id exists and the same one comes back.
      const emailId = await save(given)
      await opened.untilSettled()
      return opened.stores().opsService.resolveEmailId(emailId)
    },
    // Reads the storage rather than the window's calls, so a case sees what is really stored,
    // without a fetch from the server on the way.
    rowOf: (emailId: string) => opened.stores().storage.getEmail(emailId),
  }
}

// Walks one draft through its whole life. The second save and the discard both start from an id
// that an earlier step returned, which checks that old ids still lead to the present draft.
test.each(['gmail', 'outlook'] as const)('at %s a draft is saved, uploaded and discarded', async provider => {
  const { call, server, accountId, mailbox, upload, rowOf, pushed, ...opened } = await openDrafts(provider)
  // A folder without a count reads as 0, so the comparisons below work on differences and do not
  // depend on what the account starts with.
  const readTotal = () => findFolderByKey(mailbox.accounts.get(accountId), 'drafts')?.totalCount ?? 0
  const totalBefore = readTotal()
  const { storageUrl } = await dataOf(call.uploadAttachment({ ...NOTES, fileBytes: Buffer.from('hello') }))
  const firstId = await upload({ attachments: [{ ...NOTES, clientId: 'chip', storageUrl }] })
  // The list must have exactly one entry, since one upload has ended so far. The entry returns the
  // window's own clientId, by which the open composer can match its chip to the saved file.
  expect(pushed('onDraftIdRewired')).toMatchObject([
    {
      newId: firstId,
      attachments: [{ filename: 'notes.txt' }],
      savedAttachments: [{ clientId: 'chip', size: 5 }],
    },
  ])
  // Each piece tests one step of the snippet: the style rule must vanish, the line breaks become
  // one space, the entity turns into "&", and the hard space at the end is trimmed. What remains
  // is "Hi Ann & Ben".
  const body = '<style>p { color: red }</style><p>Hi</p>\n\n<b>Ann &amp; Ben</b>&nbsp;'
  const emailId = await upload({ emailId: firstId, body })
  // One id in the list shows that the second save replaced the first draft on the server instead
  // of adding another.
  expect(server.messages.map(({ id }) => id)).toEqual([emailId])
  // The second save names no files, so the row has to keep those of the cached row.
  expect(await rowOf(emailId)).toMatchObject({
    snippet: 'Hi Ann & Ben',
    hasAttachments: true,
    attachments: [{ filename: 'notes.txt' }],
  })
  expect(await dataOf(call.isEmailInOwnDrafts({ emailId, accountId }))).toBe(true)
  // Two saves raise the total by one, because a save counts only when the cache had no row for the
  // draft. The empty pending draft shows that the upload has taken the text over.
  expect([await dataOf(call.getPendingDraft(emailId)), readTotal()]).toEqual([null, totalBefore + 1])

  // Discards by the id from before the second save, as a window would that has missed the change.
  await dataOf(call.deleteDraft({ accountId, emailId: firstId }))
  expect(await opened.shownIds(accountId, server.folderId('drafts'))).toEqual([])
  await waitFor('the total to fall', () => readTotal() === totalBefore)
  expect([server.messages, await rowOf(emailId)]).toEqual([[], null])
})

// Covers an upload that took effect although its answer got lost. A plain repeat would then create
// a second draft.
test('an upload that a sleep of the computer has cut off is repeated when that wakes, and the draft stays one', async () => {
  const { server, save, backend, service, untilSettled } = await openDrafts('gmail')
  // This promise is never settled, so the first request hangs as a connection does that a sleep
  // has cut.
  backend.faults.plan(SAVE_ROUTE, { heldUntil: new Promise(() => undefined) })
  await save({ subject: 'Before the sleep', body: '<p>Night</p>' })
  await backend.requests.waitFor(SAVE_ROUTE)
  // The server has made the draft, and its answer is lost.
  const to = [{ name: 'Grace', address: 'grace@post.example' }]
  // Subject and text equal those of the hanging save, so that the server holds what this upload
  // would have made.
  const written = { html: '<p>Night</p>', text: 'Night' }
  // Without events the application is not told of the new draft, and has to find out when it
  // repeats the upload.
  server.withoutEvents(() => saveDraft(server, { subject: 'Before the sleep', to, written }))

  service.catchUpWithServers()
  await untilSettled()
  expect(server.messages.map(({ subject }) => subject)).toEqual(['Before the sleep'])
  // One request is the one that hung and the other its repeat. Together with the single message
  // above, this shows that the repeat did run and still added nothing.
  expect(backend.requests.to(SAVE_ROUTE)).toHaveLength(2)
})

// A plain array gets past the compiler through the cast, but the call checks its arguments at run
// time. The refusal arrives as an answer with an error, not as a rejected promise.
test('a picture is uploaded for the body, and what is no bytes is refused', async () => {
  const { call } = await openDrafts('gmail')
  const picture = { filename: 'dot.png', mimeType: 'image/png' }
  expect(await dataOf(call.uploadInlineImage({ ...picture, fileBytes: new ArrayBuffer(4) }))).toEqual({
    fileWrapperUrl: expect.stringContaining('/api/files/'),
  })
  expect(await call.uploadInlineImage({ ...picture, fileBytes: [1] as never })).toMatchObject({
    error: { message: 'invalid_args' },
  })
})

// Follows the failure mark through its states: set by a refusal, cleared by a new save, and set
// again after a restart that finds the text still not uploaded.
test('a draft counts as failed after a refusal and after a restart, until it is saved again', async () => {
  const { call, accountId, backend, save, upload, service, open, fillDisk } = await openDrafts('outlook')
  backend.faults.plan(SAVE_ROUTE, { answer: refusal(400, 'invalid_request') })
  const emailId = await upload({ subject: 'refused' })
  // The mark is polled for, because the case does not rely on it being there the moment the queue
  // settles.
  await waitFor('the mark', async () => (await dataOf(call.listFailedDraftIds(accountId))).includes(emailId))

  // Drops far more requests than the case can make, so this upload neither succeeds nor is
  // refused, and the text is still waiting when the application closes.
  backend.faults.plan(SAVE_ROUTE, { drop: 'before-effect' }, 1000)
  await save({ emailId, subject: 'offline' })
  // A save that merely waits for the network is no failure yet, so the new save has lifted the
  // mark of the refused one.
  expect(await dataOf(call.listFailedDraftIds({ accountId }))).toEqual([])
  await service.close()
  await open()
  expect(await dataOf(call.listFailedDraftIds({ accountId }))).toEqual([emailId])
  expect(await dataOf(call.getPendingDraft(emailId))).toMatchObject({ payload: { subject: 'offline' } })
  await dataOf(call.clearPendingDraft(emailId))
  expect(await dataOf(call.getPendingDraft(emailId))).toBeNull()

  // With a full disk the text is stored nowhere, so the save must reject. Resolving would tell the
  // user that the draft is kept.
  fillDisk()
  await expect(save({ subject: 'lost' })).rejects.toThrow('The disk is full')
})

// Checks both moments at which an old id is used: while the newer text still waits for its turn,
// and after the upload has given the draft another id.
test('a window that knows a draft by an earlier id gets what was written last', async () => {
  const { accountId, backend, call, save, untilSettled } = await openDrafts('gmail')
  const upload = Promise.withResolvers<void>()
  backend.faults.plan(SAVE_ROUTE, { heldUntil: upload.promise })
  const emailId = await save({ subject: 'one' })
  await backend.requests.waitFor(SAVE_ROUTE)
  // Not awaited on purpose. This save waits for the upload that is held, and that is released only
  // further down, so waiting here would block the case forever.
  const saved = save({ emailId, subject: 'two' })
  // The second text is not in the queue yet. It is found through the intent of the waiting turn,
  // the newest one that carries an intent.
  expect(await dataOf(call.getPendingDraft(emailId))).toMatchObject({ payload: { subject: 'two' } })
  upload.resolve()
  await saved
  await untilSettled()
  const draft = await dataOf(call.readEmail({ emailId, accountId }))
  // False in the second place proves that the id did change, so the read by the old id really had
  // to be led on to the new one.
  expect([draft.subject, draft.id === emailId]).toEqual(['two', false])
})

// The body names its picture by Content-ID. If the row took over the server's value, the "cid:"
// link in the stored text would point at nothing.
test('the text of a saved draft finds its picture also when the server has given that another Content-ID', async () => {
  const { backend, upload, rowOf } = await openDrafts('outlook')
  const picture = { filename: 'shot.png', size: 4 }
  // Filename and size equal those of the sent picture while the Content-ID differs, so the two can
  // still be recognised as one file.
  const stored = { ...picture, id: 'part', content_id: 'other@server', is_inline: true }
  const answer = ok({ draft_id: 'saved', message_id: 'saved', attachments: [stored] })
  backend.faults.plan(SAVE_ROUTE, { answer })
  const contentId = 'vdv-shot'
  const emailId = await upload({
    body: `<img src="cid:${contentId}">`,
    attachments: [{ ...picture, mimeType: 'image/png', contentId, isInline: true }],
  })
  // The row combines both sides: the part id comes from the server, for downloads, and the
  // Content-ID from the text that was written.
  expect((await rowOf(emailId))?.attachments).toMatchObject([{ id: 'part', contentId }])
})

test('a window that knows the files of a Gmail draft from before a save still opens them', async () => {
  const { accountId, api, call, upload, rowOf } = await openDrafts('gmail')
  const { storageUrl } = await dataOf(call.uploadAttachment({ ...NOTES, fileBytes: Buffer.from('hello') }))
  const messageId = await upload({ attachments: [{ ...NOTES, storageUrl }] })
  const attachmentId = (await rowOf(messageId))?.attachments?.[0]?.id ?? expect.fail()
  // The second save refers to the file by its attachment id alone, without the storage address, so
  // the file has to be carried over from the stored draft.
  const presentId = await upload({ emailId: messageId, attachments: [{ ...NOTES, id: attachmentId }] })
  // Guards the premise of the case: if the id stayed the same, the download below would prove
  // nothing about old ids.
  expect(presentId).not.toBe(messageId)
  const file = { platform: 'gmail', accountId, messageId, attachmentId, filename: NOTES.filename }
  expect(Buffer.from(await api.downloadAttachment(file)).toString()).toBe('hello')
})

// Two things can show that newer text exists, a queued save and a pending draft. The case takes
// away one at a time, so each has to hold off the server's body alone.
test('the server’s body is read back after a save, but never over newer text', async () => {
  const { accountId, backend, call, mailbox, server, save, upload, rowOf, stores } = await openDrafts('gmail')
  const emailId = await upload({ body: '<p>old</p>' })
  const pullBody = async () => {
    await _pullDraftDetailIntoCache(mailbox, emailId, accountId)
    return (await rowOf(emailId))?.htmlBody
  }
  // Puts a marker in the row, so that the next check can tell a body that was read back from one
  // that was left as it was.
  await stores().storage.updateEmailBody(emailId, { htmlBody: 'not read back' })
  expect(await pullBody()).toBe('<p>old</p>')

  // Holds the worker, so that the next save stays queued.
  const held = Promise.withResolvers<void>()
  backend.faults.plan(SAVE_ROUTE, { heldUntil: held.promise })
  await save({ subject: 'another draft' })
  await save({ emailId, body: '<p>new</p>' })
  // Removes the pending text, which leaves the queued save as the one sign that the server's body
  // is older.
  await dataOf(call.clearPendingDraft(emailId))
  expect(await pullBody()).toBe('<p>new</p>')
  await save({ emailId, body: '<p>newer</p>' })
  // The other way round: the queued save is cancelled, and the text must stay although no upload
  // of it will follow.
  await stores().opsService.cancelQueuedDraftUpserts(emailId, server.accountId)
  expect(await pullBody()).toBe('<p>newer</p>')
  // Releases the held upload, so that the queue does not stay blocked when the case ends.
  held.resolve()
})

// The server's draft changes while this device still has the old text. Overwriting it would lose
// the other device's words, so both versions have to end up as drafts.
test.each([
  ['gmail', 'an outage'],
  ['outlook', 'an outage'],
  ['outlook', 'the start'],
] as const)(
  'the first save replaces no words that another device has written meanwhile: %s, after %s',
  async (provider, event) => {
    const { mail, mailbox, upload, goOffline, save, untilSettled, onServer } = await openSending(provider)
    const emailId = await upload('Both')
    if (event === 'an outage') mailbox.returnedAt = 0
    const goOnline = event === 'an outage' ? goOffline() : null
    const box = mail.of(provider)
    // The id is left out, because the call below names the draft to replace in its own argument
    // and the rest is reused as content.
    const { id: _, ...draft } = box.find(emailId) ?? expect.fail()
    const elsewhere = { ...draft, subject: 'Office', written: { html: '<p>Office</p>', text: 'Office' } }
    // Saved without an event, so this device learns of the other text at the earliest when it
    // uploads its own.
    box.withoutEvents(() => saveDraft(box, elsewhere, box.find(emailId)))
    goOnline?.()
    await save('Laptop', emailId)
    await untilSettled()
    expect(onServer('drafts').toSorted()).toEqual(['Laptop', 'Office'])
  },
)

// A refused save leaves text that exists only on this device. When the server's draft then changes
// or goes, a sync must not take that text along.
test.each([
  ['gmail', 'sent'],
  ['gmail', 'saved'],
  ['gmail', 'discarded'],
  ['outlook', 'sent'],
  ['outlook', 'discarded'],
] as const)(
  'words that could not be saved are a draft of their own once another device has dealt with theirs: %s, %s',
  async (provider, end) => {
    const { mail, backend, upload, save, sync, shown, untilSettled, onServer } = await openSending(provider)
    const emailId = await upload('Phone')
    backend.faults.plan(SAVE_ROUTE, { answer: refusal(400, 'invalid_request') })
    await save('Laptop', emailId)
    await untilSettled()
    const box = mail.of(provider)
    const { id, ...draft } = box.find(emailId) ?? expect.fail()
    if (end === 'saved') saveDraft(box, draft, box.find(id))
    else box.remove(id)
    // At Outlook the Sent copy keeps the id of the draft, while at Gmail it gets a new one. With
    // the same id, the sent message and the unsaved words compete for one row, and both have to
    // survive.
    if (end === 'sent')
      box.deliver({ ...draft, ...(provider === 'outlook' && { id }), folderIds: [box.folderId('sent')] })

    await sync('sent')
    await sync('drafts')
    // After a save elsewhere the other device's draft still exists beside this one. After a send
    // or a discard, the local words are the one draft left.
    const drafts = end === 'saved' ? ['Laptop', 'Phone'] : ['Laptop']
    // Outlook's folders are only asked again once the server has reported a change.
    await expect
      .poll(async () => [
        onServer('drafts').toSorted(),
        (await shown('drafts')).toSorted(),
        await shown('sent'),
      ])
      .toEqual([drafts, drafts, end === 'sent' ? ['Phone'] : []])
  },
)

// The counterpart to the case above: unsaved words normally outlive the removal of their draft,
// but not when the user has discarded them here.
test('a draft that could not be saved stays away when its discard is told before it is answered', async () => {
  const { mail, accountId, backend, handlers, upload, save, sync, untilSettled, ...sending } =
    await openSending('gmail')
  const emailId = await upload('Old')
  backend.faults.plan(SAVE_ROUTE, { answer: refusal(400, 'invalid_request') })
  await save('Unsaved', emailId)
  await untilSettled()
  const told = Promise.withResolvers<void>()
  backend.faults.plan(DISCARD_ROUTE, { heldUntil: told.promise })
  // Resolves although the backend is still holding the request, since a discard is done for the
  // caller once the cache and the queue have it.
  await dataOf(handlers.deleteDraft(WINDOW, { accountId, emailId }))
  await backend.requests.waitFor(DISCARD_ROUTE)
  mail.of('gmail').remove(emailId)
  // The sync sees the draft gone while the discard is unanswered. Taken for a removal by another
  // device, it would bring "Unsaved" back as a draft of its own.
  await sync('drafts')
  told.resolve()
  await untilSettled()
  expect([sending.onServer('drafts'), await sending.shown('drafts')]).toEqual([[], []])
})

// A server may rewrite a body as it stores it. That difference must not pass for words of another
// device, or the next save would split the draft in two.
test('a draft stays one when its server leaves out the styles of the message that it quotes', async () => {
  const { mail, handlers, message, upload, save, untilSettled, onServer } = await openSending('outlook')
  const emailId = await upload('Answer')
  const body = '<p>Answer</p><style>p { color: red }</style>'
  await handlers.upsertDraft(WINDOW, message('Answer', { emailId, body }))
  await untilSettled()
  const box = mail.of('outlook')
  const draft = box.find(emailId) ?? expect.fail()
  // Replaces the stored body with one that lacks the style rule, as such a server would, and
  // without an event.
  box.withoutEvents(() => saveDraft(box, { ...draft, written: { html: '<p>Answer</p>', text: '' } }, draft))
  await save('Answer, written on', emailId)
  await untilSettled()
  expect(onServer('drafts')).toEqual(['Answer, written on'])
})

// After a refused send, the last words are on this device alone, while the server still has the
// older draft under the same id.
test('the text of a refused send stays, whatever the server says of its older draft', async () => {
  const { call, accountId, server, backend, upload, rowOf, stores, ...opened } = await openDrafts('outlook')
  const { opsService } = stores()
  const emailId = await upload({ subject: 'old', body: '<p>old</p>' })
  const last = { subject: 'last', body: '<p>last words</p>' }
  backend.faults.plan(SEND_ROUTE, { answer: refusal(400, 'invalid_request') })
  const opId = await opsService.queueSend(
    composeData({ accountId, accountEmail: server.owner.address, emailId, ...last }),
  )
  await waitFor('the failure', async () => (await rowOf(emailId))?.draftState === 'send_failed')

  // Opening, a forced read and a pull of the folder are three ways by which the server's older
  // version could reach the row, so each is tried before the row is checked.
  await call.openEmail({ accountId, emailId })
  await call.readEmail({ accountId, emailId, forceRemote: true })
  await opened.pull(accountId, server.folderId('drafts'))
  expect(server.messages).toMatchObject([{ id: emailId, subject: 'old' }])
  expect(await rowOf(emailId)).toMatchObject({ subject: 'last', htmlBody: last.body })
  expect(await dataOf(call.listFailedDraftIds(accountId))).toEqual([emailId])

  // Giving up the send turns its text back into a draft, which is then uploaded and replaces "old"
  // on the server.
  await opsService.discardOp(opId)
  await waitFor('the last words on the server', () => server.messages[0]?.subject === 'last')
})

test('an IMAP draft has its uploaded and its forwarded file after a restart, and both arrive', async () => {
  const { call, accountId, account, smtp, service, stores, untilSettled, ...opened } =
    await openImapMailCalls()
  // The pieces are joined with a line break. The first already ends with one, so the join adds the
  // empty line that separates the headers from the body.
  const letter = [
    'From: grace@post.example\r\nSubject: Map\r\nContent-Type: multipart/mixed; boundary=b\r\n',
    '--b\r\nContent-Type: text/plain\r\n\r\nHere it is',
    '--b\r\nContent-Type: text/plain\r\nContent-Disposition: attachment; filename=map.txt\r\n\r\nnorth\r\n--b--\r\n',
  ]
  await (await opened.connectOtherClient()).append('INBOX', letter.join('\r\n'))
  await opened.pull(accountId, 'INBOX')
  const [originMessageId = ''] = await opened.shownIds(accountId, 'INBOX')
  const [map] = (await dataOf(call.readEmail({ accountId, emailId: originMessageId }))).attachments ?? []
  const { storageUrl } = await dataOf(call.uploadAttachment({ ...NOTES, fileBytes: Buffer.from('hello') }))
  // The first file is known by its uploaded copy, the second by the message and attachment it
  // comes from. Both references have to survive the restart.
  const attachments = [
    { ...NOTES, storageUrl },
    { ...NOTES, filename: 'map.txt', originMessageId, originAttachmentId: map?.id },
  ]
  const { emailId } = await dataOf(call.upsertDraft(composeData({ accountId, attachments })))
  await untilSettled()
  // A save without a list of files leaves the files as they are. An empty list would be a
  // different statement, namely that there are none.
  await dataOf(call.upsertDraft(composeData({ accountId, emailId, subject: 'without a list' })))
  await untilSettled()
  await service.close()
  await opened.open()

  const draft = await dataOf(call.readEmail({ accountId, emailId }))
  await stores().opsService.queueSend(
    composeData({ accountId, accountEmail: account.address, emailId, attachments: draft.attachments }),
  )
  await untilSettled()
  const { simpleParser } = await import('mailparser')
  const arrived = await Promise.all(smtp.mails.map(({ content }) => simpleParser(content)))
  expect(
    arrived.map(message => message.attachments.map(file => `${file.filename}: ${file.content}`)),
  ).toEqual([['notes.txt: hello', 'map.txt: north']])
})

// Taking back a held send has to turn its message into a draft. The writes for that are made to
// fail, and the next start has to complete the work.
test.each([
  ['IMAP', 'saved before'],
  ['IMAP', 'never saved'],
  ['Outlook', 'saved before'],
])(
  'a message keeps its words when the application ends just as it is taken back: %s, %s',
  async (provider, state) => {
    const { call, mail, service, stores, shownIds, query, open, untilSettled, ...imap } =
      await openImapMailCalls()
    const outlook = mail.of('outlook')
    const [accountId, accountEmail, folderId] =
      provider === 'IMAP'
        ? [imap.accountId, imap.account.address, 'Drafts']
        : [outlook.accountId, outlook.owner.address, outlook.folderId('drafts')]
    const save = () => dataOf(call.upsertDraft(composeData({ accountId, body: 'half' })))
    // A draft that was never saved has no id, so the empty object leaves the send without one and
    // the recovery cannot lean on an existing row.
    const saved = state === 'saved before' ? await save() : {}
    await untilSettled()
    const { opsService } = stores()
    const sent = { accountId, accountEmail, body: 'whole', ...saved }
    // The first attempt is due in 600,000 ms, ten minutes from now, so the send is still held when
    // it is taken back.
    const opId = await opsService.queueSend(composeData(sent), { initialNextRetryAt: Date.now() + 600_000 })
    opsService.reportNavigator(false)
    // From here on the database aborts each insert into these two tables, which stands for an
    // application that ends before the draft is written.
    for (const table of ['emails', 'draft_pending'])
      query(`CREATE TRIGGER ended_${table} BEFORE INSERT ON ${table} BEGIN SELECT raise(ABORT, 'ended'); END`)
    expect(await opsService.discardHeldSend(opId)).toBe(true)
    await service.close()
    // The triggers go before the restart, so that the next start can write what the last one could
    // not.
    for (const table of ['emails', 'draft_pending']) query(`DROP TRIGGER ended_${table}`)
    await open()
    await untilSettled()

    const [emailId = ''] = await shownIds(accountId, folderId)
    // A row with "half" would mean that the earlier save had won over the words of the message
    // that was taken back.
    expect(await stores().storage.getEmail(emailId)).toMatchObject({ htmlBody: 'whole' })
  },
)

// Such a draft exists only here, so the deletion succeeds at once and yields no operation for a
// server. One that was queued anyway could end in an error, which the last line rules out.
test('an IMAP draft, which no server has, can be deleted like other mail of a list', async () => {
  const { call, accountId, shownIds, pushed, untilSettled } = await openImapMailCalls()
  const { emailId } = await dataOf(call.upsertDraft(composeData({ accountId })))
  await untilSettled()
  expect(await shownIds(accountId, 'Drafts')).toEqual([emailId])
  const items = [{ accountId, emailId, folderId: 'Drafts' }]
  expect(await dataOf(call.deleteBatch({ items }))).toMatchObject({ success: [emailId], opIds: [] })
  await untilSettled()
  expect([await shownIds(accountId, 'Drafts'), pushed('onOpsDrainErrors')]).toEqual([[], []])
})

test('a starred draft keeps its star when it is saved again', async () => {
  const { call, accountId, query, stores, untilSettled } = await openImapMailCalls()
  const { emailId } = await dataOf(call.upsertDraft(composeData({ accountId })))
  await dataOf(call.toggleStar({ accountId, emailId, isStarred: true }))
  await untilSettled()
  // For the first minutes the change itself still covers the draft.
  query("DELETE FROM op_queue WHERE op_type = 'star'")
  await dataOf(call.upsertDraft(composeData({ accountId, emailId, subject: 'Newer' })))
  await untilSettled()
  expect(await stores().storage.getEmail(emailId)).toMatchObject({ subject: 'Newer', isStarred: true })
})

// At Gmail the star is also a label that puts the message into a list. The save writes the folders
// of the row anew, under a new id, so the label has to be added again.
test('a starred draft stays under “Starred” of Gmail when it is saved again', async () => {
  const { call, accountId, query, upload, shownIds, untilSettled } = await openDrafts('gmail')
  const emailId = await upload({})
  await dataOf(call.toggleStar({ accountId, emailId, isStarred: true }))
  await untilSettled()
  query("DELETE FROM op_queue WHERE op_type = 'star'")
  const savedId = await upload({ emailId, subject: 'Newer' })
  // Exactly one id in each list also shows that the row of the earlier id has left both.
  for (const folder of ['STARRED', 'DRAFT']) expect(await shownIds(accountId, folder)).toEqual([savedId])
})

test('a draft whose text was deleted opens without it', async () => {
  const { call, accountId, untilSettled } = await openImapMailCalls()
  const { emailId } = await dataOf(call.upsertDraft(composeData({ accountId })))
  await dataOf(call.upsertDraft(composeData({ accountId, emailId, body: '' })))
  await untilSettled()
  // A missing body and an empty one mean the same here, so the check accepts either.
  const { htmlBody, snippet } = await dataOf(call.readEmail({ accountId, emailId }))
  expect([htmlBody ?? '', snippet]).toEqual(['', ''])
})

// An empty body is a deliberate text, not a gap to be filled from the server. At Gmail the upload
// cannot get through, and at IMAP the other program's message still has its words.
test('text that was deleted from a draft stays away also while its server still has it', async () => {
  const gmail = await openDrafts('gmail')
  const uploadedId = await gmail.upload({ body: '<p>Old</p>' })
  // Without an end to the dropped requests, the server keeps "Old" for the whole case.
  gmail.backend.faults.plan(SAVE_ROUTE, { drop: 'before-effect' }, Infinity)
  await gmail.save({ emailId: uploadedId, body: '' })

  const imap = await openImapMailCalls()
  await (await imap.connectOtherClient()).append('Drafts', plainMessage('Theirs'), ['\\Draft'])
  await imap.pull(imap.accountId, 'Drafts')
  const [theirId = ''] = await imap.shownIds(imap.accountId, 'Drafts')
  await dataOf(imap.call.upsertDraft(composeData({ accountId: imap.accountId, emailId: theirId, body: '' })))
  await imap.untilSettled()

  for (const [{ call, accountId }, emailId] of [
    [gmail, uploadedId],
    [imap, theirId],
  ] as const) {
    const read = await dataOf(call.readEmail({ accountId, emailId }))
    const { email: opened } = await dataOf(call.openEmail({ accountId, emailId }))
    // Reading and opening are checked separately, and the plain text as well as the HTML, because
    // old words could return by any of these.
    for (const { htmlBody, textBody } of [read, opened]) expect(htmlBody || textBody || '').toBe('')
  }
})

// Sets the limit of the rule above: here the empty text has been uploaded, so words found on the
// server are newer and have to be shown.
test('a draft that was saved without text opens with what another device has written there since', async () => {
  const { call, accountId, server, upload } = await openDrafts('outlook')
  const emailId = await upload({ body: '' })
  const draft = server.find(emailId) ?? expect.fail()
  const written = { html: '<p>Phone</p>', text: 'Phone' }
  server.withoutEvents(() => saveDraft(server, { ...draft, written }, draft))
  expect((await dataOf(call.readEmail({ accountId, emailId }))).htmlBody).toContain('Phone')
})

test('a draft that has only a subject opens right after its save without a network', async () => {
  const { call, accountId, backend, upload } = await openDrafts('outlook')
  const empty = { body: '', attachments: [] }
  const emailId = await upload(empty)
  await upload({ ...empty, emailId, subject: 'Call Ann' })
  // Every read from the server fails from now on, so the draft can open only from what the saves
  // have stored.
  backend.faults.plan(READ, { drop: 'before-effect' }, Infinity)
  expect((await dataOf(call.readEmail({ accountId, emailId }))).subject).toBe('Call Ann')
})

test('two minutes after its save, a draft takes in what another device has written in it since', async () => {
  const { call, accountId, server, upload, rowOf, query } = await openDrafts('outlook')
  const emailId = await upload({ body: '<p>Desk</p>' })
  const draft = server.find(emailId) ?? expect.fail()
  saveDraft(server, { ...draft, written: { html: '<p>Phone</p>', text: 'Phone' } }, draft)
  // Moves the confirmation back by 120,000 ms, which is two minutes, instead of waiting. Until
  // then a confirmed save shields the row from the server's version.
  query('UPDATE op_queue SET confirmed_at = confirmed_at - 120000')
  await dataOf(call.readEmail({ accountId, emailId, forceRemote: true }))
  expect((await rowOf(emailId))?.htmlBody).toContain('Phone')
})

test('a draft that another program has put on an IMAP server keeps the text that is saved here', async () => {
  const { call, accountId, pull, query, shownIds, stores, untilSettled, connectOtherClient } =
    await openImapMailCalls()
  await (await connectOtherClient()).append('Drafts', plainMessage('Theirs'), ['\\Draft'])
  await pull(accountId, 'Drafts')
  const [emailId = ''] = await shownIds(accountId, 'Drafts')
  await dataOf(call.upsertDraft(composeData({ accountId, emailId, subject: 'Mine', body: '<p>mine</p>' })))
  await untilSettled()
  // Until then, the confirmed save itself shields the row.
  query('DELETE FROM op_queue')
  const mine = { subject: 'Mine', htmlBody: '<p>mine</p>' }
  // With the queue emptied, a forced read and a pull both meet the other program's older message,
  // and neither may replace the row.
  await call.readEmail({ accountId, emailId, forceRemote: true })
  await pull(accountId, 'Drafts')
  expect(await dataOf(call.readEmail({ accountId, emailId }))).toMatchObject(mine)
  expect(await stores().storage.getEmail(emailId)).toMatchObject(mine)
})

// A save here does not change the message of the other program, so it has to be removed there once
// the draft has ended, or it would stay behind as a leftover.
test.each(['sent', 'scheduled', 'discarded'])(
  'a draft that another program has put on an IMAP server leaves Drafts there once it is %s here',
  async end => {
    const { call, accountId, account, smtp, pull, shownIds, stores, untilSettled, ...opened } =
      await openImapMailCalls()
    const otherClient = await opened.connectOtherClient()
    await otherClient.append('Drafts', THEIR_DRAFT, ['\\Draft'])
    await pull(accountId, 'Drafts')
    const [emailId = ''] = await shownIds(accountId, 'Drafts')
    const { attachments } = await dataOf(call.readEmail({ accountId, emailId }))
    const message = composeData({ accountId, accountEmail: account.address, emailId, attachments })
    if (end === 'sent') await stores().opsService.queueSend(message)
    else if (end === 'scheduled') {
      // The backend's answer is planned, so the message counts as scheduled and no mail goes out
      // during the case.
      opened.backend.faults.plan(SCHEDULE_ROUTE, { answer: ok({ scheduled_action_id: 'tomorrow' }) })
      const scheduledTime = new Date(Date.now() + 24 * 3_600_000).toISOString()
      await scheduleSend(opened.mailbox, { ...message, scheduledTime })
    } else await dataOf(call.deleteDraft({ accountId, emailId }))
    await untilSettled()
    // In the two other cases no mail is sent, so the list is empty. After a send, the file proves
    // that the content was fetched before the server's draft was deleted.
    expect(smtp.mails.flatMap(({ content }) => readMail(Buffer.from(content, 'latin1')).files)).toMatchObject(
      end === 'sent' ? [{ filename: 'map.txt' }] : [],
    )
    expect(await otherClient.status('Drafts', { messages: true })).toMatchObject({ messages: 0 })
  },
)

test.each([
  [undefined, 'Ada <ada@post.example>'],
  ['SHOP@post.example', 'The Shop <SHOP@post.example>'],
  ['other@post.example', 'other@post.example'],
])('a draft from %s shows its sender as %s', (fromAddress, shown) => {
  const sendAs = [
    { address: 'ada@post.example', displayName: 'Ada', source: 'primary' },
    { address: 'shop@post.example', displayName: 'The Shop', source: 'alias' },
  ]
  const account = { email: 'ada@post.example', platform: 'gmail', sendAs } as unknown as Account
  expect(_localRowFromValue(account, composeData({ fromAddress }))).toBe(shown)
})

// A sync that has read only part of a folder knows its drafts down to some date. Drafts written
// here can be older than that, and must be listed all the same.
test.each(['a first sync', 'the first sync with mail'])(
  'a draft is listed also below the drafts that %s has brought',
  async kind => {
    const { save, server, accountId, stores } = await openDrafts('gmail')
    const { opsService, syncManager, storage } = stores()
    await opsService.removeFiber(accountId)
    await save({ subject: 'Waits for its upload' })
    const folderId = server.folderId('drafts')
    // Dated 60,000 ms ahead, one minute, so that it is newer than both local drafts and they have
    // to appear below it.
    server.deliver({ subject: 'Of another device', folderIds: [folderId], date: Date.now() + 60_000 })
    await storage.clearFolderCursor(accountId, folderId)
    // The state after a sync of the empty folder, once the user has opened it.
    if (kind !== 'a first sync')
      await storage.saveFolderCursor(accountId, folderId, { initialSyncDone: true, hasMore: true })
    await syncManager.updateFolder(accountId, folderId, { bypassThrottle: true, rerunAfterInFlight: true })
    await save({ subject: 'Written since' })
    const { emails } = await storage.getEmailsForFolder(accountId, folderId)
    // The newest comes first, so the draft saved before the sync stands last, below the one saved
    // after it.
    expect(emails.map(({ subject }) => subject)).toEqual([
      'Of another device',
      'Written since',
      'Waits for its upload',
    ])
  },
)
