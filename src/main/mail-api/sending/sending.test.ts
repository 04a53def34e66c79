/*
 * Exercises sending and draft handling in the mail API with the Gmail, Outlook and IMAP mailboxes
 * of the local backend. Planned faults replace or lose an answer, after which the tests look at
 * the result and often at the mailbox too, so a reported success is compared with what was really
 * stored. `accountOf` turns a mailbox into the account fields of a request. `ours` finds the
 * messages under test by the subject that `composeData` gives them.
 */
import { randomBytes } from 'node:crypto'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type Answer, json, ok } from '#local-backend/answers.ts'
import type { Mailbox } from '#local-backend/mail/mailbox.ts'
import { GROUP_FOLDER } from '#local-backend/sample/folders.ts'
import { SAMPLE_ALIAS, SAMPLE_GROUP } from '#local-backend/sample/identities.ts'
import { trackingService } from '#main/foundation/tracking/service.ts'
import { composeData } from '#tests/support/compose-data.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { openStore } from '#tests/support/open-mail-store.ts'

const SEND = 'POST /api/vu-zodar/emails/send'
const SAVE = 'POST /api/vu-zodar/emails/draft/upsert'
const DISCARD = 'POST /api/vu-zodar/emails/draft/delete'

const ours = (mailbox: Mailbox) => mailbox.messages.filter(({ subject }) => subject === 'Plans')
const accountOf = ({ accountId, owner }: Mailbox) => ({ accountId, accountEmail: owner.address })

test.each(['gmail', 'outlook', 'imap'] as const)(
  'a message whose answer is lost is delivered once: %s',
  async provider => {
    const { api, backend, mail } = await openMailApi()
    const mailbox = mail.of(provider)
    const original = mailbox.deliver()
    // The fixed `clientSendId` marks both attempts as one intent to send, which is how the backend
    // recognises the second.
    const data = composeData({ ...accountOf(mailbox), clientSendId: 'intent', replyToMessageId: original.id })
    backend.faults.plan(SEND, { drop: 'after-effect' })
    await expect(api.sendEmail(data)).rejects.toMatchObject({ errorCode: 'NetworkError' })
    // One request shows that `sendEmail` does not try again by itself.
    expect(backend.requests.to(SEND)).toHaveLength(1)

    // The repeat returns the id of the message that was delivered first. The mailbox holds just
    // that one, in the thread of the original.
    const { messageId, deduplicated } = await api.sendEmail(data)
    expect(deduplicated).toBe(true)
    expect(ours(mailbox)).toMatchObject([
      { id: messageId, threadId: original.threadId, folderIds: [mailbox.folderId('sent')] },
    ])
    // The same content under another `clientSendId` is a new message, so the count rises to two.
    expect(await api.sendEmail({ ...data, clientSendId: 'another' })).not.toHaveProperty('deduplicated')
    expect(ours(mailbox)).toHaveLength(2)
  },
)

test('no failed save, discard or send counts as success, and the queue knows which to repeat', async () => {
  const { api, backend } = await openMailApi()
  const requests = [
    [SEND, () => api.sendEmail(composeData())],
    [SAVE, () => api.upsertDraft(composeData())],
    [DISCARD, () => api.deleteDraft({ accountId: 'gmail-a@x.example', accountEmail: 'a@x.example' })],
  ] as const
  // Each status is tried with an envelope that carries its own error code, with JSON that looks
  // like success, and with an HTML page. The second body checks that `sent: true` is not believed
  // under a failing status. The paired code is the one expected when the status alone does not
  // decide.
  const answersOf = (status: number): [Answer, code: string | undefined][] => [
    [json({ status: 1, error: 'refused' }, status), 'refused'],
    [json({ sent: true, draft_id: 'd' }, status), status === 404 ? 'http_404' : `HTTP_${status}`],
    // A page of the gateway: no server has seen the request.
    [{ status, headers: { 'content-type': 'text/html' }, body: '<h1>No</h1>' }, 'http_5xx'],
  ]
  for (const [endpoint, request] of requests)
    for (const status of [403, 404, 429, 500, 502])
      for (const [answer, ownCode] of answersOf(status)) {
        backend.faults.plan(endpoint, { answer })
        // The status outranks the body for 5xx and 429. For 403 the body decides: the envelope
        // gives `refused`, the JSON without a code gives `HTTP_403`, and the page gives
        // `http_5xx`.
        const code = status >= 500 ? 'http_5xx' : status === 429 ? 'rate_limited' : ownCode
        // The second argument of `expect` names the endpoint and the answer when one of the
        // combinations fails.
        await expect(request(), `${endpoint} ${JSON.stringify(answer)}`).rejects.toMatchObject({ code })
      }
  // Three endpoints, five statuses and three answers make 45 requests, so none was repeated behind
  // the caller's back.
  expect(backend.requests.all).toHaveLength(45)
})

test('an uncertain delivery is never repeated automatically, and each attempt to send IMAP mail is reported', async () => {
  const { api, backend, mail } = await openMailApi()
  // The replacement keeps the events from the real tracking service and records them for the
  // comparison at the end.
  const track = vi.spyOn(trackingService, 'track').mockReturnValue(undefined)
  onTestFinished(() => track.mockRestore())
  api.setImapProfileResolver(() => 'icloud')
  const uncertain = { code: 'send_outcome_unknown', status: 422, retryable: false }
  const overImap = composeData({
    ...accountOf(mail.of('imap')),
    clientSendId: 'intent',
    bcc: ['b@x.example'],
  })

  // A `sent` that is neither true nor false leaves the delivery open, and repeating it could
  // deliver the message twice.
  backend.faults.plan(SEND, { answer: ok({ sent: 'unknown' }) })
  await expect(api.sendEmail(composeData())).rejects.toMatchObject(uncertain)
  // The answer is planned for the next two sends. The default account accepts it, and "yes" does
  // not count as `deduplicated` because only `true` does. For IMAP, the rejected recipient makes
  // the outcome uncertain.
  backend.faults.plan(SEND, { answer: ok({ rejected_recipients: ['b@x.example'], deduplicated: 'yes' }) }, 2)
  expect(await api.sendEmail(composeData())).toEqual({ messageId: '', platform: '' })
  await expect(api.sendEmail(overImap)).rejects.toMatchObject({
    ...uncertain,
    unresolvedRecipients: [{ value: 'b@x.example' }],
  })
  // The planned answers are used up, so this second attempt succeeds and ends the count. The send
  // after it starts again at attempt 1.
  await api.sendEmail(overImap)
  await api.sendEmail(overImap)

  // The sends of the default account are not in the list, since only IMAP mail is reported. The
  // two recipients are the one in `to` and the one in `bcc`.
  expect(
    track.mock.calls.filter(([name]) => name === 'mail_smtp_send_result').map(([, event]) => event),
  ).toMatchObject([
    { attempt: 1, status: 'unknown', profile: 'icloud', route: 'server_fallback', recipient_count: 2 },
    { attempt: 2, status: 'ok' },
    { attempt: 1, status: 'ok' },
  ])
})

// The number is how many message ids the three saves produce. Gmail gives the draft a new one with
// each save, while Outlook keeps the first. The draft id stays the same in both.
test.each([
  ['gmail', 3],
  ['outlook', 1],
] as const)(
  'a draft with a large file is saved three times and sent by its id: %s',
  async (platform, messageIds) => {
    const { api, backend, mail } = await openMailApi()
    const mailbox = mail.of(platform)
    const fileBytes = randomBytes(5 * 2 ** 20)
    const file = { filename: 'Plan 1+1 ü.pdf', mimeType: 'application/pdf', size: fileBytes.length }
    const { storageUrl } = await api.uploadAttachment({ ...file, fileBytes })
    let data = composeData({ ...accountOf(mailbox), attachments: [{ ...file, storageUrl }] })
    const saves = []
    for (const body of ['one', 'two', 'three']) {
      const saved = await api.upsertDraft({ ...data, body })
      saves.push(saved)
      // From the second save on, the file is named by the id that the last save returned and no
      // longer by its link. The returned draft and message ids carry over too, so the next save
      // updates the same draft.
      data = { ...data, ...saved, body, attachments: [{ ...file, id: saved.attachments?.[0]?.id }] }
    }
    expect(new Set(saves.map(({ draftId }) => draftId)).size).toBe(1)
    expect(new Set(saves.map(({ emailId }) => emailId)).size).toBe(messageIds)
    expect(ours(mailbox)).toHaveLength(1)

    // The stored draft is what gets sent, so this body is ignored and the message reads "three".
    const { messageId, sendMode } = await api.sendEmail({ ...data, body: 'never saved' })
    expect(sendMode).toBe('draft_id')
    expect(ours(mailbox)).toMatchObject([{ id: messageId, snippet: 'three' }])
    const sent = await api.readEmail({ ...accountOf(mailbox), emailId: messageId })
    expect(sent).toMatchObject({ isDraft: false, htmlBody: 'three', attachments: [file] })
    const attachmentId = `${sent?.attachments?.[0]?.id}`
    expect(
      fileBytes.equals(await api.downloadAttachment({ ...file, platform, messageId, attachmentId })),
    ).toBe(true)
    // Only the upload carries the 5 MiB. The saves and the send refer to the file and stay small.
    expect(backend.requests.all.filter(({ body }) => body.length > 10_000)).toHaveLength(1)
  },
)

test('recipients who were removed from a draft elsewhere are also removed from its row', async () => {
  const { api, mail } = await openMailApi()
  const { mail: cache } = openStore()
  const account = accountOf(mail.of('outlook'))
  const data = composeData({ ...account, cc: ['cc@x.example'], bcc: ['bcc@x.example'] })
  const { draftId, emailId } = await api.upsertDraft(data)
  // Passes the draft from the server through the cache, so the assertions see the stored row and
  // not the answer.
  const readIntoCache = async () => {
    const email = await api.readEmail({ ...account, emailId })
    cache.setEmails(email ? [email] : [])
    return cache.getEmail(emailId)
  }
  expect(await readIntoCache()).toMatchObject({ draftId, cc: ['cc@x.example'], bcc: ['bcc@x.example'] })
  // The server's copy changes while the cached row still has the old recipients. Reading the draft
  // again must overwrite them.
  await api.upsertDraft({ ...data, draftId, cc: [], bcc: [] })
  const { to, cc = [], bcc = [] } = (await readIntoCache()) ?? {}
  expect([to?.length, cc, bcc]).toEqual([1, [], []])
})

test('a draft keeps its files until a save changes them, returns to the default address, and only drafts can be discarded', async () => {
  const { api, mail } = await openMailApi()
  const mailbox = mail.of('gmail')
  const account = accountOf(mailbox)
  const file = { id: 'f', filename: 'a.pdf', mimeType: 'application/pdf', size: 5000 }
  const original = mailbox.deliver({ attachments: [file] })
  // Without an id of its own, the file is found through the message and attachment it came from.
  const attachments = [{ ...file, id: null, originMessageId: original.id, originAttachmentId: 'f' }]
  const { draftId } = await api.upsertDraft(
    composeData({ ...account, attachments, fromAddress: SAMPLE_ALIAS.address }),
  )
  expect(ours(mailbox)).toMatchObject([{ from: SAMPLE_ALIAS }])
  // This save names neither files nor a sender: the file stays, and the sender returns to the
  // owner. The empty list in the next save is what removes the file.
  await api.upsertDraft(composeData({ ...account, draftId }))
  expect(ours(mailbox)).toMatchObject([{ from: mailbox.owner, attachments: [{ size: 5000 }] }])
  expect(await api.upsertDraft(composeData({ ...account, draftId, attachments: [] }))).toMatchObject({
    attachments: [],
  })

  // The original is an ordinary message, so this call resolves but must leave it in place.
  await api.deleteDraft({ ...account, messageId: original.id })
  await api.deleteDraft({ ...account, draftId })
  expect([ours(mailbox), mailbox.find(original.id)]).toEqual([[], original])
})

// Each case replaces part of a message that could otherwise be sent, and lists the details its
// error must carry.
test.each([
  [{ to: ['grace'] }, { code: 'unresolved_recipient', unresolvedRecipients: [{ value: 'grace' }] }],
  [{ to: [] }, { code: 'no_recipients' }],
  [
    { fromAddress: 'boss@x.example' },
    { code: 'unauthorized_from_identity', attemptedFromAddress: 'boss@x.example' },
  ],
  [
    { attachments: [{ filename: 'a', mimeType: '', size: 1, storageUrl: 'private://files/../x' }] },
    { code: 'attachment_not_found' },
  ],
])('sending with %j is refused for good', async (given, error) => {
  const { api, mail } = await openMailApi()
  const mailbox = mail.of('gmail')
  // `retryable: false` tells the queue not to repeat a request that would be refused again.
  await expect(api.sendEmail(composeData({ ...accountOf(mailbox), ...given }))).rejects.toMatchObject({
    ...error,
    retryable: false,
  })
  expect(ours(mailbox)).toEqual([])
})

test('drafts of an IMAP account stay on this device', async () => {
  const { api, backend, mail } = await openMailApi()
  const account = accountOf(mail.of('imap'))
  // The given `emailId` serves as the draft id as well and comes back unchanged. Without one there
  // is no local draft to refer to, so the next save is refused.
  expect(await api.upsertDraft(composeData({ ...account, emailId: 'e' }))).toEqual({
    draftId: 'e',
    emailId: 'e',
    attachments: [],
  })
  await expect(api.upsertDraft(composeData(account))).rejects.toMatchObject({ code: 'invalid_local_draft' })
  await api.deleteDraft({ ...account, draftId: 'e' })
  // Covers the save, the refused save and the discard: none of them reached the backend.
  expect(backend.requests.all).toEqual([])
})

test('a reply to a group joins its conversation, and cannot have files', async () => {
  const { api, mail } = await openMailApi()
  const mailbox = mail.of('outlook')
  const { threadId } = mailbox.deliver({ folderIds: [GROUP_FOLDER.id] })
  const data = composeData({ ...accountOf(mailbox), groupId: SAMPLE_GROUP.id, threadId })
  // The files are refused before a request is made, so nothing is posted without them.
  await expect(
    api.outlookGroupReply({ ...data, attachments: [{ filename: 'a', mimeType: '', size: 1 }] }),
  ).rejects.toMatchObject({ code: 'group_reply_attachments_unsupported' })
  expect(await api.outlookGroupReply(data)).toMatchObject({ sent: true })
  // The filter picks the reply by its text and leaves out the message that opened the thread. The
  // reply must be filed in the folder of the group.
  expect(mailbox.thread(threadId).filter(({ snippet }) => snippet === 'See you on Monday')).toMatchObject([
    { folderIds: [GROUP_FOLDER.id] },
  ])
})
