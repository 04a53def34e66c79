/*
 * Sends and saves messages through the handlers of the agent's card, against a local backend with
 * Gmail, Outlook and IMAP accounts. The same mailbox also has the ordinary composer, whose saves
 * and sends go through a queue, so both can work on one draft at once. Most tests upload a draft,
 * plan a fault or hold an answer at the backend, act through the card and then compare the server,
 * the folders on the device and the queue. They guard two things above all: a message must not go
 * out twice, and an old text or a sent draft must not come back.
 */
import { expect, test, vi } from 'vitest'
import { json, ok, refusal } from '#local-backend/answers.ts'
import { storeAsFile } from '#local-backend/mail/files.ts'
import { imapAccounts } from '#local-backend/mail/imap/imap-accounts.ts'
import { saveDraft } from '#local-backend/mail/sending/drafts.ts'
import { attachedFile } from '#local-backend/sample/sample-files.ts'
import { agentMailOperations } from '#main/agent/agent-mail.ts'
import type { HomeContext } from '#main/agent/home/home-context.ts'
import { createHomeRequests } from '#main/agent/home/home-requests.ts'
import { removeAccount } from '#main/mail/mailbox/accounts/remove-account.ts'
import { imapMessageIdForIntent } from '#shared/mail/message-ids.ts'
import { recordOf } from '#shared/outside-values.ts'
import type { VedovudDraftParams } from '#shared/types/agent-mail.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { dataOf } from '#tests/support/data-of.ts'
import { openSending, type Sending, WINDOW } from '#tests/support/mailbox/open-sending.ts'
import { SAVE_ROUTE, SEND_ROUTE } from '#tests/support/queue/open-composer.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { agentMailHandlers } from './mail-handlers.ts'

/**
 * Shown when the message may have gone out although no clear confirmation came. The user has to
 * look before sending again, since a blind retry could deliver it twice.
 */
const UNCERTAIN = 'The delivery result is uncertain. Check Sent before trying again.'
/**
 * Shown when some recipients were refused and others may have the message already.
 */
const PARTIAL = 'The SMTP provider accepted only part of this send. Check Sent before trying again.'

const addAgent = (world: Sending) => {
  const { mailbox, accountId, service } = world
  const nativeAgentHomeService = agentMailOperations({ requests: createHomeRequests(world) } as HomeContext)
  // These are the card's handlers. The handlers in the returned object are still those of the
  // world, which act for the composer.
  const handlers = agentMailHandlers({ nativeAgentHomeService, mailService: service })
  const email = mailbox.accounts.get(accountId)?.email ?? ''
  // The defaults make "Final" the mark of the card's text. Where another subject appears, the
  // composer or an explicit parameter has set it.
  const complete = (params: Partial<VedovudDraftParams>): VedovudDraftParams => ({
    email,
    accountId,
    to: ['bo@mail.example'],
    subject: 'Final',
    body: '<p>Final</p>',
    contentType: 'html',
    ...params,
  })
  return {
    ...world,
    email,
    complete,
    // Returns the envelope as it is, so that a test can look at a failure. saveDraft unwraps it
    // instead and rejects on failure.
    send: (params: Partial<VedovudDraftParams>) => handlers.vedovudSend(WINDOW, complete(params)),
    saveDraft: (params: Partial<VedovudDraftParams>) =>
      dataOf(handlers.vedovudDraftUpsert(WINDOW, complete(params))),
  }
}

/** Opens an IMAP account with a draft whose last save is still waiting. */
const openWaitingSave = async () => {
  const world = addAgent(await openSending('imap'))
  const emailId = await world.upload('Uploaded')
  // Offline, the composer's save cannot reach the server and stays in the queue.
  const goOnline = world.goOffline()
  await world.save('Final', emailId)
  const waiting = (await world.outbox()).filter(({ status }) => status === 'queued')
  // The save is put off by 3,600,000 milliseconds, an hour. It therefore does not run by itself
  // once the connection is back, and whatever happens to it is the work of the send.
  for (const { id } of waiting)
    await world.stores().opQueueStorage.reschedule(id, Date.now() + 3_600_000, 0, null, false)
  goOnline()
  // Secures the starting point: one operation waits, and the draft is noted as not yet saved at
  // the server.
  expect([waiting.length, unsavedDrafts(world)]).toEqual([1, [emailId]])
  return { ...world, emailId }
}

/**
 * Lists the drafts whose newest text the server does not have yet.
 */
const unsavedDrafts = ({ query }: Pick<Sending, 'query'>) => query('SELECT email_id FROM draft_pending')

test('a message by the agent is sent through Gmail once, and its draft is removed', async () => {
  const world = addAgent(await openSending('gmail'))
  const emailId = await world.upload('Draft')
  // Gmail gives a draft an id of its own besides that of its message, and the card passes both.
  const draftId = (await world.list('drafts'))[0]?.draftId ?? null
  const { messageId } = await dataOf(world.send({ emailId, draftId, cc: ['cy@mail.example'] }))
  // "Final" in Sent and nothing in Drafts shows that the draft was used up and not left behind as
  // a copy.
  expect([world.onServer('drafts'), world.onServer('sent')]).toEqual([[], ['Final']])
  expect(world.mail.of('gmail').messages[0]?.id).toBe(messageId)
})

test("a refused message that is sent from the agent's card cannot be sent from the outbox too", async () => {
  const world = addAgent(await openSending('gmail'))
  const emailId = await world.upload('Draft')
  world.backend.faults.plan(SEND_ROUTE, { answer: refusal(422, 'no_recipients') })
  // The composer's send is only queued, so the call succeeds despite the planned refusal. The
  // refusal shows up later at the draft, which is why the next step polls.
  await dataOf(world.handlers.send(WINDOW, world.message('Final', { emailId })))
  await expect.poll(() => world.shown('drafts')).toEqual(['Final send_failed'])
  await dataOf(world.send({ emailId }))
  // A dead operation could be started again from the outbox and would deliver the message a second
  // time.
  expect((await world.outbox()).filter(({ status }) => status === 'dead')).toEqual([])
})

test.each(['gmail', 'outlook'] as const)(
  "%s: a refused message that is corrected in the agent's card cannot be sent from the outbox in its old form",
  async provider => {
    const world = addAgent(await openSending(provider))
    const emailId = await world.upload('Draft')
    // Where the list gives no draft id, the message id takes its place.
    const draftId = (await world.list('drafts'))[0]?.draftId ?? emailId
    world.backend.faults.plan(SEND_ROUTE, { answer: refusal(422, 'no_recipients') })
    await dataOf(world.handlers.send(WINDOW, world.message('Refused', { emailId })))
    await expect.poll(() => world.shown('drafts')).toEqual(['Refused send_failed'])
    await world.saveDraft({ emailId, draftId, subject: 'Corrected' })
    // The refused version is withdrawn from the queue as soon as the card saves, before anything
    // is sent.
    expect((await world.outbox()).filter(({ status }) => status === 'dead')).toEqual([])
    expect([world.onServer('drafts'), await world.shown('drafts')]).toEqual([['Corrected'], ['Corrected']])
  },
)

test('the server keeps one draft of a message, however often it is saved, and lists its files', async () => {
  const world = addAgent(await openSending('gmail'))
  const { filename, mimeType, size, storageUrl } = storeAsFile(
    world.backend.store,
    attachedFile('lamps.json'),
  )
  const file = { filename, mimeType, size, storageUrl }
  const first = await world.saveDraft({ subject: 'First', attachments: [file], autoSave: true })
  expect(first.attachments).toMatchObject([{ filename, id: expect.any(String) }])
  const { draftId = null, messageId: emailId = null } = first
  // The second save names the file by its id alone, without the storage address, and the draft
  // must still keep it.
  const attachments = [{ ...file, storageUrl: null, id: first.attachments?.[0]?.id ?? null }]
  const second = await world.saveDraft({ subject: 'Second', draftId, emailId, attachments })
  // The draft id stays the same over both saves, and the first version is replaced.
  expect([world.onServer('drafts'), second.draftId]).toEqual([['Second'], draftId])
  expect(second.attachments).toMatchObject([{ filename }])
})

test('a file stays with its Gmail draft for a composer and a card that still use an old id of the draft', async () => {
  const world = addAgent(await openSending('gmail'))
  const { filename, mimeType, size, storageUrl } = storeAsFile(
    world.backend.store,
    attachedFile('lamps.json'),
  )
  const file = { filename, mimeType, size }
  const {
    messageId: emailId,
    draftId,
    attachments,
  } = await world.saveDraft({
    attachments: [{ ...file, storageUrl }],
  })
  // These ids come from the first save and are not refreshed, as in a window that has not noticed
  // the later ones.
  const stale = { emailId, draftId, attachments: [{ ...file, id: attachments?.[0]?.id ?? expect.fail() }] }
  // Composer, composer, card and composer save in turn with the same old ids. Each save has to
  // find the current message, or a second draft would appear.
  for (const subject of ['One', 'Two'])
    await dataOf(world.handlers.upsertDraft(WINDOW, world.message(subject, stale)))
  await world.saveDraft({ ...stale, subject: 'Three' })
  await dataOf(world.handlers.upsertDraft(WINDOW, world.message('Four', stale)))
  await world.untilSettled()
  expect(world.onServer('drafts')).toEqual(['Four'])
  await dataOf(world.send(stale))
  // One message is left, the sent one, and it still carries the file after four saves that named
  // it by its first id.
  expect(world.mail.of('gmail').messages).toMatchObject([{ subject: 'Final', attachments: [file] }])
})

test.each(['gmail', 'outlook'] as const)(
  '%s keeps one draft of a message even if the answers to its first saves were lost',
  async provider => {
    const world = addAgent(await openSending(provider))
    // The file key tells which of the card's drafts is meant while no id from the server is known.
    const save = (subject: string, fileKey: string) => world.saveDraft({ subject, body: subject, fileKey })
    // A second draft with a different key must stay untouched throughout.
    await save('Other', 'p1::other')
    for (const subject of ['First', 'Second']) {
      // The server stores the draft, but the answer with its id is lost. The next save has only
      // the key to find it by.
      world.backend.faults.plan(SAVE_ROUTE, { drop: 'after-effect' })
      await expect(save(subject, 'p1::letter')).rejects.toThrow()
      // In the second round the list reads "Second" and "Other": the unanswered first draft was
      // replaced and not joined by another.
      expect(world.onServer('drafts')).toEqual([subject, 'Other'])
    }
    await save('Third', 'p1::letter')
    expect(world.onServer('drafts')).toEqual(['Third', 'Other'])
  },
)

test("a save that is interrupted by the computer's sleep ends after it, and the next one works", async () => {
  const world = addAgent(await openSending('outlook'))
  const { draftId = null, messageId: emailId = null } = await world.saveDraft({ subject: 'Evening' })
  const draft = { draftId, emailId, subject: 'Morning' }
  // This answer does not come at all, so only an interruption can end the save.
  world.backend.faults.plan(SAVE_ROUTE, { heldUntil: new Promise(() => undefined) })
  const cutOff = world.saveDraft(draft)
  // The first request is that of "Evening", the second the one held now. Catching up earlier would
  // find nothing to interrupt.
  await expect.poll(() => world.backend.requests.to(SAVE_ROUTE).length).toBe(2)
  world.service.catchUpWithServers()
  await expect(cutOff).rejects.toThrow('The computer has slept')
  // The same ids work again, so the interrupted save leaves nothing behind that blocks the draft.
  await world.saveDraft(draft)
  expect(world.onServer('drafts')).toEqual(['Morning'])
})

test('a draft whose first save had no answer before the application ended is saved in the same place', async () => {
  const world = addAgent(await openSending('gmail'))
  const first = { subject: 'First', body: 'First' }
  // Taken before the save, so that the draft at the server cannot be older than this moment.
  const since = Date.now()
  world.backend.faults.plan(SAVE_ROUTE, { drop: 'after-effect' })
  // Nothing else here remembers the file by its name.
  await expect(world.saveDraft(first)).rejects.toThrow()
  // The text of the lost save and its time are what is left to recognise the draft by, as no id
  // ever arrived.
  const unansweredSave = { draft: world.complete(first), since }
  await world.saveDraft({ subject: 'Second', fileKey: 'p1::letter', unansweredSave })
  expect(world.onServer('drafts')).toEqual(['Second'])
})

test.each(['gmail', 'outlook'] as const)(
  'Drafts contains the newest text of the agent’s card, even if an older one still waits for %s',
  async provider => {
    const world = addAgent(await openSending(provider))
    const emailId = await world.upload('Uploaded')
    const draftId = (await world.list('drafts'))[0]?.draftId ?? emailId
    const held = Promise.withResolvers<void>()
    world.backend.faults.plan(SAVE_ROUTE, { heldUntil: held.promise })
    await world.save('Of Drafts', emailId)
    await world.backend.requests.waitFor(SAVE_ROUTE)
    // Not awaited, because the first save is still held at the server and this one has to wait
    // behind it.
    const waiting = world.save('Of Drafts, later', emailId)
    // The card saves while both composer texts are on their way, and its text is the newest of the
    // three.
    const saving = world.saveDraft({ emailId, draftId, subject: 'Of the card', body: '<p>Of the card</p>' })
    held.resolve()
    await waiting
    const { messageId = '' } = await saving
    await world.untilSettled()
    expect([world.onServer('drafts'), await world.shown('drafts')]).toEqual([
      ['Of the card'],
      ['Of the card'],
    ])
    // The old id is still what an open window holds. Reading by it has to lead to the message that
    // the card's save produced.
    const draft = await dataOf(world.handlers.readEmail(WINDOW, { emailId, accountId: world.accountId }))
    expect([draft.id, draft.htmlBody]).toEqual([messageId, '<p>Of the card</p>'])
    // A leftover entry here would mean that one of the composer's older texts still counts as
    // unsaved.
    expect(unsavedDrafts(world)).toEqual([])
  },
)

test.each(['gmail', 'outlook'] as const)(
  'a draft that is sent from the agent’s card disappears from Drafts at %s, whatever was still waiting there',
  async provider => {
    const world = addAgent(await openSending(provider))
    const emailId = await world.upload('Uploaded')
    const draftId = (await world.list('drafts'))[0]?.draftId ?? emailId
    const goOnline = world.goOffline()
    await world.save('Waiting', emailId)
    // Without a connection the send fails, but the draft must not be lost by that.
    expect(await world.send({ emailId, draftId })).toMatchObject({ success: false })
    goOnline()
    // The text of the failed send takes the place of the waiting one: after reconnecting, the
    // server's draft reads "Final" and not "Waiting".
    await waitFor('the save that had waited', () => world.onServer('drafts')[0] === 'Final')
    await world.untilSettled()
    // Now a fresh save is under way with a connection, and the send follows at once. That save
    // must not recreate the draft after it was sent.
    await world.save('Waiting', emailId)
    await dataOf(world.send({ emailId, draftId }))
    await world.untilSettled()
    expect([world.onServer('drafts'), world.onServer('sent'), await world.shown('drafts')]).toEqual([
      [],
      ['Final'],
      [],
    ])
    expect(unsavedDrafts(world)).toEqual([])
  },
)

test('a draft that could not be saved does not return if the server reports its end before it answers the card', async () => {
  const world = addAgent(await openSending('gmail'))
  const emailId = await world.upload('Uploaded')
  // The refusal leaves the text "Unsaved" on the device only, which normally protects the draft
  // from disappearing when the server drops it.
  world.backend.faults.plan(SAVE_ROUTE, { answer: refusal(400, 'invalid_request') })
  await world.save('Unsaved', emailId)
  await world.untilSettled()
  const told = Promise.withResolvers<void>()
  const answer = ok({ sent: true, message_id: 'm1' })
  // The answer is held back so that the draft's end can be reported first.
  world.backend.faults.plan(SEND_ROUTE, { heldUntil: told.promise, answer })
  const sending = world.send({ emailId })
  await world.backend.requests.waitFor(SEND_ROUTE)
  // The server has already used up the draft, and the sync tells the device so while the card
  // still waits.
  world.mail.of('gmail').remove(emailId)
  await world.sync('drafts')
  told.resolve()
  await dataOf(sending)
  await world.untilSettled()
  // The unsaved text must not be rescued as a new draft here, since its message has been sent.
  expect([world.onServer('drafts'), await world.shown('drafts')]).toEqual([[], []])
})

test('a Gmail draft stays visible while a save in the agent’s card replaces its message', async () => {
  const world = addAgent(await openSending('gmail'))
  const { accountId } = world
  const emailId = await world.upload('Uploaded')
  const draftId = (await world.list('drafts'))[0]?.draftId ?? null
  const held = Promise.withResolvers<void>()
  world.backend.faults.plan(SAVE_ROUTE, { heldUntil: held.promise })
  const saving = world.saveDraft({ emailId, draftId })
  await world.backend.requests.waitFor(SAVE_ROUTE)
  // The change feed can be faster than the answer.
  await world.stores().syncManager.hardDeleteEmail(emailId, accountId)
  // Only now does the card learn the id of the new message, after the old one was already deleted
  // on the device.
  held.resolve()
  const { messageId } = await saving
  expect((await world.list('drafts')).map(({ id }) => id)).toEqual([messageId])
  await world.send({ emailId: messageId, draftId })
  // The single removal is that of the sent draft. None was announced for the old id, so the list
  // did not lose the draft in between.
  expect(world.pushed('onEmailRemoved')).toEqual([{ accountId, emailId: messageId }])
})

test('a Gmail draft that could not be saved remains one draft when the card saves it, whichever event arrives first', async () => {
  const world = addAgent(await openSending('gmail'))
  const { accountId } = world
  const emailId = await world.upload('Uploaded')
  const draftId = (await world.list('drafts'))[0]?.draftId ?? null
  world.backend.faults.plan(SAVE_ROUTE, { answer: refusal(400, 'invalid_request') })
  await world.save('Unsaved', emailId)
  await world.untilSettled()
  const held = Promise.withResolvers<void>()
  world.backend.faults.plan(SAVE_ROUTE, { heldUntil: held.promise })
  // The refused save has already left requests on this route, so waiting for a fixed number would
  // not do.
  const knownSaves = world.backend.requests.to(SAVE_ROUTE).length
  const saving = world.saveDraft({ emailId, draftId })
  await expect.poll(() => world.backend.requests.to(SAVE_ROUTE).length).toBeGreaterThan(knownSaves)
  // Not awaited yet, because the hook may itself wait for the card's save, which is still held.
  const told = world.stores().syncManager.context.hooks.beforeDeletion?.(emailId, accountId)
  // A copy of the older text would have appeared by then.
  for (let reads = 0; reads < 20; reads++) await world.shown('drafts')
  held.resolve()
  // Both orders of finishing are allowed. What counts is the state after both.
  await Promise.all([told, saving])
  await world.untilSettled()
  expect([world.onServer('drafts'), await world.shown('drafts')]).toEqual([['Final'], ['Final']])
})

test('a Gmail draft that another device has saved is found by its own id', async () => {
  const world = addAgent(await openSending('gmail'))
  const { accountId } = world
  const emailId = await world.upload('Of this device')
  const draftId = (await world.list('drafts'))[0]?.draftId ?? undefined
  const box = world.mail.of('gmail')
  const earlier = box.messages.find(({ id }) => id === emailId) ?? expect.fail()
  // The id is left out because the replaced message gets a new one, while the rest of the content
  // is carried over.
  const { id: _, ...content } = earlier
  const present = saveDraft(box, { ...content, subject: 'Of the phone' }, earlier)
  // forceRemote asks the server, because the device knows nothing of the other device's save. The
  // message id is the outdated one in both calls.
  const read = (query: object) =>
    dataOf(world.handlers.readEmail(WINDOW, { emailId, accountId, forceRemote: true, ...query }))
  // The draft id outlives the replacement and leads from the old message to the present one.
  expect(await read({ draftId })).toMatchObject({ id: present.id, subject: 'Of the phone', isDraft: true })
  // With a draft id that matches nothing, reading fails and does not fall back to some other
  // draft.
  await expect(read({ draftId: 'another' })).rejects.toThrow('no longer exists')
})

test('a draft of an IMAP account is stored on the device, even without a connection', async () => {
  const world = addAgent(await openSending('imap'))
  world.goOffline()
  const { messageId: emailId = null } = await world.saveDraft({ subject: 'First' })
  // The id stays the same and there is no separate draft id, because the draft is changed in place
  // on the device.
  expect(await world.saveDraft({ emailId })).toEqual({ messageId: emailId })
  expect((await world.list('drafts')).map(({ id, subject }) => [id, subject])).toEqual([[emailId, 'Final']])
})

test('a draft of an IMAP account that was sent from Drafts becomes a new one when its card saves it again', async () => {
  const world = addAgent(await openSending('imap'))
  const { messageId: emailId } = await world.saveDraft({})
  // The composer sends the draft while the card still holds its id.
  await dataOf(world.handlers.send(WINDOW, world.message('Final', { emailId })))
  await world.untilSettled()
  const { messageId } = await world.saveDraft({ emailId })
  // Reusing the old id would mix the new draft with the message that was already sent.
  expect(messageId).not.toBe(emailId)
  expect([world.delivered(), (await world.list('drafts')).map(({ id }) => id)]).toEqual([
    ['Final'],
    [messageId],
  ])
})

test('a message that is sent without some of its files reports that', async () => {
  const world = addAgent(await openSending('gmail'))
  // The backend may name a file by plain text or by a record with a filename, and both must end up
  // as names.
  const failed_attachments = ['a.pdf', { filename: 'b.pdf' }]
  world.backend.faults.plan(SEND_ROUTE, { answer: ok({ sent: true, message_id: 'm1', failed_attachments }) })
  expect(await dataOf(world.send({}))).toEqual({ messageId: 'm1', missingFiles: ['a.pdf', 'b.pdf'] })
})

test('a message is sent even if the server is busy with its files for a while', async () => {
  const world = addAgent(await openSending('gmail'))
  const answer = Promise.withResolvers<void>()
  const sent = ok({ sent: true, message_id: 'm1' })
  world.backend.faults.plan(SEND_ROUTE, { heldUntil: answer.promise, answer: sent })
  // Put in place before the send, so that a time limit set during it runs on the invented clock.
  // Only these two functions are replaced, and the other timers stay real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  afterUse(() => void vi.useRealTimers())
  const sending = world.send({})
  await world.backend.requests.waitFor(SEND_ROUTE)
  // Lets 45 seconds pass at once. A shorter limit would end the request here and report a message
  // as uncertain that was in fact sent.
  vi.advanceTimersByTime(45_000)
  answer.resolve()
  expect(await dataOf(sending)).toEqual({ messageId: 'm1' })
})

test('a message may have been sent if only the answer is lost, but not if the server was never reached', async () => {
  const world = addAgent(await openSending('gmail'))
  // The message goes out, and only the answer is dropped.
  world.backend.faults.plan(SEND_ROUTE, { drop: 'after-effect' })
  expect(await world.send({})).toMatchObject({
    error: { message: UNCERTAIN, code: 'send_outcome_unknown' },
  })
  // One request only: repeating it on its own could deliver the message twice.
  expect([world.onServer('sent'), world.backend.requests.to(SEND_ROUTE).length]).toEqual([['Final'], 1])
  world.goOffline()
  // Offline, nothing can have been sent, so the user may try again without looking in Sent first.
  expect(await world.send({})).toMatchObject({ error: { code: expect.not.stringContaining('unknown') } })
})

test('a message from an IMAP account replaces its draft, under the id of its only request', async () => {
  const world = await openWaitingSave()
  const { accountId, emailId, backend } = world
  // Here the confirmation is nested one level deeper than in the other tests, and it has to count
  // as sent all the same.
  backend.faults.plan(SEND_ROUTE, { answer: ok({ data: { sent: true } }) })
  const { messageId } = await dataOf(world.send({ emailId }))
  const [request, ...others] = backend.requests.to(SEND_ROUTE)
  const body = recordOf(request?.json())
  // The key in the header and the one in the body are the same, so the server can recognise a
  // repeat by either.
  expect([others, body.client_send_id]).toEqual([[], request?.headers['idempotency-key']])
  // The message id is derived from the account and the send key. The device thus knows it without
  // the server, whose answer names none here.
  expect(messageId).toBe(imapMessageIdForIntent(accountId, String(body.client_send_id)))
  expect(body).toMatchObject({ account_id: accountId, rfc_message_id: messageId, content_type: 'text/html' })
  await world.untilSettled()
  // The save that was put off by an hour is gone too. Otherwise it would bring the sent draft back
  // later.
  expect([await world.shown('drafts'), await world.shown('sent'), unsavedDrafts(world)]).toEqual([
    [],
    ['Final'],
    [],
  ])
})

test('a message from an IMAP account is sent through its own server and filed there once, and a refused login is reported', async () => {
  const world = addAgent(await openSending('imap'))
  const { messageId } = await dataOf(world.send({ bcc: ['cy@mail.example'] }))
  // One delivery serves both recipients, and it contains the very id that the card was told.
  expect([world.delivered(), world.smtp?.mails[0]?.content.includes(messageId ?? '-')]).toEqual([
    ['Final'],
    true,
  ])
  // At first the device shows its own copy under the derived id. After the sync, the server's copy
  // has replaced it under another id, and there are not two.
  await waitFor("the server's copy in the place of our own", async () => {
    await world.sync('sent')
    const [copy, ...others] = await world.list('sent')
    return others.length === 0 && copy?.subject === 'Final' && copy.id !== messageId
  })

  // The server refuses the message itself, so it is certain that nothing was delivered and the
  // error can say so.
  world.smtp?.fail('message', { reply: '550 No' }, 1)
  expect(await world.send({})).toMatchObject({ success: false, error: { code: 'provider_rejected' } })
  expect(world.delivered()).toEqual(['Final'])
  // The server has accepted the message, but its confirmation is lost.
  world.smtp?.fail('receipt', 'drop', 1)
  expect(await world.send({})).toMatchObject({ success: false, error: { message: UNCERTAIN } })
  // The second delivery took place although the card reported an uncertain result.
  expect(world.delivered()).toEqual(['Final', 'Final'])
  // One recipient is refused and the other accepted, so the message goes out and the list below
  // grows to three.
  world.smtp?.fail('recipient', { reply: '550 No such user' }, 1)
  expect(await world.send({ bcc: ['cy@mail.example'] })).toMatchObject({ error: { message: PARTIAL } })
  expect(world.delivered()).toEqual(['Final', 'Final', 'Final'])

  const replyToMessageId = (await world.list('sent'))[0]?.id
  const accounts = world.backend.store.of(imapAccounts)
  // From now on the stored password no longer opens the mailbox. The card must ask for a new login
  // and not call the outcome uncertain.
  accounts.put({ ...(accounts.find(world.accountId) ?? expect.fail()), password: 'changed at the provider' })
  expect(await world.send({ replyToMessageId })).toMatchObject({ error: { code: 'needs_reauth' } })
})

// The first two answers say clearly that nothing was sent, so the draft is still needed and its
// waiting save goes on. The others leave it open. There the save stays back, because it could put
// a draft at the server for a message that has already gone out.
test.for([
  { answer: refusal(422, 'refused', 'No'), message: 'No', isSaved: true },
  { answer: refusal(503, 'busy', 'Later', { retry_with_same_key: true }), message: 'Later', isSaved: true },
  { answer: json({}, 502), message: UNCERTAIN, isSaved: false },
  { answer: { status: 200 }, message: UNCERTAIN, isSaved: false },
  { answer: ok({ sent: 'unknown' }), message: UNCERTAIN, isSaved: false },
  { answer: ok({ sent: 'unknown', rejected_recipients: ['b'] }), message: PARTIAL, isSaved: false },
])(
  'after "$message" the last save of the draft still reaches the server: $isSaved',
  async ({ answer, message, isSaved }) => {
    const world = await openWaitingSave()
    world.backend.faults.plan(SEND_ROUTE, { answer })
    expect(await world.send({ emailId: world.emailId })).toMatchObject({ success: false, error: { message } })
    await world.untilSettled()
    // The draft stays visible in either case. The count tells them apart: 0 once the save has
    // reached the server, 1 while it is still held back.
    expect([await world.shown('drafts'), unsavedDrafts(world).length]).toEqual([['Final'], isSaved ? 0 : 1])
    // Even the answer that invites a retry with the same key leads to no second request by itself.
    expect(world.backend.requests.to(SEND_ROUTE)).toHaveLength(1)
  },
)

test.for(['removed', 'removed and connected again'])(
  'an account that is %s while a message is being sent gets neither its draft nor its copy back',
  async how => {
    const world = await openWaitingSave()
    const { accountId, backend, mailbox, service, email, emailId, query } = world
    const answer = Promise.withResolvers<void>()
    // Held so that the account can disappear between the request and its answer.
    backend.faults.plan(SEND_ROUTE, { heldUntil: answer.promise, answer: ok({ sent: true }) })
    const sending = world.send({ emailId })
    await backend.requests.waitFor(SEND_ROUTE)
    // The draft, its waiting save and the account are removed while the send is still open.
    await removeAccount(mailbox, { email, platform: 'imap' })
    if (how !== 'removed') {
      // The account returns under the same id, so a check for the id alone would take it for the
      // old one.
      world.connectAgain()
      await service.refreshAccountsFromServer({ force: true })
    }
    expect(mailbox.accounts.has(accountId)).toBe(how !== 'removed')
    answer.resolve()
    // The server did send the message, and the card has to hear that although the account is gone.
    expect(await sending).toMatchObject({ success: true, data: { messageId: expect.stringMatching(/^</) } })
    expect(backend.requests.to(SEND_ROUTE)).toHaveLength(1)
    // Neither the draft nor a copy for Sent may be written now, since they belong to the account
    // that was removed.
    expect(query('SELECT id FROM emails WHERE account_id = ? AND subject = ?', accountId, 'Final')).toEqual(
      [],
    )
    // A leftover operation would act on an account that is gone, or on its successor.
    expect(query('SELECT id FROM op_queue')).toEqual([])
  },
)

test('without its account, a message of the agent is not sent', async () => {
  const world = addAgent(await openSending('gmail'))
  // The account is checked before anything leaves the device, so the message does not go out
  // through another account.
  expect(await world.send({ accountId: 'imap-gone@mail.test' })).toMatchObject({
    error: { message: 'account_not_registered' },
  })
  expect(world.backend.requests.to(SEND_ROUTE)).toEqual([])
})
