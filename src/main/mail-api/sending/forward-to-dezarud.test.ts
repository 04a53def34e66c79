/*
 * Checks the forward to the team chat against the local backend, whose planned faults either lose
 * an answer or replace it. `openForward` delivers a message with one small attachment and builds
 * the request that both tests send. The first test follows a repeated request through to the posts
 * stored in the chat. The second hands prepared answers to the client and compares what it returns
 * or throws.
 */
import { expect, test } from 'vitest'
import { type Answer, json } from '#local-backend/answers.ts'
import { teamChat } from '#local-backend/team-chat/team-chat.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'

const FORWARD = 'POST /api/vu-zodar/emails/forward-to-dezarud'

/**
 * The returned request carries a fixed idempotency key, so calls that spread it count as repeats
 * of one delivery.
 */
const openForward = async () => {
  const opened = await openMailApi()
  const gmail = opened.mail.of('gmail')
  const attachments = [{ id: 'a', filename: 'plan.txt', mimeType: 'text/plain', size: 3, text: 'abc' }]
  const forward = {
    accountId: gmail.accountId,
    accountEmail: gmail.owner.address,
    platform: 'gmail',
    messageId: gmail.deliver({ attachments }).id,
    channelId: 'design',
    idempotencyKey: 'key',
  } as const
  return { ...opened, forward }
}

test('a forward that is repeated after a lost answer is posted once', async () => {
  const { api, backend, forward, asOwnUser } = await openForward()
  // The answer is lost after the backend has acted, so the post exists although the caller sees a
  // failure.
  backend.faults.plan(FORWARD, { drop: 'after-effect' })
  await expect(api.forwardToDezarud({ ...forward, caption: '', groupId: 'lone' })).rejects.toThrow()
  // The hash starts with `ba7816bf`, as SHA-256 does for the three bytes `abc` of the attachment.
  expect(await api.forwardToDezarud(forward)).toMatchObject({
    delivery: { status: 'already_processed' },
    attachments: [{ fileName: 'plan.txt', sizeBytes: 3, sha256: expect.stringMatching(/^ba7816bf/) }],
  })
  const chat = backend.store.of(teamChat)
  expect(chat.channel('design').posts.filter(({ sender }) => sender === chat.me)).toHaveLength(1)
  // The first request had an empty caption and a group without a conversation. The caption is sent
  // because only undefined leaves it out, while the group needs both of its ids. The second
  // request had none of these, hence the empty list.
  const optionalKeys = backend.requests
    .to(FORWARD)
    .map(request => Object.keys(request.json() as object).filter(key => /caption|group/.test(key)))
  expect(optionalKeys).toEqual([['caption'], []])
  await expect(asOwnUser().api.forwardToDezarud(forward)).rejects.toMatchObject({
    code: 'dezarud_unavailable',
    httpStatus: 403,
  })
})

test('a refusal keeps the text of the server, and an answer of another shape is no success', async () => {
  const { api, backend, forward } = await openForward()
  const file = {
    attachment_ref: 'r',
    comet_message_id: 'c',
    index: 0,
    source: 's',
    file_name: 'f',
    content_type: 't',
    size_bytes: 1,
    media_category: 'm',
    sha256: 'h',
  }
  // `change` is spread last, so a case replaces one top-level field of an otherwise valid answer.
  const answerWith = (change: object) =>
    json({
      status: 'ok',
      source: { message_id: 'm', account_id: 'a', account_email: 'e', platform: 'gmail' },
      channel_id: 'design',
      comet_message_id: 'c',
      attachments: [file],
      delivery: { status: 'processed', recipients: [{}] },
      ...change,
    })
  const [invalid, invalidFile] = ['response', 'attachment response'].map(what => ({
    message: `forwardToDezarud: invalid ${what}`,
  }))
  // A numeric message id is accepted as text, but a size given as text or an index of 1.5 is
  // refused.
  const cases: [Answer, object | undefined][] = [
    [answerWith({}), { cometMessageId: 'c' }],
    [answerWith({ comet_message_id: 7 }), { cometMessageId: '7' }],
    [json({ detail: 'Archived channel' }, 409), { message: 'Archived channel', code: 'http_409' }],
    [
      json({ error_code: 'busy' }, 503),
      { message: 'forwardToDezarud HTTP 503', code: 'busy', httpStatus: 503 },
    ],
    [answerWith({ status: 0 }), invalid],
    [answerWith({ source: { message_id: 'm' } }), invalid],
    [answerWith({ delivery: { status: 'failed', recipients: [] } }), invalid],
    [answerWith({ delivery: { status: 'processed', recipients: ['ada'] } }), invalid],
    [answerWith({ attachments: [{ ...file, index: 1.5 }] }), invalidFile],
    [answerWith({ attachments: [{ ...file, size_bytes: '10' }] }), invalidFile],
  ]
  for (const [answer, outcome] of cases) {
    backend.faults.plan(FORWARD, { answer })
    // The `catch` turns a rejection into a value, so results and errors pass through the same
    // comparison.
    expect(await api.forwardToDezarud(forward).catch(error => error)).toMatchObject({ ...outcome })
  }
})
