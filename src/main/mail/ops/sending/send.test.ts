/*
 * Drives sends through the queue from composer to mailbox and checks what ends up in Sent, in
 * Drafts and in the local draft list. A test opens a composer on a local backend, saves or
 * delivers messages, plans a fault for a route, queues the send and waits until the queue has
 * settled. Many tests hold the message back first, change the mailbox as another device would and
 * then move the clock on. Others replace methods of the bridge or the API, so that one step of the
 * send fails while the rest runs as usual. The order within a test matters: faults and changes
 * must be in place before the attempt that is to meet them.
 */
import { expect, test, vi } from 'vitest'
import { json, ok, refusal } from '#local-backend/answers.ts'
import { saveDraft } from '#local-backend/mail/sending/drafts.ts'
import { VURaziError } from '#main/foundation/http/errors.ts'
import { MailApiError } from '#main/mail-api/mail-api-error.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import { composeData } from '#tests/support/compose-data.ts'
import { openComposer, SAVE_ROUTE, SEND_ROUTE } from '#tests/support/queue/open-composer.ts'
import { openImapOpsMail } from '#tests/support/queue/open-ops-mail.ts'
import { waitFor } from '#tests/support/wait-for.ts'

const GROUP_REPLY_ROUTE = 'POST /api/vu-zodar/emails/outlook-group-reply'
const LIST_ROUTE = 'POST /api/vu-zodar/mailbox/emails/sync'
/**
 * As the delay after a network failure this parks a failed send, so a second attempt takes place
 * just when a test asks for it.
 */
const TEN_MINUTES_MS = 600_000
const PLAN = { filename: 'plan.txt', mimeType: 'text/plain', size: 4 }

test.each(['gmail', 'outlook'] as const)(
  'sixty quick saves and a send leave one message: %s',
  async provider => {
    const { ops, save, message, onServer, shownDrafts, untilSettled } = await openComposer(provider)
    const emailId = await save('0')
    // These saves name the id that the first one returned, so all sixty aim at one draft. A save
    // that lost this link would leave a second draft behind and show in the lists below.
    for (let n = 1; n < 60; n++) await save(String(n), { emailId })
    await ops.queueSend(message('final', { emailId }))
    await untilSettled()
    expect([onServer('sent'), onServer('drafts'), await shownDrafts()]).toEqual([['final'], [], []])
  },
)

test('the user is told which files a server has left out of a message', async () => {
  const sent = vi.fn()
  const { ops, message, backend, untilSettled } = await openComposer('gmail', { onDrainSuccess: sent })
  // The entries have three shapes: a bare name, an object with a filename and an object without
  // one. The last must still be reported, or the user would be told of two files when three are
  // missing.
  const failed_attachments = ['plan.txt', { filename: 'photo.png', error: 'too_large' }, { id: 7 }]
  backend.faults.plan(SEND_ROUTE, { answer: ok({ sent: true, message_id: 'sent', failed_attachments }) })
  await ops.queueSend(message('final'))
  await untilSettled()
  await waitFor('the report', () => sent.mock.calls.length > 0)
  expect(sent.mock.calls).toMatchObject([
    [{ sendSuccesses: [{ missingFiles: ['plan.txt', 'photo.png', ''] }] }],
  ])
})

test('a send that was cut off after its draft step saves nothing again, also after a restart', async () => {
  // With ten minutes until the retry, the second attempt can come only from the wake-up after the
  // restart, not from a timer during the first run.
  const world = await openComposer('gmail', { delays: { networkMs: () => TEN_MINUTES_MS } })
  const { ops, box, backend, queue } = world
  const file = { filename: 'plan.txt', mimeType: 'text/plain', size: 4 }
  // The file belongs to a received message and not to the draft, so the send has to bring it along
  // by its origin ids.
  const origin = box.deliver({ attachments: [{ ...file, id: 'part' }] })
  const attachments = [{ ...file, originMessageId: origin.id, originAttachmentId: 'part' }]
  const emailId = await world.upload('one')
  // The request is cut before the backend acts on it. The draft step has succeeded by then while
  // the message is still unsent, which is the state that the restart has to take up.
  backend.faults.plan(SEND_ROUTE, { drop: 'before-effect' })
  // The draft is named twice, as the email and as the original message. Both names must follow
  // when the draft step gives the draft a new id.
  const opId = await ops.queueSend(
    world.message('final', { emailId, originalMessageId: emailId, attachments }),
  )
  // A retry time on the row shows that the attempt has ended and was put off. Stopping earlier
  // could cut it off before its draft step was stored.
  await waitFor('the failed attempt', async () => (await queue.getById(opId))?.nextRetryAt)
  // Read before the restart, so the checks below compare the second run with the id that the first
  // one left.
  const movedId = ops.resolveEmailId(emailId)
  await ops.stop()
  await world.start()
  world.wakeAll()
  const completed = vi.spyOn(world.bridge, 'completeSendSuccess')
  await ops.flushHeldOps()
  await world.untilSettled()

  // The first save comes from the upload and the second from the draft step. The match also
  // compares the array's length, so a draft step repeated after the restart would fail here as a
  // third entry.
  expect(backend.requests.to(SAVE_ROUTE).map(request => request.json())).toMatchObject([
    { auto_save: true },
    { auto_save: false },
  ])
  const [first, second] = backend.requests.to(SEND_ROUTE).map(request => request.json())
  expect(second).toEqual(first)
  // Guards the next check: had the draft kept its id, that check would pass even if the old id had
  // been carried along.
  expect(movedId).not.toBe(emailId)
  expect(completed.mock.calls).toMatchObject([
    [{ emailId: movedId, originalMessageId: movedId }, { sendMode: 'draft_id' }],
  ])
  expect(box.messages.find(({ written }) => written?.html === 'final')?.attachments).toMatchObject([file])
  expect([world.onServer('sent'), world.onServer('drafts'), await world.shownDrafts()]).toEqual([
    ['final'],
    [],
    [],
  ])
})

/**
 * Throws at once instead of returning a rejected promise. Its return type lets it replace a gate
 * as well as methods of the bridge.
 */
const fail = (): never => {
  throw new Error('broken')
}
const answering = (draftRevision?: string) => async () => ({ draftId: '', emailId: '', draftRevision })
const failing = (error: Error) => () => Promise.reject(error)
/**
 * Each case overrides the defaults of the test below. In sentRevisions there is one entry for each
 * call of sendEmail: [undefined] is one send without a revision, [] is no send at all. With two
 * earlier attempts the third still sends 'old'; with three, the draft is saved again and the
 * answered 'new' is sent. An ordinary failure of that save falls back to 'old', whereas a lost
 * network or login stops the attempt before the send.
 */
const STEP_CASES = {
  'without a draft': { data: { draftId: null, draftRevision: null }, sentRevisions: [undefined] },
  'with the gate off': { gate: () => false, data: { draftRevision: null }, sentRevisions: [undefined] },
  'with a gate that fails': { gate: fail, data: { draftRevision: null }, sentRevisions: [undefined] },
  'at the third attempt': { attempts: 2, sentRevisions: ['old'] },
  'at the fourth attempt': { attempts: 3, sentRevisions: ['new'] },
  'when the save answers no revision': { attempts: 3, save: answering(), sentRevisions: [undefined] },
  'when the save fails': { attempts: 3, save: failing(new Error('broken')), sentRevisions: ['old'] },
  'while offline': {
    attempts: 3,
    save: failing(new VURaziError('NetworkOffline', 'offline', { code: 'EOFFLINE' })),
    sentRevisions: [],
  },
  'without a login': {
    attempts: 3,
    save: failing(new MailApiError({ message: 'expired', code: 'needs_reauth' })),
    sentRevisions: [],
  },
}

test.each(Object.entries(STEP_CASES))('the draft step %s', async (_, given) => {
  const { gate, data, attempts, save } = {
    gate: () => true,
    data: {},
    attempts: 0,
    save: answering('new'),
    ...given,
  }
  const { ops, api, message, queue } = await openComposer('gmail', {
    isSendByDraftRevisionEnabled: gate,
    delays: { networkMs: () => TEN_MINUTES_MS },
  })
  vi.spyOn(api, 'upsertDraft').mockImplementation(save)
  // The send has to fail, so that the row stays in the queue with a retry time and its stored
  // payload can be read afterwards.
  const sent = vi.spyOn(api, 'sendEmail').mockRejectedValue(new Error('cut off'))
  const opId = await ops.queueSend(message('final', { draftId: 'd', draftRevision: 'old', ...data }), {
    initialAttemptCount: attempts,
  })
  await waitFor('the attempt', async () => (await queue.getById(opId))?.nextRetryAt)
  // A null revision and a missing one mean the same here, but toEqual tells them apart, so null is
  // turned into undefined first.
  expect(sent.mock.calls.map(([{ draftRevision }]) => draftRevision ?? undefined)).toEqual(
    given.sentRevisions,
  )
  // The revision that was sent must also be in the stored row, as a later attempt starts from
  // there. For cases without a send the loop checks nothing.
  const stored = JSON.parse((await queue.getById(opId))?.payloadJson ?? '').apply.composeData
  for (const revision of given.sentRevisions) expect(stored.draftRevision ?? undefined).toBe(revision)
})

test.each([
  ['is repeated and delivered once', false, 2],
  ['is not repeated once its sent copy has come', true, 1],
])('a send whose answer is lost %s', async (_, isConfirmed, requests) => {
  const { ops, upload, message, bridge, backend, onServer, untilCount } = await openComposer('outlook')
  const emailId = await upload('one')
  bridge.isSendConfirmed = async () => isConfirmed
  // The backend delivers the message and just the answer is lost. In the first case a second
  // request follows, yet Sent must still hold one copy.
  backend.faults.plan(SEND_ROUTE, { drop: 'after-effect' })
  await ops.queueSend(message('final', { emailId }))
  await untilCount('confirmed', 2)
  expect([onServer('sent'), onServer('drafts')]).toEqual([['final'], []])
  expect(backend.requests.to(SEND_ROUTE)).toHaveLength(requests)
})

// After the description come whether the draft is gone, the age of the copy in Sent in days, the
// text of that copy and the expected content of Sent. The wait counts as answered only if the
// draft is gone, the text is equal and the copy is recent enough. So the row with 7 days dates the
// copy 604,800,000 ms back, before the message was queued, and the message leaves as well.
test.each([
  ['gmail', 'has left from another device', true, 0, 'final', ['final']],
  ['outlook', 'has left from another device', true, 0, 'final', ['final']],
  ['gmail', 'has left with another text', true, 0, 'half', ['final', 'half']],
  ['gmail', 'equals another one', false, 0, 'final', ['final', 'final']],
  ['outlook', 'equals another one', false, 0, 'final', ['final', 'final']],
  ['outlook', 'equals the one of last week', true, 7, 'final', ['final', 'final']],
] as const)(
  'a message that has waited for the network leaves unless it was sent already: %s, it %s',
  async (provider, _, isDraftGone, ageInDays, text, sent) => {
    const world = await openComposer(provider)
    const { ops, upload, message, box, accountId, onServer, skipTime, untilSettled } = world
    const emailId = await upload('final')
    // Keeps the message waiting in the queue, so that the mailbox can be changed before the first
    // attempt.
    await ops.removeFiber(accountId)
    await ops.queueSend(message('final', { emailId }))
    // The id and the draft mark are taken off, so that the copy delivered below is a message of
    // its own and no draft.
    const { id, draft: _draft, ...content } = box.find(emailId) ?? expect.fail()
    if (isDraftGone) box.remove(id)
    const date = content.date - ageInDays * 86_400_000
    box.deliver({ ...content, date, written: { html: text, text }, folderIds: [box.folderId('sent')] })
    // Sent is searched only for a message that has waited at least 60,000 ms. These 120,000 ms
    // pass that limit; without them the copy would go unnoticed.
    skipTime(120_000)
    await untilSettled()
    expect([onServer('sent').toSorted(), onServer('drafts')]).toEqual([sent, []])
    expect(await world.shownDrafts()).toEqual([])
  },
)

// Each addition is unknown to the copy from the other device. A file is compared by name, cc and
// bcc by their addresses, and one difference is enough for the copy not to count.
test.each([
  [
    'a file',
    (originMessageId: string) => ({
      attachments: [{ ...PLAN, originMessageId, originAttachmentId: 'part' }],
    }),
  ],
  ['a recipient', () => ({ cc: ['eve@mail.test'] })],
  ['a hidden recipient', () => ({ bcc: ['eve@mail.test'] })],
])(
  'a message that has left from another device without %s that was added here still leaves',
  async (_, added) => {
    const { ops, upload, message, box, accountId, onServer, skipTime, untilSettled } = await openComposer()
    const origin = box.deliver({ attachments: [{ ...PLAN, id: 'part' }] })
    const emailId = await upload('final')
    await ops.removeFiber(accountId)
    await ops.queueSend(message('final', { emailId, ...added(origin.id) }))
    const { id, draft: _draft, ...content } = box.find(emailId) ?? expect.fail()
    // With the draft gone and the text equal, the added part is all that can keep the copy from
    // being taken for this message.
    box.remove(id)
    box.deliver({ ...content, folderIds: [box.folderId('sent')] })
    skipTime(120_000)
    await untilSettled()
    expect(onServer('sent')).toEqual(['final', 'final'])
  },
)

test.each([
  ['gmail', 'another device has written', ['office']],
  ['outlook', 'another device has written', ['office']],
  ['gmail', 'nothing has happened', []],
  ['outlook', 'nothing has happened', []],
] as const)(
  'a message that has waited for the network replaces no words of another device in its draft: %s, %s',
  async (provider, event, kept) => {
    const { ops, upload, message, box, backend, accountId, onServer, skipTime, pull, untilSettled } =
      await openComposer(provider, { delays: { networkMs: () => -60_000 } })
    const emailId = await upload('both')
    await ops.removeFiber(accountId)
    await ops.queueSend(message('laptop', { emailId }))
    // Unlike in the tests above, the draft mark stays, because this content is written back as a
    // draft.
    const { id: _, ...draft } = box.find(emailId) ?? expect.fail()
    if (event === 'another device has written')
      saveDraft(box, { ...draft, written: { html: 'office', text: '' } }, box.find(emailId))
    // The device learns of the other one's send before the message leaves.
    await pull(accountId, box.folderId('drafts'))
    // Forces a second attempt. The words of the other device must outlast the repeat too, not just
    // the first try.
    backend.faults.plan(SEND_ROUTE, { drop: 'before-effect' })
    skipTime(60_000)
    await untilSettled()
    expect([onServer('sent'), onServer('drafts')]).toEqual([['laptop'], kept])
  },
)

test('a message that has waited for the network leaves also when its server refuses to list what was sent', async () => {
  const { ops, upload, message, backend, accountId, onServer, skipTime, untilSettled } = await openComposer()
  const emailId = await upload('final')
  await ops.removeFiber(accountId)
  await ops.queueSend(message('final', { emailId }))
  // An answer with an error is no network failure, so the search in Sent gives up with a warning
  // and the send goes on.
  backend.faults.plan(LIST_ROUTE, { answer: json({}, 400) })
  skipTime(120_000)
  await untilSettled()
  expect(onServer('sent')).toEqual(['final'])
})

test('a message that has waited can be taken back when the network is lost again before it leaves', async () => {
  const { ops, upload, message, backend, accountId, queue, skipTime } = await openComposer('gmail', {
    delays: { networkMs: () => TEN_MINUTES_MS },
  })
  const emailId = await upload('final')
  await ops.removeFiber(accountId)
  const opId = await ops.queueSend(message('final', { emailId }))
  // Here the listing fails for want of a network, which does end the attempt. As no send request
  // was made, the outbox can still say that the message has not left.
  backend.faults.plan(LIST_ROUTE, { drop: 'before-effect' })
  skipTime(120_000)
  await waitFor('the attempt', async () => (await queue.getById(opId))?.nextRetryAt)
  expect(backend.requests.to(SEND_ROUTE)).toEqual([])
  const waiting = (await ops.listOutbox()).find(({ id }) => id === opId)
  expect(waiting).toMatchObject({ status: 'queued', mayHaveLeft: false })
})

test('a cache that fails after an accepted send sends nothing more', async () => {
  const { ops, bridge, accountId, smtp, queue, untilSettled, logLines } = await openImapOpsMail({
    queue: { delays: { networkMs: () => 0 }, isSendByDraftRevisionEnabled: () => true },
  })
  const { emailId } = await ops.queueDraftUpsert(composeData({ accountId }))
  await untilSettled()
  // Hiding the draft and completing the send both fail locally. Neither may put the row back in
  // line, since the mail server has accepted the message by then and a retry would deliver it
  // twice.
  bridge.markSendingIfEligible = fail
  bridge.completeSendSuccess = fail
  const opId = await ops.queueSend(composeData({ accountId, emailId }))
  await untilSettled()
  expect([(await queue.getById(opId))?.status, smtp.mails.length]).toEqual(['confirmed', 1])
  expect(logLines.filter(line => line.includes('step:upsert'))).toEqual([])
})

test('a send that cannot be stored leaves its draft in the list, also when the application ends there', async () => {
  const { ops, upload, message, query, shownDrafts, bridge } = await openComposer()
  const emailId = await upload('one')
  // The trigger aborts the insert of the queue row, as a full disk would.
  query(`CREATE TRIGGER full BEFORE INSERT ON op_queue BEGIN SELECT raise(ABORT, 'disk full'); END`)
  // With this broken, the draft cannot be brought back by a later clean-up. It stays in the list
  // only if hiding it is undone together with the failed insert.
  bridge.clearSendingMark = fail
  await expect(ops.queueSend(message('final', { emailId }))).rejects.toThrow('disk full')
  expect(await shownDrafts()).toEqual(['one'])
})

// After the fault come the number of replies that reach the thread and the error code, where null
// means a confirmed send. An unclear outcome ends the send as dead, even if the server invites a
// retry. The 429 is a plain refusal, so it is repeated and posts once.
test.each([
  ['a lost answer', { drop: 'after-effect' }, 1, 'group_reply_outcome_unknown'],
  [
    'a server error',
    { answer: refusal(503, 'provider_unavailable', 'Down', { retry_with_same_key: true }) },
    0,
    'group_reply_outcome_unknown',
  ],
  ['an answer that does not say "sent"', { answer: ok({ sent: false }) }, 0, 'group_reply_outcome_unknown'],
  ['a throttled request', { answer: { status: 429 } }, 1, null],
] as const)('a group reply is posted at most once after %s', async (_, fault, posts, code) => {
  // Without delays, a wrongly repeated post would happen before the queue settles and be counted
  // below.
  const world = await openComposer('outlook', { delays: { networkMs: () => 0, backoffMs: () => 0 } })
  const { threadId } = world.box.deliver({ folderIds: ['group-team'] })
  world.backend.faults.plan(GROUP_REPLY_ROUTE, fault)
  const reply = world.message('Agreed', { deliveryMode: 'outlook_group_reply', groupId: 'team', threadId })
  const opId = await world.ops.queueSend(reply)
  await world.untilSettled()
  expect(await world.queue.getById(opId)).toMatchObject({
    status: code ? 'dead' : 'confirmed',
    lastErrorCode: code,
  })
  // The message that opened the thread is the 1.
  expect(world.box.thread(threadId)).toHaveLength(1 + posts)
})

test('a group reply that was saved before leaves no draft behind', async () => {
  const { ops, box, upload, message, onServer, shownDrafts, untilSettled } = await openComposer('outlook')
  const { threadId } = box.deliver({ folderIds: ['group-team'] })
  const emailId = await upload('half')
  const inGroup = { deliveryMode: 'outlook_group_reply', groupId: 'team', threadId } as const
  await ops.queueSend(message('Agreed', { ...inGroup, emailId }))
  await untilSettled()
  expect([box.thread(threadId).length, onServer('drafts'), await shownDrafts()]).toEqual([2, [], []])
})

test('a group reply is posted without the logos of its signature, and keeps them when it is refused', async () => {
  const { accountId, box, draftsFolder, message, ops, shownIds, storage, untilSettled } =
    await openComposer('outlook')
  const { threadId } = box.deliver({ folderIds: ['group-team'] })
  const post = (text: string, attachments: ComposeEmailData['attachments']) =>
    ops.queueSend(
      message(`<p>${text}</p><img alt="Logo" src="cid:logo"><img src="https://post.example/a.png">`, {
        ...{ deliveryMode: 'outlook_group_reply', groupId: 'team', threadId },
        attachments,
      }),
    )
  // The contentId ties this file to the cid:logo image in the body. The post loses both, while the
  // image with a web address stays.
  const logo = { ...PLAN, filename: 'logo.png', contentId: 'logo', isInline: true, isLeftOutOfPost: true }
  await post('Agreed', [logo])
  await untilSettled()
  const texts = () => box.thread(threadId).map(({ written }) => written?.html)
  expect(texts().slice(1)).toEqual(['<p>Agreed</p><img src="https://post.example/a.png">'])

  // PLAN lacks the mark that leaves a file out, so this post is refused. The thread stays at two
  // messages, and the text comes back as a draft with both files, the logo included.
  await post('With a file', [logo, PLAN])
  const draftId = await waitFor('the draft', async () => (await shownIds(accountId, draftsFolder))[0])
  expect([texts().length, (await storage.getEmail(draftId))?.attachments]).toMatchObject([
    2,
    [{ filename: 'logo.png' }, { filename: 'plan.txt' }],
  ])
})

test('a reply that is refused for its sender can be posted into the group also when its signature has a logo', async () => {
  const onDrainSummary = vi.fn()
  const { backend, box, message, ops, untilSettled } = await openComposer('outlook', { onDrainSummary })
  const source = { from_identity_source: 'group' }
  backend.faults.plan(SEND_ROUTE, {
    answer: refusal(403, 'unauthorized_from_identity', 'Not yours', source),
  })
  const { threadId } = box.deliver({ folderIds: ['group-team'] })
  const logo = { ...PLAN, filename: 'logo.png', contentId: 'logo', isInline: true, isLeftOutOfPost: true }
  // No delivery mode is given, so this goes out by the ordinary send route and meets the refusal
  // planned there. The group and thread ids are what the later post needs.
  const opId = await ops.queueSend(
    message('<p>Agreed</p><img src="cid:logo">', {
      ...{ groupId: 'team', threadId, attachments: [logo] },
    }),
  )
  await waitFor('the report', () => onDrainSummary.mock.calls.length > 0)
  expect(onDrainSummary.mock.calls).toMatchObject([
    [{ sendFailures: [{ opId, canPostToGroupConversation: true }] }],
  ])
  await ops.recoverSendAsFailure(opId, 'post_to_group_conversation')
  await untilSettled()
  // The first entry is the delivered message, which has no written text. The posted reply has lost
  // its logo image, as a direct group reply would.
  expect(box.thread(threadId).map(({ written }) => written?.html)).toEqual([undefined, '<p>Agreed</p>'])
})
