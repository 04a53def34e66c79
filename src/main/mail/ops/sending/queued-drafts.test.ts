/*
 * Runs the draft queue against a simulated mail server and checks that one draft stays one draft
 * through retries, lost answers, changes of id and other devices. A composer saves a text, which
 * goes into the cache and a queue row, and a worker then uploads it. `save` returns while the
 * upload may still be open, whereas after `upload` the tests look at the server at once. Most
 * tests stop the worker, hold a request or plan a fault, let a newer save, a send or a discard
 * arrive in that gap, and then let everything settle. At the end they compare the server's folders
 * with the drafts that the cache shows.
 */
import { expect, test, vi } from 'vitest'
import { refusal } from '#local-backend/answers.ts'
import { findDraft, saveDraft } from '#local-backend/mail/sending/drafts.ts'
import type { DraftSyncState } from '#shared/types/op-queue.ts'
import { openComposer, SAVE_ROUTE } from '#tests/support/queue/open-composer.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { EmailIdAliases } from './email-id-aliases.ts'

const LIST_ROUTE = 'POST /api/vu-zodar/mailbox/emails/sync'
const DELETE_ROUTE = 'POST /api/vu-zodar/emails/draft/delete'

test.each(['gmail', 'outlook'] as const)(
  'a draft stays one draft under any of its ids: %s',
  async provider => {
    const states: DraftSyncState['state'][] = []
    const {
      ops,
      message,
      save,
      upload,
      onServer,
      shownDrafts,
      accountId,
      draftsFolder,
      untilSettled,
      storage,
    } = await openComposer(provider, { onDraftSyncState: ({ state }) => states.push(state) })
    const emailId = await save('one')
    await untilSettled()
    await upload('two', { emailId })
    const presentId = await upload('three', { emailId })
    expect([onServer('drafts'), await shownDrafts()]).toEqual([['three'], ['three']])
    // Only the first save is looked at, because the two uploads after it add states of their own.
    expect(states.slice(0, 3)).toEqual(['queued', 'running', 'saved'])

    // Without its fiber the account uploads nothing, so the save of 'four' stays in the queue for
    // the calls below.
    await ops.removeFiber(accountId)
    // The caller still passes the first id. The turn resolves it to the present one, and because
    // that is no longer an id made on this device, `buildDraftSave` does not mark the save as
    // provisional.
    expect(await ops.queueDraftUpsert(message('four', { emailId }))).toEqual({
      emailId: presentId,
      provisional: false,
    })
    const draftId = (await storage.getEmail(presentId))?.draftId
    expect(await ops.prepareDirectDispatch(emailId, accountId)).toEqual({ emailId: presentId, draftId })
    // The save of 'four' was waiting until now, so 0 means that `prepareDirectDispatch` has left
    // no save behind that could bring the draft back after the send.
    expect(await ops.cancelQueuedDraftUpserts(emailId, accountId)).toBe(0)

    // The discard also gets the first id, and no draft id. The cache has to drop the draft at
    // once, while the server keeps it until the fiber runs again.
    await ops.deleteDraft(accountId, emailId, null, draftsFolder)
    expect(await shownDrafts()).toEqual([])
    ops.ensureFiberFor(accountId, '')
    await untilSettled()
    expect(onServer('drafts')).toEqual([])
  },
)

// When another device has written, both texts must survive, so the waiting save ends up in a
// second draft. When the server's text is the one that this device saved earlier, it counts as its
// own and is replaced, which leaves one draft.
test.each([
  ['gmail', 'another device has written', ['office', 'laptop, online']],
  ['outlook', 'another device has written', ['office', 'laptop, online']],
  ['gmail', 'an earlier save has arrived unanswered', ['laptop, online']],
  ['outlook', 'an earlier save has arrived unanswered', ['laptop, online']],
  ['outlook', 'nothing has happened', ['laptop, online']],
] as const)(
  'a save that has waited for the network replaces no words of another device: %s, %s',
  async (provider, event, texts) => {
    // The next attempt is due at once also by the real clock, which the queue's store uses.
    const { ops, upload, save, box, backend, accountId, onServer, skipTime, untilSettled } =
      await openComposer(provider, { delays: { networkMs: () => -60_000 } })
    const file = { filename: 'plan.txt', mimeType: 'text/plain', size: 4 }
    const origin = box.deliver({ attachments: [{ ...file, id: 'part' }] })
    // The file is copied out of another message, so the composer names its origin and has no id
    // for it in the draft.
    const attachments = [{ ...file, originMessageId: origin.id, originAttachmentId: 'part' }]
    const emailId = await upload('<p>both</p>', { attachments })
    await ops.removeFiber(accountId)
    // This save waits, as the account has no fiber. It names no files, and the draft on the server
    // must keep its file all the same.
    await save('laptop', { emailId, attachments: undefined })
    const { id: _, ...draft } = box.find(emailId) ?? expect.fail()
    // 'laptop' is the text of the save that waits, so writing it straight to the server looks as
    // if that save had arrived without an answer.
    const written = { html: event === 'another device has written' ? 'office' : 'laptop', text: '' }
    if (event !== 'nothing has happened') saveDraft(box, { ...draft, written }, box.find(emailId))
    await save('laptop, online', { emailId, attachments: undefined })
    backend.faults.plan(SAVE_ROUTE, {})
    backend.faults.plan(SAVE_ROUTE, { drop: 'before-effect' })
    skipTime(60_000)
    await untilSettled()
    expect(onServer('drafts').toSorted()).toEqual(texts.toSorted())
    const drafts = box.messages.filter(({ written }) => texts.some(text => text === written?.html))
    // Every draft that is left must have its one file, also a second draft made for the waiting
    // text: with 'office' there are two drafts and [1, 1] is expected, otherwise [1].
    expect(drafts.map(({ attachments }) => attachments.length)).toEqual(texts.map(() => 1))
  },
)

// A discard may delete only what this device has seen. The same words do not protect the draft,
// nor does a server that rewrites them in its own way, but words of another device do.
test.each([
  ['gmail', 'laptop', []],
  ['gmail', 'laptop, as its server writes it', []],
  ['gmail', 'office', ['office']],
  ['outlook', 'laptop', []],
  ['outlook', 'office', ['office']],
] as const)(
  'a discard that has waited for the network leaves a draft in which another device has written: %s, %s',
  async (provider, html, texts) => {
    const world = await openComposer(provider)
    const { ops, upload, box, accountId, draftsFolder, onServer, shownDrafts, skipTime } = world
    const emailId = await upload('laptop')
    await ops.removeFiber(accountId)
    await ops.deleteDraft(accountId, emailId, null, draftsFolder)
    // The cache hides the draft before the server knows of the discard, so in the 'office' rows
    // the draft has to come back later.
    expect(await shownDrafts()).toEqual([])
    const { id, ...draft } = box.find(emailId) ?? expect.fail()
    const written = { html, text: '' }
    // Delivering under the same id changes the text without a new save of the draft. The other
    // rows go through `saveDraft`, as a save by another device does.
    if (html.endsWith('writes it')) box.deliver({ id, ...draft, written })
    else saveDraft(box, { ...draft, written }, box.find(emailId))
    skipTime(60_000)
    ops.ensureFiberFor(accountId, '')
    await world.untilSettled()
    // The cache may show the surviving draft only some time after the queue has settled, hence the
    // polling.
    await expect.poll(shownDrafts).toEqual(texts)
    expect(onServer('drafts')).toEqual(texts)
  },
)

test.each([
  ['gmail', 'written on'],
  ['gmail', 'sent'],
  ['gmail', 'discarded'],
  ['outlook', 'written on'],
  ['outlook', 'discarded'],
] as const)(
  'a draft that another device has deleted is made anew once: %s, and %s during that save',
  async (provider, end) => {
    const { ops, upload, save, message, box, accountId, draftsFolder, onServer, ...world } =
      await openComposer(provider)
    const emailId = await upload('one')
    const draftId = (await world.storage.getEmail(emailId))?.draftId ?? null
    // From here on the known ids lead to nothing on the server, so the save of 'two' has to create
    // a new draft.
    box.remove(emailId)
    const held = world.holdRequest(SAVE_ROUTE)
    await save('two', { emailId, draftId })
    await held.arrival()
    // Only the function chosen by `end` is called. Its promise is not awaited yet, because it can
    // depend on the upload that is still held, and awaiting it before the release could block the
    // test.
    const last = {
      'written on': () => save('three', { emailId, draftId }),
      sent: () => ops.queueSend(message('three', { emailId, draftId, to: ['ada@post.example'] })),
      discarded: () => ops.deleteDraft(accountId, emailId, draftId, draftsFolder),
    }[end]()
    held.release()
    await last
    await world.untilSettled()
    // The draft made by the held save must be the one that the last step continues, sends or
    // deletes. Otherwise 'two' would be left over next to 'three', or alone after a send or a
    // discard.
    expect(onServer('drafts')).toEqual(end === 'written on' ? ['three'] : [])
  },
)

test('a draft that went into the trash with its Gmail conversation leaves no older text there once it is saved again', async () => {
  const { ops, upload, box, accountId, untilSettled, ...world } = await openComposer()
  // Searches the whole mailbox and not just the drafts, so that an older copy left in the trash is
  // found too.
  const listTexts = () =>
    box.messages.flatMap(({ written }) => (/^(older|newer)$/.test(written?.html ?? '') ? written?.html : []))
  const emailId = await upload('older')
  const { threadId } = box.find(emailId) ?? expect.fail()
  const draftId = (await world.storage.getEmail(emailId))?.draftId
  await ops.threadTrash({ accountId, threadId, sourceFolder: 'INBOX' })
  await untilSettled()
  expect(box.find(emailId)?.folderIds).toEqual(['TRASH'])
  await upload('newer', { emailId, draftId })
  expect([listTexts(), world.onServer('drafts')]).toEqual([['newer'], ['newer']])
})

test('a draft whose upload fails counts as saved on this device until the next attempt', async () => {
  const states: DraftSyncState['state'][] = []
  const { upload, backend } = await openComposer('gmail', {
    onDraftSyncState: ({ state }) => states.push(state),
  })
  backend.faults.plan(SAVE_ROUTE, { drop: 'before-effect' })
  await upload('one')
  // The second 'queued' is the failed attempt going back to wait. The listener hears of no
  // failure, since the text is stored on this device and is tried again.
  expect(states).toEqual(['queued', 'running', 'queued', 'running', 'saved'])
})

test('what is written during an upload that fails hurries no busy server', async () => {
  const { ops, upload, message, ...world } = await openComposer('gmail', {
    delays: { networkMs: () => 60_000 },
  })
  const emailId = await upload('one')
  // The request is held first and fails only on its release, so 'three' can be written while the
  // upload of 'two' is still running.
  const request = world.holdRequest(SAVE_ROUTE, { drop: 'before-effect' })
  await world.save('two', { emailId })
  await request.arrival()
  const data = message('three', { emailId })
  const save = ops.takeDraftTurn(emailId, turn => ops.queueDraftUpsert(data, turn), {
    intent: { kind: 'write', data },
  })
  const listWaiting = async () =>
    (await world.queue.listOutbox()).filter(({ payloadJson }) => payloadJson.includes('three'))
  // The text must be in a queue row before its turn has come, as the upload of 'two' is still
  // open. If the process ended now, 'three' would not be lost.
  await waitFor('the waiting text', async () => (await listWaiting()).length > 0)
  request.release()
  await save
  // The retry time is still set, although a newer text has joined the queue. Clearing it would
  // send a request to a struggling server with each pause in typing.
  expect(await listWaiting()).toMatchObject([{ status: 'queued', nextRetryAt: expect.any(Number) }])
  expect(world.onServer('drafts')).toEqual(['one'])
})

test('a draft takes no more room with each upload of the same text that is not answered', async () => {
  const { ops, save, message, queue, backend, holdRequest } = await openComposer()
  // Five attempts are dropped and the sixth is held, so the same text has gone out six times
  // without an answer when the newer one is stored.
  backend.faults.plan(SAVE_ROUTE, { drop: 'before-effect' }, 5)
  const request = holdRequest(SAVE_ROUTE)
  const emailId = await save('same words')
  await backend.requests.waitFor(SAVE_ROUTE, 6)
  // Does not wait for the held upload, unlike a save that takes its turn.
  await ops.storeDraftSaveNow(message('newer', { emailId }))
  const [stored] = await queue.listOutbox()
  // `buildDraftSave` adds what is unanswered to the new text. 'same words' must therefore be
  // there, but once and not once per attempt, or the row would grow for as long as the network is
  // down.
  expect(stored?.payloadJson.match(/same words/g)).toHaveLength(1)
  request.release()
})

test('the answer to a save comes with the files of that save, and a cache that fails makes no second draft', async () => {
  const { upload, bridge, onServer, box, backend } = await openComposer()
  // Both cache writes fail, the one before the upload and the one after the answer. Neither may
  // count as a failed upload, because another attempt could create a second draft.
  bridge.applyLocalDraftWrite = () => Promise.reject(new Error('disk full'))
  const applied = vi.spyOn(bridge, 'applyDraftUpsertResult').mockRejectedValue(new Error('disk full'))
  const file = { filename: 'plan.txt', mimeType: 'text/plain', size: 4 }
  const origin = box.deliver({ attachments: [{ ...file, id: 'part' }] })
  const forwarded = { ...file, clientId: 'chip', originMessageId: origin.id, originAttachmentId: 'part' }
  await upload('one', {
    attachments: [forwarded, { ...file, status: 'uploading' }],
    forwardFromMessageId: origin.id,
  })
  // The first four arguments are skipped. The last one lists the files that this save contained,
  // so the file that was still uploading is missing and only 'chip' can be matched with a stored
  // file.
  expect(applied.mock.calls.map(call => call.slice(4))).toMatchObject([
    [[file], true, true, [{ clientId: 'chip', filename: 'plan.txt', size: 4, contentId: null }]],
  ])
  expect([onServer('drafts'), backend.requests.to(SAVE_ROUTE).length]).toEqual([['one'], 1])
})

test('a file that only its Gmail draft has stays there when the answer to a save was lost', async () => {
  const { upload, box, backend } = await openComposer()
  const file = { filename: 'plan.txt', mimeType: 'text/plain', size: 4 }
  const origin = box.deliver({ attachments: [{ ...file, id: 'part' }] })
  const emailId = await upload('one', {
    attachments: [{ ...file, originMessageId: origin.id, originAttachmentId: 'part' }],
  })
  const id = box.find(emailId)?.attachments[0]?.id ?? expect.fail()
  // The server carries out the save and only the answer is lost. Gmail gives the files new ids
  // with each save, so the next attempt names the file by an id that is already outdated.
  backend.faults.plan(SAVE_ROUTE, { drop: 'after-effect' })
  const presentId = await upload('two', { emailId, attachments: [{ ...file, id }] })
  expect(box.find(presentId)).toMatchObject({ written: { html: 'two' }, attachments: [file] })
})

// Both files are called plan.txt, so only the size can tell them apart once their ids have
// changed. With sizes 9 and 4 the removed file is recognised and [4] remains. With 4 and 4 it is
// not, and both are kept rather than losing the wrong one.
test.each([
  ['another size', 9, [4]],
  ['the same size', 4, [4, 4]],
])(
  'a file that was removed from a Gmail draft takes the place of no namesake after another device has saved it: %s',
  async (_, removedSize, kept) => {
    const { upload, box } = await openComposer()
    const file = { filename: 'plan.txt', mimeType: 'text/plain', size: 4 }
    const files = [
      { ...file, size: removedSize, id: 'removed' },
      { ...file, id: 'kept' },
    ]
    const origin = box.deliver({ attachments: files })
    const emailId = await upload('one', {
      attachments: files.map(({ id, ...copy }) => ({
        ...copy,
        originMessageId: origin.id,
        originAttachmentId: id,
      })),
    })
    const { id: _former, ...content } = box.find(emailId) ?? expect.fail()
    // Stands for the save by another device. `content` was read before it, so the id taken from it
    // below is the former one.
    const present = saveDraft(box, content, box.find(emailId))
    await upload('two', { emailId, attachments: [{ ...file, id: content.attachments[1]?.id ?? null }] })
    const sizes = findDraft(box, present.draft?.id)?.attachments.map(({ size }) => size)
    expect(sizes).toEqual(kept)
  },
)

test.each([
  ['a newer save', 'fails', ['newer'], []],
  ['a newer save', 'succeeds', ['newer'], []],
  ['a send', 'fails', [], ['sent']],
  ['a send', 'succeeds', [], ['sent']],
  ['a discard', 'fails', [], []],
  ['a discard', 'succeeds', [], []],
] as const)('%s waits for a first save that then %s', async (next, outcome, drafts, sent) => {
  // The long backoff keeps the retry after a 502 from running before the waiting step has had its
  // turn.
  const world = await openComposer('gmail', { delays: { backoffMs: () => 60_000 } })
  const { ops, save, message, accountId, onServer } = world
  const request = world.holdRequest(SAVE_ROUTE, outcome === 'fails' ? { answer: { status: 502 } } : {})
  const emailId = await save('older')
  await request.arrival()
  const waiter = {
    'a newer save': () => save('newer', { emailId }),
    'a send': () => ops.queueSend(message('sent', { emailId })),
    'a discard': () => ops.deleteDraft(accountId, emailId, null, world.draftsFolder),
  }[next]()
  request.release()
  await waiter
  // A failed save may rest in the queue with a retry time, so waiting for all rows to be confirmed
  // could take a minute.
  await waitFor('all but a retry to end', async () =>
    (await world.queue.listOutbox()).every(
      ({ status, nextRetryAt }) => status === 'confirmed' || (status === 'queued' && nextRetryAt),
    ),
  )
  // Makes a remaining retry due at once, to show that it brings back neither 'older' nor a draft
  // that was sent or discarded.
  world.query('UPDATE op_queue SET next_retry_at = NULL')
  world.wakeAll()
  await world.untilSettled()
  expect([onServer('drafts'), onServer('sent'), await world.shownDrafts()]).toEqual([drafts, sent, drafts])
})

test.each([
  ['gmail', 'another attempt', ['first', 'older'], []],
  ['outlook', 'a newer save', ['first', 'newer'], []],
  ['gmail', 'a send', ['first'], ['sent']],
  ['outlook', 'a discard', ['first'], []],
  ['gmail', 'a restart', ['first', 'older'], []],
  ['gmail', 'a newer save after a restart', ['first', 'newer'], []],
] as const)(
  '%s: %s uses the draft that was created by a save whose answer was lost',
  async (provider, next, drafts, sent) => {
    const world = await openComposer(provider, { delays: { networkMs: () => 60_000 } })
    const { ops, save, message, accountId, onServer, backend } = world
    const hasFailed = async () => (await world.queue.listOutbox()).some(({ lastError }) => lastError)
    // These drafts are equal but for their text, and as new.
    await world.upload('first')
    // An attempt that the server has not carried out comes before this save.
    backend.faults.plan(SAVE_ROUTE, { drop: 'before-effect' })
    const emailId = await save('oldest')
    await waitFor('the first failure', hasFailed)
    backend.faults.plan(SAVE_ROUTE, { drop: 'after-effect' })
    // Clearing the error as well lets the next `hasFailed` wait for the second failure and not see
    // the first one again.
    world.query('UPDATE op_queue SET next_retry_at = NULL, last_error = NULL')
    await save('older', { emailId })
    await waitFor('the lost answer', hasFailed)
    // The row 'a newer save after a restart' matches both this condition and the next one, so it
    // restarts and then saves.
    if (next.endsWith('a restart')) {
      await ops.stop()
      await world.start()
    }
    if (next.startsWith('a newer save')) await save('newer', { emailId })
    if (next === 'a send') await ops.queueSend(message('sent', { emailId }))
    if (next === 'a discard') await ops.deleteDraft(accountId, emailId, null, world.draftsFolder)
    world.query('UPDATE op_queue SET next_retry_at = NULL')
    world.wakeAll()
    await world.untilSettled()
    // 'first' must be untouched in each case, and a second copy of the other draft would show as a
    // further entry. Sorting makes the server's order irrelevant.
    expect([onServer('drafts').toSorted(), onServer('sent')]).toEqual([drafts, sent])
  },
)

test.each([
  ['another attempt', 'drafts', ['text']],
  ['a discard', 'drafts', []],
  ['a send', 'sent', ['text']],
] as const)(
  '%s after a lost answer copes with a server that is too busy to list its drafts',
  async (next, folder, expected) => {
    const world = await openComposer('gmail', { delays: { networkMs: () => 60_000 } })
    const { ops, save, message, accountId, onServer, backend } = world
    backend.faults.plan(SAVE_ROUTE, { drop: 'after-effect' })
    const emailId = await save('text')
    await waitFor('the lost answer', async () =>
      (await world.queue.listOutbox()).some(({ lastError }) => lastError),
    )
    // The draft exists on the server, but this device never learned its id. The refusal hits the
    // listing that could find it, and the operation must neither give up nor create another draft.
    backend.faults.plan(LIST_ROUTE, { answer: refusal(503, 'busy') })
    if (next === 'a discard') await ops.deleteDraft(accountId, emailId, null, world.draftsFolder)
    if (next === 'a send') await ops.queueSend(message('text', { emailId }))
    world.query('UPDATE op_queue SET next_retry_at = NULL')
    world.wakeAll()
    await world.untilSettled()
    expect(onServer(folder)).toEqual(expected)
  },
)

test('a save that the worker claims in the middle of a send is not uploaded', async () => {
  const { ops, save, message, accountId, bridge, ...world } = await openComposer()
  await ops.removeFiber(accountId)
  const emailId = await save('older')
  const writing = Promise.withResolvers<void>()
  // `storeSave` writes the cache before the queue, so while this promise is open 'newer' has no
  // row yet and the worker can only claim 'older'.
  bridge.applyLocalDraftWrite = () => writing.promise
  const waiters = [save('newer', { emailId }), ops.queueSend(message('sent', { emailId }))]
  world.wakeAll()
  await world.untilCount('running', 1)
  writing.resolve()
  await Promise.all(waiters)
  await world.untilSettled()
  expect([world.onServer('drafts'), world.onServer('sent'), await world.shownDrafts()]).toEqual([
    [],
    ['sent'],
    [],
  ])
  // Comparing the bodies and not just their number shows in a failure which text was uploaded.
  expect(world.backend.requests.to(SAVE_ROUTE).map(request => request.json())).toEqual([])
})

test.each(['still waits', 'was refused'])(
  'a draft whose first save %s is discarded without a request',
  async state => {
    const { ops, save, accountId, backend, storage, ...world } = await openComposer()
    if (state === 'still waits') await ops.removeFiber(accountId)
    else backend.faults.plan(SAVE_ROUTE, { answer: refusal(422, 'invalid') })
    const emailId = await save('one')
    if (state === 'still waits') await save('two', { emailId })
    else await world.untilSettled()
    expect(await world.shownDrafts()).toHaveLength(1)

    // No server has the draft, so `deleteDraft` can take its early return, which removes the queue
    // rows and the cached draft and queues no deletion.
    await ops.deleteDraft(accountId, emailId, null, world.draftsFolder)
    expect(await world.shownDrafts()).toEqual([])
    await world.untilSettled()
    // The restart shows that nothing stored on this device brings the draft back.
    await ops.stop()
    await world.start()
    expect([await storage.getEmail(emailId), await storage.getPendingDraft(emailId)]).toEqual([null, null])
    expect([world.onServer('drafts'), backend.requests.to(DELETE_ROUTE)]).toEqual([[], []])
  },
)

test('an account that is removed during an upload gets no late write, and the waiting save fails', async () => {
  const { save, accountId, cache, bridge, holdRequest, untilSettled, shownDrafts } = await openComposer()
  const applied = vi.spyOn(bridge, 'applyDraftUpsertResult')
  const request = holdRequest(SAVE_ROUTE)
  const emailId = await save('older')
  await request.arrival()
  const waiter = save('newer', { emailId })
  // `queueDraftUpsert` took its lease before it began to wait. The lease is void from now on, so
  // `storeSave` throws when the turn comes, before 'newer' reaches the cache or the queue.
  cache.invalidateAccount(accountId)
  request.release()
  await expect(waiter).rejects.toThrow('Account cache lease expired')
  await untilSettled()
  expect([applied.mock.calls, await shownDrafts()]).toEqual([[], ['older']])
})

test('an alias lasts a day, the oldest of too many give way, and none runs in a circle', () => {
  let now = 0
  const aliases = new EmailIdAliases({ now: () => now })
  aliases.record('yesterday', 'real')
  // One millisecond more than a day, so the first alias has expired and 'yesterday' resolves to
  // itself.
  now += 24 * 3_600_000 + 1
  aliases.record('a', 'b')
  // Would close a circle with the line before. The later record wins, so both ids resolve to 'a'.
  aliases.record('b', 'a')
  expect(['yesterday', 'a', 'b'].map(id => aliases.resolve(id))).toEqual(['yesterday', 'a', 'a'])
  for (let n = 0; n < 500; n++) aliases.record(`id${n}`, `id${n + 1}`)
  // The 500 newer aliases have pushed out the one of 'b', while 'id0', the oldest of them, still
  // leads to the end of the chain.
  expect(['b', 'id0'].map(id => aliases.resolve(id))).toEqual(['b', 'id500'])
})
