/*
 * Tests the reading functions together against a local backend that holds a conversation of two
 * messages. Planned faults replace the backend's next answers, and the recorded requests show
 * whether a read was sent, shared with another or refused on the device. Several tests depend on
 * the order of their steps, because an earlier read leaves a block or a note of a missing message
 * behind.
 */
import { expect, test } from 'vitest'
import { json, ok } from '#local-backend/answers.ts'
import { targetOf } from '#tests/support/app/message-target.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { isAccountAuthBlocked } from '../direct/auth-failure-gate.ts'
import { clearMessageGone } from '../gates/message-gone-gate.ts'

const READ = 'POST /api/vu-zodar/emails/read'
const THREAD = 'POST /api/vu-zodar/mailbox/thread/messages'

/** A conversation of two unread messages. */
const openConversation = async (provider: 'gmail' | 'outlook' | 'imap') => {
  const opened = await openMailApi({ messagesPerMailbox: 5 })
  const mailbox = opened.mail.of(provider)
  const first = mailbox.deliver({
    paragraphs: ['First words'],
    attachments: [],
    date: Date.now() - 1000,
    replyTo: { name: 'Desk', address: 'desk@firm.example' },
  })
  const reply = mailbox.deliver({ previous: first })
  // `target` points at the first message and also carries the thread id, so the same object serves
  // reads of the message and of its conversation.
  return {
    ...opened,
    mailbox,
    first,
    reply,
    target: { ...targetOf(mailbox, first), threadId: first.threadId },
  }
}

test('fifty simultaneous reads of one message need one request, and a finished read is never reused', async () => {
  const { api, backend, target } = await openConversation('gmail')
  // `allSettled` keeps the outcome of each read, so that fifty rejections can be compared as well
  // as fifty values.
  const readOften = () => Promise.allSettled(Array.from({ length: 50 }, () => api.readEmail(target)))
  // The plan covers a single request. If the reads did not share it, 49 of them would succeed. The
  // second round then needs a request of its own, which makes two for a hundred reads.
  backend.faults.plan(READ, { answer: ok() })
  const failure = { reason: { message: 'Email data missing in response' } }
  expect(await readOften()).toMatchObject(Array(50).fill(failure))
  expect(await readOften()).toMatchObject(Array(50).fill({ value: { textBody: 'First words' } }))
  expect(backend.requests.all).toHaveLength(2)

  // Reads that differ in `folderId` are not shared, so this pair adds two requests to the two
  // before.
  await Promise.all([api.readEmail(target), api.readEmail({ ...target, folderId: 'INBOX' })])
  expect(backend.requests.all).toHaveLength(4)
})

test('a missing message is requested once, whichever way it is read', async () => {
  const { api, backend, mailbox, target, reply } = await openConversation('outlook')
  const gone = { code: 'email_not_found' }
  mailbox.remove(target.emailId)
  // Only this read reaches the backend. The three after it are answered from the note that the
  // message is gone; the batch leaves the message out where the single reads reject.
  await expect(api.readEmail(target)).rejects.toMatchObject(gone)
  await expect(api.readEmail(target)).rejects.toMatchObject(gone)
  await expect(api.openEmail(target)).rejects.toMatchObject(gone)
  expect(await api.readEmailBatch({ ...target, emailIds: [target.emailId] })).toEqual([])
  expect(backend.requests.all).toHaveLength(1)

  // The id known to be gone is removed before the request, so two of the three ids are sent. The
  // backend does not know one of these, and it is missing from the result without an error.
  const emails = await api.readEmailBatch({ ...target, emailIds: [target.emailId, 'unknown', reply.id] })
  expect(emails).toMatchObject([{ id: reply.id, htmlBody: expect.any(String) }])
  expect(backend.requests.all[1]?.json()).toMatchObject({ email_ids: ['unknown', reply.id] })
})

test('a message stays readable after a stale id, and if it is seen alive before its 404 arrives', async () => {
  const { api, backend, target } = await openConversation('outlook')
  // The bucket makes this 404 a stale id, not a missing message. Nothing is noted, and the next
  // read goes to the backend again.
  backend.faults.plan(READ, { answer: json({ status: 'email_not_found', bucket: 'stale_resource_id' }, 404) })
  await expect(api.readEmail(target)).rejects.toMatchObject({ code: 'stale-resource' })

  const { promise: heldUntil, resolve: release } = Promise.withResolvers<void>()
  backend.faults.plan(READ, { heldUntil, answer: json({ status: 'email_not_found' }, 404) })
  const overtaken = api.readEmail(target)
  // The stale read was the first request, so the held one is the second. It must be under way
  // before the message is seen alive, or the 404 would not be overtaken.
  await backend.requests.waitFor(READ, 2)
  clearMessageGone(target.accountId, target.emailId)
  release()
  await expect(overtaken).rejects.toMatchObject({ code: 'email_not_found' })
  // The overtaken read still rejects, but its late 404 must not mark the message as gone, or this
  // read would fail too.
  expect((await api.readEmail(target)).id).toBe(target.emailId)
})

test('refusals block the account for background reads, unless they come from a group', async () => {
  const { api, backend, target } = await openConversation('outlook')
  // Six refusals are enough for both rounds of three reads.
  backend.faults.plan(READ, { answer: json({ status: 'needs_reauth' }, 401) }, 6)
  const refuseThrice = async (params: typeof target & { groupId?: string }) => {
    for (let count = 0; count < 3; count++) await expect(api.readEmail(params)).rejects.toThrow()
    return isAccountAuthBlocked(target.accountId)
  }
  // The group's round comes first, since the block set by the other round would make its result
  // true as well.
  expect(await refuseThrice({ ...target, groupId: 'team' })).toBe(false)
  expect(await refuseThrice(target)).toBe(true)

  const blocked = { code: 'needs_reauth' }
  // The planned refusals are used up by now, so these two rejections come from the block itself.
  await expect(api.getThreadMessages({ ...target, source: 'body_prefetch' })).rejects.toMatchObject(blocked)
  await expect(api.readEmailBatch({ ...target, emailIds: ['a'] })).rejects.toMatchObject(blocked)
  await api.getThreadMessages(target)
  expect(isAccountAuthBlocked(target.accountId)).toBe(false)
})

test('a message opens with its conversation, whose members do not overwrite the cached state', async () => {
  const { api, target, first, reply } = await openConversation('gmail')
  const opened = await api.openEmail(target)
  expect(opened).toMatchObject({
    email: { id: first.id, hasAttachments: false, replyTo: 'Desk <desk@firm.example>' },
    isThread: true,
    threadMessages: [first, reply].map(({ id }) => ({ id, unreadUntrusted: true })),
    threadMetadata: { messageCount: 2, unreadCount: 2, hasDraft: false },
    authoritativeRawMembership: true,
  })
  // The opened message keeps its own state, including `hasAttachments: false`. Only the members of
  // the conversation are marked as untrusted and lose that false value.
  expect(opened.email).not.toHaveProperty('unreadUntrusted')
  expect(opened.threadMessages?.[0]).not.toHaveProperty('hasAttachments')
  expect((await api.getThreadMessages(target)).messages).toEqual(opened.threadMessages)
  expect(await api.openEmail({ ...target, conversationView: false })).toMatchObject({
    threadMessages: null,
    threadMetadata: null,
    authoritativeRawMembership: false,
  })
})

// The first answer fails by its HTTP status. The second says in its body that nobody is logged in,
// which gives the error the status -2.
test.each([
  [json({}, 401), { httpStatus: 401 }],
  [json({ status: 1, data: { is_login: false } }), { status: -2 }],
])('a conversation reports that the session has ended', async (answer, error) => {
  const { api, backend, target } = await openConversation('gmail')
  backend.faults.plan(THREAD, { answer })
  await expect(api.getThreadMessages(target)).rejects.toMatchObject({
    code: 'session_unauthorized',
    ...error,
  })
})

test('IMAP mail that the backend serves opens without its conversation, and after a move', async () => {
  const { api, backend, mailbox, target, first } = await openConversation('imap')
  // The failed conversation request must not keep the message itself from opening.
  backend.faults.plan(THREAD, { answer: json({}, 502) })
  expect(await api.openEmail({ ...target, memberIds: [first.id] })).toMatchObject({
    email: { id: first.id },
    threadMessages: null,
  })
  expect(backend.requests.all[0]?.json()).toMatchObject({ platform: 'imap', member_ids: [first.id] })

  // The target still has the id from before the move. The Message-ID lets the message be found
  // under the id that it has afterwards.
  const clicked = { ...target, rfcMessageId: first.messageId }
  const moved = mailbox.update(first.id, { folderIds: ['Archive'] })
  expect(await api.openEmail(clicked)).toMatchObject({
    email: { id: moved.id },
    authoritativeRawMembership: false,
  })
  expect(backend.requests.to(THREAD)).toHaveLength(2)

  // A rate limit has to surface as such, and not as a message that could not be found.
  backend.faults.plan(READ, { answer: json({}, 429) })
  await expect(api.openEmail(clicked)).rejects.toMatchObject({ code: 'rate_limited' })
  await expect(
    api.readEmailBatch({ ...target, emailIds: [moved.id], nativeOnly: true }),
  ).rejects.toMatchObject({
    code: 'provider_unavailable',
  })
})
