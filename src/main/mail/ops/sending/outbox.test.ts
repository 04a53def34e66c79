/*
 * Runs sends through a small world of queue, cache and local server, and checks where the text of
 * a message ends up when it is taken back, refused, interrupted, expired or sent again. A typical
 * test queues a send, makes the send route fail or keeps the row from running, acts through `ops`,
 * and compares the drafts shown to the user with the Drafts and Sent folders of the server. Faults
 * and held requests are set up before `queueSend`, because a send without a delay may go out at
 * once. `untilSettled` comes before a look at the server, since the queue works in the background.
 */
import { expect, test } from 'vitest'
import { CONFIRMED_TTL_MS } from '#db-worker/op-queue/queue-conditions.ts'
import { refusal } from '#local-backend/answers.ts'
import { saveDraft } from '#local-backend/mail/sending/drafts.ts'
import { openComposer, SEND_ROUTE } from '#tests/support/queue/open-composer.ts'
import { change } from '#tests/support/queue/open-op-queue.ts'
import { waitFor } from '#tests/support/wait-for.ts'

/**
 * Puts the first attempt ten minutes ahead (600,000 ms), so the row stays queued while a test acts
 * on it. The time is taken at each call, not once for the whole run.
 */
const held = () => ({ initialNextRetryAt: Date.now() + 600_000 })
const FOREIGN_SENDER = { fromAddress: 'team@elsewhere.example', fromIdentitySource: 'group' } as const
const REFUSED_SENDER = { answer: refusal(403, 'unauthorized_from_identity', 'Not yours') }

type World = Awaited<ReturnType<typeof openComposer>>

/**
 * Waits for both signs of a failed send: a shown draft marked `send_failed` and a dead row that
 * knows its draft's id. That id is the result. The type still allows an empty value, so callers
 * add `|| null` or `|| ''`.
 */
const untilRestored = ({ ops, shownDrafts }: World) =>
  waitFor('the failed draft', async () => {
    const dead = (await ops.listOutbox()).find(({ status }) => status === 'dead')
    return (await shownDrafts()).some(draft => draft.endsWith('send_failed')) && dead?.emailId
  })

test.each([
  ['discardHeldSend', 'saved earlier'],
  ['discardHeldSend', 'never saved'],
  ['discardOp', 'saved earlier'],
  ['discardOp', 'never saved'],
] as const)(
  '%s makes a full draft of a message that was %s, which can be sent again',
  async (takeBack, state) => {
    const { ops, message, onServer, shownDrafts, untilSettled, ...world } = await openComposer()
    const savedId = state === 'saved earlier' ? await world.upload('half') : null
    const opId = await ops.queueSend(message('whole', { emailId: savedId, clientSendId: 'first' }), held())
    // The earlier draft is hidden too while its send waits. Otherwise `half` would be listed here
    // and could be edited or sent beside the queued message.
    expect(await shownDrafts()).toEqual([])
    expect(await ops[takeBack](opId)).toBe(true)
    // The outbox lists the oldest change first, so the last row is the draft save that has taken
    // the place of the send.
    const [save] = (await world.queue.listOutbox()).slice(-1)
    // The client's id belongs to the first send only. The draft is sent as a new message below, so
    // its save must not carry that id along.
    expect(save?.payloadJson).not.toContain('clientSendId')
    await untilSettled()
    // One draft with the full text, on both sides: `half` has been replaced rather than joined by
    // a second draft, and nothing was sent.
    expect([await shownDrafts(), onServer('drafts'), onServer('sent')]).toEqual([['whole'], ['whole'], []])

    await ops.queueSend(message('edited', { emailId: save?.emailId }))
    await untilSettled()
    expect([await shownDrafts(), onServer('drafts'), onServer('sent')]).toEqual([[], [], ['edited']])
  },
)

test('a message that is taken back is in Drafts, also when the application ends right then', async () => {
  const { ops, upload, message, bridge, shownDrafts } = await openComposer()
  const opId = await ops.queueSend(message('whole', { emailId: await upload('half') }), held())
  // Stands for a process that ends right after the send became a draft. The next call must still
  // resolve, and the text must already be stored by the time the mark would be cleared.
  bridge.clearSendingMark = () => Promise.reject(new Error('ended'))
  await ops.discardHeldSend(opId)
  expect(await shownDrafts()).toEqual(['whole'])
})

test('a send that is taken back leaves a later edit of its draft alone', async () => {
  const { ops, upload, message, queue, onServer, untilSettled } = await openComposer('outlook')
  const emailId = await upload('one')
  const opId = await ops.queueSend(message('sent', { emailId }), held())
  // Waits until the clock has passed the creation time of the send. Within the same millisecond
  // the edit would not be later than the send, and the two could not be told apart by time.
  const queuedAt = (await queue.getById(opId))?.createdAt ?? 0
  await waitFor('a later moment', () => Date.now() > queuedAt)
  await ops.queueDraftUpsert(message('later', { emailId }))
  // The row is still queued, so `discardOp` takes the way of an undo and turns the send into a
  // draft. The text `sent` must not replace `later` on that way.
  await ops.discardOp(opId)
  await untilSettled()
  expect(onServer('drafts')).toEqual(['later'])
})

test('after the claim it is too late to undo', async () => {
  const { ops, message, holdRequest, untilSettled, onServer, shownDrafts } = await openComposer()
  const request = holdRequest(SEND_ROUTE)
  const opId = await ops.queueSend(message('whole'))
  // Once the request has arrived, the worker has claimed the row. `discardHeldSend` takes back
  // only a row that is still queued, so it answers false and the message goes out as usual.
  await request.arrival()
  expect(await ops.discardHeldSend(opId)).toBe(false)
  request.release()
  await untilSettled()
  expect([onServer('sent'), await shownDrafts()]).toEqual([['whole'], []])
})

test.each(['saved earlier', 'never saved'])(
  'a message %s and refused for its sender comes back, and is sent once from the own address',
  async state => {
    const world = await openComposer()
    const { ops, onServer, shownDrafts } = world
    const emailId = state === 'saved earlier' ? await world.upload('half') : null
    // The refusal meets the first request only; the resend further down gets through.
    world.backend.faults.plan(SEND_ROUTE, REFUSED_SENDER)
    // When the server accepts the sender, the draft step first gives the draft another id.
    const opId = await ops.queueSend(world.message('whole', { emailId, ...(!emailId && FOREIGN_SENDER) }))
    await untilRestored(world)
    expect(await shownDrafts()).toEqual(['whole send_failed'])
    // No group was given for this message, so it cannot be posted into one. The answer is null,
    // and the row stays available for the other recovery.
    expect(await ops.recoverSendAsFailure(opId, 'post_to_group_conversation')).toBeNull()

    // Both clicks start before either has ended. Only one may win the row: the first gets the id
    // of the new send, the second null, and Sent holds the message once.
    const clicks = await Promise.all([1, 2].map(() => ops.recoverSendAsFailure(opId, 'resend_from_primary')))
    expect(clicks).toEqual([expect.any(String), null])
    await world.untilSettled()
    expect([onServer('sent'), onServer('drafts'), await shownDrafts()]).toEqual([['whole'], [], []])
    // The failed row is gone, so the old attempt cannot be tried again beside the new one.
    expect(await world.queue.getById(opId)).toBeNull()
  },
)

test.each(['gmail', 'outlook'] as const)(
  '%s: a refused message that is sent anew from its draft cannot be tried again as it was',
  async provider => {
    const world = await openComposer(provider)
    const { ops, message, onServer } = world
    const emailId = await world.upload('half')
    world.backend.faults.plan(SEND_ROUTE, { answer: refusal(422, 'no_recipients') })
    const opId = await ops.queueSend(message('whole', { emailId }))
    const draftId = await untilRestored(world)
    // Sending from the restored draft makes the dead row obsolete. If it stayed, a retry would
    // send `whole` after `corrected` had left.
    await ops.queueSend(message('corrected', { emailId: draftId || null }))
    await world.untilSettled()
    expect(await ops.retryDead(opId)).toBe(false)
    expect((await ops.listOutbox()).filter(({ status }) => status === 'dead')).toEqual([])
    expect([onServer('sent'), onServer('drafts'), await world.shownDrafts()]).toEqual([['corrected'], [], []])
  },
)

test('a message that has reached only some people becomes a draft for the others', async () => {
  const world = await openComposer()
  const { ops, message, storage } = world
  const refused = { unresolved_recipients: ['ben@mail.test', 'cy@mail.test'] }
  const answer = refusal(422, 'send_outcome_unknown', 'Only some', refused)
  world.backend.faults.plan(SEND_ROUTE, { answer })
  const people = {
    to: ['Ada <ada@mail.test>', 'Ben <Ben@mail.test>'],
    cc: ['dan@mail.test'],
    bcc: ['cy@mail.test'],
  }
  const opId = await ops.queueSend(message('whole', { emailId: await world.upload('half'), ...people }))
  const emailId = (await untilRestored(world)) || ''
  // Ada and Dan have the message already, so the draft keeps Ben in `to` and Cy in `bcc`, and `cc`
  // becomes empty.
  const unreached = { to: ['Ben <Ben@mail.test>'], cc: [], bcc: ['cy@mail.test'] }
  expect(await storage.getEmail(emailId)).toMatchObject(unreached)
  // The row still holds the full list of recipients. Discarding it must not write that list back
  // into the draft, or Ada and Dan would get the message twice when the draft is sent.
  await ops.discardOp(opId)
  expect(await storage.getEmail(emailId)).toMatchObject(unreached)
})

test('a refused message whose draft is discarded cannot leave from the outbox any more', async () => {
  const world = await openComposer()
  const { ops, message, accountId, draftsFolder, onServer } = world
  world.backend.faults.plan(SEND_ROUTE, { answer: refusal(422, 'no_recipients') })
  const opId = await ops.queueSend(message('whole', { emailId: await world.upload('half') }))
  // Deleting the draft takes the failed send along. That is why the retry finds nothing to reset
  // and the outbox cannot bring the message back.
  await ops.deleteDraft(accountId, (await untilRestored(world)) || null, null, draftsFolder)
  expect(await ops.retryDead(opId)).toBe(false)
  await world.untilSettled()
  expect([onServer('sent'), onServer('drafts'), await world.shownDrafts()]).toEqual([[], [], []])
})

test.each([
  ['gmail', 'deleted'],
  ['outlook', 'deleted'],
  ['outlook', 'moved there'],
] as const)(
  '%s: a refused message whose draft is in the trash, %s, leaves the outbox once nobody can undo that',
  async (provider, way) => {
    const world = await openComposer(provider)
    const { ops, queue, message, accountId, draftsFolder: sourceFolder } = world
    world.backend.faults.plan(SEND_ROUTE, { answer: refusal(422, 'no_recipients') })
    const opId = await ops.queueSend(message('whole', { emailId: await world.upload('half') }))
    const emailId = (await untilRestored(world)) || ''
    const targetFolderId = world.box.folderId('trash')
    if (way === 'deleted') await ops.deleteEmail({ accountId, emailId, sourceFolder })
    else await ops.move({ accountId, emailId, sourceFolder, targetFolderId })
    await world.untilSettled()
    // Even with the draft named in the news, the failed send does not count as outdated. It has to
    // stay as long as the way into the trash can be undone.
    const news = [{ emailId }]
    expect(await queue.listOutdated(accountId, Date.now() + 1, news)).toEqual([])
    expect(await queue.getById(opId)).toMatchObject({ status: 'dead' })

    // Ages the confirmations by their whole lifetime instead of waiting for it. The sweep then
    // removes the confirmed change, and the failed send that depended on it goes too.
    world.query(`UPDATE op_queue SET confirmed_at = confirmed_at - ${CONFIRMED_TTL_MS}`)
    await ops.sweepExpiredConfirmed()
    expect(await ops.listOutbox()).toEqual([])
  },
)

test('a refused message whose draft is edited is a plain draft again, and its earlier text cannot leave', async () => {
  const world = await openComposer()
  const { ops, message, onServer } = world
  world.backend.faults.plan(SEND_ROUTE, { answer: refusal(422, 'no_recipients') })
  const opId = await ops.queueSend(message('whole', { emailId: await world.upload('half') }))
  // Saving over the restored draft ends the failed send, as the row still holds `whole`. The edit
  // then reaches the server like that of any other draft.
  await world.save('edited', { emailId: (await untilRestored(world)) || null })
  expect(await ops.retryDead(opId)).toBe(false)
  await world.untilSettled()
  expect([onServer('sent'), onServer('drafts'), await world.shownDrafts()]).toEqual([
    [],
    ['edited'],
    ['edited'],
  ])
})

test.each(['gmail', 'outlook'] as const)(
  '%s: a failed message that is tried again leaves Drafts, where it could be edited or sent a second time',
  async provider => {
    const world = await openComposer(provider)
    const { ops, shownDrafts } = world
    const refused = { answer: refusal(422, 'no_recipients') }
    world.backend.faults.plan(SEND_ROUTE, refused)
    const opId = await ops.queueSend(world.message('whole', { emailId: await world.upload('half') }))
    await untilRestored(world)
    // The second attempt is refused as well, but only after its release. In between the test can
    // look at Drafts while the retry is on its way.
    const request = world.holdRequest(SEND_ROUTE, refused)
    await ops.retryDead(opId)
    await request.arrival()
    // `retryDead` hides the draft before it resets the row, so there is no moment in which both
    // the draft and the queued message could be sent.
    expect(await shownDrafts()).toEqual([])
    request.release()
    await untilRestored(world)
    expect(await shownDrafts()).toEqual(['whole send_failed'])
  },
)

test.each(['saved earlier', 'never saved'])(
  'a refused message %s that is moved to Drafts is there on the server too',
  async state => {
    const world = await openComposer()
    const emailId = state === 'saved earlier' ? await world.upload('half') : null
    world.backend.faults.plan(SEND_ROUTE, { answer: refusal(422, 'no_recipients') })
    const opId = await world.ops.queueSend(world.message('whole', { emailId }))
    await untilRestored(world)
    // Discarding a dead send does more than remove its row: text that the server does not have yet
    // is queued as a draft save. Without that, `whole` would be a draft on this device only.
    expect(await world.ops.discardOp(opId)).toBe(true)
    await world.untilSettled()
    expect([world.onServer('drafts'), await world.shownDrafts()]).toEqual([['whole'], ['whole']])
  },
)

test('a file that only the refused draft holds goes with the message that is sent again, and the draft goes then', async () => {
  const world = await openComposer()
  const { ops, box } = world
  const file = { id: 'part', filename: 'plan.txt', mimeType: 'text/plain', size: 4 }
  // The draft is put straight onto the server, and the message names its file by id, without
  // content. The file can therefore only come from that draft, which must exist until the new
  // message has it.
  const draft = box.deliver({ folderIds: [world.draftsFolder], attachments: [file] })
  const opId = await ops.queueSend(
    world.message('whole', { ...FOREIGN_SENDER, emailId: draft.id, attachments: [file] }),
  )
  await untilRestored(world)
  await ops.recoverSendAsFailure(opId, 'resend_from_primary')
  await world.untilSettled()
  expect(box.messages.find(({ written }) => written?.html === 'whole')?.attachments).toMatchObject([
    { filename: 'plan.txt' },
  ])
  expect([box.find(draft.id), await world.shownDrafts()]).toEqual([undefined, []])
})

test('a refused reply is posted into its group instead', async () => {
  const world = await openComposer('outlook')
  // The group's thread starts with this one message, so a length of 2 at the end means that the
  // reply was posted exactly once.
  const { threadId } = world.box.deliver({ folderIds: ['group-team'] })
  const opId = await world.ops.queueSend(
    world.message('Agreed', { ...FOREIGN_SENDER, groupId: 'team', threadId }),
  )
  await untilRestored(world)
  // `from` is the account's own address, and `attemptedFromAddress` the one that was refused. The
  // entry needs both to show who tried to write as whom.
  expect(await world.ops.listOutbox()).toMatchObject([
    { status: 'dead', from: world.box.owner.address, attemptedFromAddress: FOREIGN_SENDER.fromAddress },
  ])
  await world.ops.recoverSendAsFailure(opId, 'post_to_group_conversation')
  await world.untilSettled()
  expect([world.box.thread(threadId).length, await world.shownDrafts()]).toEqual([2, []])
})

test('a refusal keeps a newer edit, and abandoning the send leaves a plain draft', async () => {
  const world = await openComposer('outlook')
  const { ops, message } = world
  const emailId = await world.upload('half')
  const request = world.holdRequest(SEND_ROUTE, { answer: refusal(422, 'no_recipients') })
  const opId = await ops.queueSend(message('whole', { emailId }))
  await request.arrival()
  // The edit is saved while the request is on its way, so it is newer than the text being sent.
  // The refusal may mark this draft as failed but must not put `whole` back over `newer`.
  await world.save('newer', { emailId })
  request.release()
  await untilRestored(world)
  expect(await world.shownDrafts()).toEqual(['newer send_failed'])
  // A recovery that is declined leaves the row in place, so the send can still be abandoned. That
  // removes only the mark and keeps the newer text.
  expect(await ops.recoverSendAsFailure(opId, 'resend_from_primary')).toBeNull()
  await ops.discardOp(opId)
  expect(await world.shownDrafts()).toEqual(['newer'])
})

// The second column is a text that someone else saves into the draft during the send, or null.
// With `office`, the server must end up with two drafts, as neither text may overwrite the other.
test.each([
  ['gmail', null, ['whole, later']],
  ['outlook', null, ['whole, later']],
  ['gmail', 'office', ['office', 'whole, later']],
  ['outlook', 'office', ['office', 'whole, later']],
] as const)(
  '%s: a refused message comes back with its last words when a sync has told of its draft, and replaces no others: %s',
  async (provider, otherText, texts) => {
    const world = await openComposer(provider)
    const { ops, box, clock, accountId } = world
    const emailId = await world.upload('half')
    const request = world.holdRequest(SEND_ROUTE, { answer: refusal(422, 'no_recipients') })
    await ops.queueSend(world.message('whole', { emailId }))
    await request.arrival()
    // The server may know the draft by another id than the one `upload` returned, so the id is
    // resolved first. `expect.fail` throws, which leaves `draft` defined from here on.
    const draft = box.find(ops.resolveEmailId(emailId)) ?? expect.fail()
    const { id: _, ...content } = draft
    if (otherText) saveDraft(box, { ...content, written: { html: otherText, text: '' } }, draft)
    // What was read before the save does not count.
    clock.advance(60_000)
    // Syncs the folder while the send is still open, so the cache hears of the server's draft
    // before the refusal brings the text back.
    await world.pull(accountId, world.draftsFolder)
    request.release()
    await untilRestored(world)
    expect(await world.shownDrafts()).toContain('whole send_failed')

    world.skipTime(60_000)
    await world.save('whole, later', { emailId })
    await world.untilSettled()
    // Sorted, because the order of the two drafts on the server does not matter here.
    expect(world.onServer('drafts').toSorted()).toEqual(texts)
  },
)

test('an interrupted send leaves the Sent copy alone that has come with the id of its draft', async () => {
  const { ops, upload, message, queue, query, storage } = await openComposer('outlook')
  const emailId = await upload('half')
  // Marks the row as running with no worker behind it, which is the state a process leaves when it
  // ends during a send.
  await queue.markRunning(await ops.queueSend(message('whole', { emailId }), held()))
  // Makes the cached draft a Sent copy under the same id, dated long after the send. Recovery must
  // not turn it into a draft again.
  query(`UPDATE emails SET is_draft = 0, date = '2100-01-01T00:00:00.000Z'`)
  await ops.recoverAfterRestart()
  expect(await storage.getEmail(emailId)).toMatchObject({ isDraft: false })
})

test.each(['start', 'new database thread'])(
  'a send that a %s finds interrupted comes back, and can be tried again',
  async event => {
    const world = await openComposer()
    const { ops } = world
    const opId = await ops.queueSend(world.message('whole'), held())
    await world.queue.markRunning(opId)
    // A start goes through `stop`, `start` and a wake-up of the accounts; a new database thread
    // only asks for the recovery. Both must give the same result.
    if (event === 'start') await ops.stop().then(world.start).then(world.wakeAll)
    else await ops.recoverAfterRestart()
    expect(await world.shownDrafts()).toEqual(['whole send_failed'])
    expect(await ops.retryDead(opId)).toBe(true)
    await world.untilSettled()
    expect([world.onServer('sent'), await world.shownDrafts()]).toEqual([['whole'], []])
  },
)

test.each(['recoverRunning', 'expireStaleQueued'])(
  'the queue also starts when a full disk refuses %s, and an interrupted send comes back once there is space',
  async refused => {
    const world = await openComposer('gmail', { delays: { storageMs: 10 } })
    const { ops, database } = world
    await world.queue.markRunning(await ops.queueSend(world.message('whole'), held()))
    await ops.stop()
    // Bound to its client, because the replacement below calls it as a plain function.
    const call = database.client.call.bind(database.client)
    let isFull = true
    // Only the one named method fails, and only while the disk counts as full. Every other call
    // reaches the database, so the start fails at exactly this step.
    database.client.call = async (store, method, args) => {
      if (isFull && method === refused)
        throw Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' })
      return call(store, method, args)
    }
    // The start must resolve although the step was refused. The text is not back yet at this
    // point.
    await world.start()
    expect(await world.shownDrafts()).toEqual([])
    // Nothing starts the queue a second time, so the refused step has to be repeated by the queue
    // itself.
    isFull = false
    await untilRestored(world)
    expect(await world.shownDrafts()).toEqual(['whole send_failed'])
  },
)

test('a send that has waited for more than a day gives its text back at the start, and the user is told', async () => {
  const world = await openComposer()
  const { ops, query } = world
  await ops.queueSend(world.message('whole', { emailId: await world.upload('half') }), held())
  await ops.stop()
  // The next statement moves the send 25 hours back. The draft's date has to be older still, or
  // `half` would look like an edit made after the send and would be kept.
  query(`UPDATE emails SET date = '2020-01-01T00:00:00.000Z'`)
  query('UPDATE op_queue SET created_at = created_at - ?', 25 * 3_600_000)
  await world.start()
  expect(await world.shownDrafts()).toEqual(['whole send_failed'])
  // The send expired without any answer from the server, so there is no code to tell.
  const unsent = { subject: 'Written by a test', code: undefined }
  expect(world.heard.failures).toMatchObject([{ accountId: world.accountId, sendFailures: [unsent] }])
})

test('the user is told once, at the start, which changes have waited for more than a day, and their to-dos open again', async () => {
  const { ops, queue, query, heard, accountId, start, bridge } = await openComposer()
  const reopened: string[] = []
  bridge.onTodoChangeRefused = todoId => void reopened.push(todoId)
  const waiting = { accountId, ...held() }
  await queue.enqueue(change('archive', {}, { ...waiting, emailId: 'm1', todoId: 'todo' }))
  const thread = { ...waiting, emailId: null, threadId: 't' }
  await queue.enqueue(change('thread-archive', { threadId: 't' }, thread))
  // Ages the two rows that exist so far by 25 hours, one more than the limit of a day. The row for
  // `m2` is added afterwards and stays young, so it must not be reported.
  query('UPDATE op_queue SET created_at = created_at - ?', 25 * 3_600_000)
  await queue.enqueue(change('archive', {}, { ...waiting, emailId: 'm2' }))
  // The second round must add nothing: what was told at the first start is not told again.
  for (let n = 0; n < 2; n++) {
    await ops.stop()
    await start()
  }
  // The archived message and the archived thread are counted as one kind of change, hence a count
  // of 2. Only the first of them has a to-do to open again.
  const groups = [{ opType: 'archive', errorClass: 'reject', count: 2 }]
  expect([heard.failures, reopened]).toEqual([[{ accountId, groups, sendFailures: [] }], ['todo']])
})

test.each([
  ['loses its connection', 'saved earlier', { drop: 'before-effect' }, 'send_outcome_unknown'],
  ['loses its connection', 'never saved', { drop: 'before-effect' }, 'send_outcome_unknown'],
  ['is refused', 'saved earlier', { answer: refusal(422, 'no_recipients') }, 'no_recipients'],
] as const)(
  'a send that %s while the application quits, %s, gives its text back and is told once at the next start',
  async (_, state, fault, code) => {
    const world = await openComposer()
    const { ops } = world
    const emailId = state === 'saved earlier' ? await world.upload('half') : null
    const request = world.holdRequest(SEND_ROUTE, fault)
    await ops.queueSend(world.message('whole', { emailId }))
    await request.arrival()
    // Not awaited yet, because stopping may wait for the request that is still held. The release
    // has to come in between.
    const stopping = ops.stop()
    request.release()
    await stopping
    expect(await world.shownDrafts()).toEqual([])
    // Forgets the failures that the closing window was told.
    world.heard.failures.length = 0
    await world.start()
    expect(await world.shownDrafts()).toEqual(['whole send_failed'])
    // Wipes the mark of the failure. If the next start handled the same send again, the mark would
    // be back and the failure would be told a second time.
    world.query(`UPDATE emails SET draft_state = NULL`)
    await ops.stop()
    await world.start()
    expect(await world.shownDrafts()).toEqual(['whole'])
    // The lists must be equally long to match, so this also proves that two starts have told of
    // the failure once.
    expect(world.heard.failures).toMatchObject([{ sendFailures: [{ code }] }])
  },
)

test('a failed send makes one draft, also when the process has ended before its row knew the draft', async () => {
  const { ops, message, queue, query, shownDrafts } = await openComposer()
  const opId = await ops.queueSend(message('whole'), held())
  await queue.markRunning(opId)
  await ops.recoverAfterRestart()
  // Makes the row forget the draft that the recovery has just made, as if the process had ended
  // between the two writes. `abandonSend` then has to find that draft again instead of adding a
  // second one.
  query('UPDATE op_queue SET email_id = NULL')
  await ops.discardOp(opId)
  expect(await shownDrafts()).toEqual(['whole'])
})

test('a failed send is not repeated by hand once its sent copy has come', async () => {
  const { ops, upload, message, queue, bridge, onServer, untilSettled } = await openComposer('outlook')
  const opId = await ops.queueSend(message('whole', { emailId: await upload('half') }), held())
  await queue.markRunning(opId)
  await ops.recoverAfterRestart()
  // From here on the cache says that the Sent copy has come. The retry still resets the row, but
  // the row ends as confirmed and no request reaches the server.
  bridge.isSendConfirmed = async () => true
  await ops.retryDead(opId)
  await untilSettled()
  expect([(await queue.getById(opId))?.status, onServer('sent')]).toEqual(['confirmed', []])
})

test.each([
  ['never saved', ['whole']],
  ['saved earlier', ['whole']],
  ['deleted since', []],
  ['gone with its mailbox', ['whole']],
])(
  'an expired send that is discarded gives its text back, unless its draft was deleted: %s',
  async (state, drafts) => {
    const { ops, upload, message, queue, bridge, accountId, shownDrafts, storage } = await openComposer()
    const emailId = state === 'never saved' ? null : await upload('half')
    const opId = await ops.queueSend(message('whole', { emailId }), held())
    // Expires the row by passing a time 25 hours ahead, so no stored date has to change.
    await queue.expireStaleQueued(Date.now() + 25 * 3_600_000)
    if (emailId && state === 'deleted since') await bridge.removeDraft(emailId, accountId)
    // The draft goes with the data of its account, but nobody chose to delete it. The row still
    // has the text, so a new draft is made from it, unlike in the case `deleted since`.
    if (state === 'gone with its mailbox') {
      await ops.disconnectAccount(accountId)
      await storage.deleteAccount(accountId)
    }
    expect(await ops.discardOp(opId)).toBe(true)
    expect(await shownDrafts()).toEqual(drafts)
  },
)

test('a send stays in the queue when its draft cannot be stored', async () => {
  const { ops, message, query } = await openComposer()
  const opId = await ops.queueSend(message('whole'), held())
  // Lets every insert into the queue fail, and with it the draft save that should replace the
  // send. Removing the one and adding the other must succeed together or not at all, or the text
  // would be lost.
  query(`CREATE TRIGGER disk_full BEFORE INSERT ON op_queue BEGIN SELECT raise(ABORT, 'disk full'); END`)
  await expect(ops.discardHeldSend(opId)).rejects.toThrow('disk full')
  expect(await ops.listOutbox()).toMatchObject([{ id: opId, status: 'queued' }])
})

test('an account that is removed while its send is prepared gets no row', async () => {
  const { ops, message, bridge, cache, accountId } = await openComposer()
  // Removes the account in the middle of `queueSend`, at the moment it reads the unsaved versions.
  // The check must therefore come after this read, or a row without an account would be left
  // behind.
  bridge.readUnsavedVersions = async () => {
    cache.invalidateAccount(accountId)
    return null
  }
  await expect(ops.queueSend(message('whole', { emailId: 'draft' }))).rejects.toThrow('lease expired')
  expect(await ops.listOutbox()).toEqual([])
})

test('unknown operations and damaged rows get a clear answer', async () => {
  const { ops, message, enqueue, accountId, query, shownDrafts } = await openComposer()
  // A change that is no send, in an account that does not exist. It shows that the calls for sends
  // refuse other operations and that the list copes with an unknown account.
  const star = await enqueue(change('star', { isStarred: true }, { accountId: 'gone', ...held() }))
  const damaged = await ops.queueSend(message('whole'), held())
  // A lone brace is not valid JSON, so no text can be read from this row.
  query(`UPDATE op_queue SET payload_json = '{' WHERE id = ?`, damaged)
  const answers = (opId: string) =>
    Promise.all([
      ops.discardHeldSend(opId),
      ops.retryDead(opId),
      ops.recoverSendAsFailure(opId, 'resend_from_primary'),
    ])
  expect([await answers('unknown'), await answers(star)]).toEqual([
    [false, false, null],
    [false, false, null],
  ])
  expect(await ops.listOutbox()).toMatchObject([
    { id: star, accountEmail: '', coalesceKey: 'star|1' },
    { id: damaged },
  ])
  // The filter leaves out the row of the other account. The damaged send stays listed, but without
  // a subject.
  expect((await ops.listOutbox(accountId)).map(({ subject }) => subject)).toEqual([undefined])
  // The calls run one after the other: the first removes the damaged row, the second finds none,
  // and no draft appears because there is no text to keep.
  expect([await ops.discardOp(damaged), await ops.discardOp(damaged), await shownDrafts()]).toEqual([
    true,
    false,
    [],
  ])
})
