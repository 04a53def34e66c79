/*
 * Checks that a message handed to the server for later is neither lost nor doubled between the
 * scheduled list, Drafts and the outbox when requests fail, cross or get no answer. The tests call
 * the mailbox's handlers against a local backend, whose planned faults hold, refuse, replace or
 * drop answers, and compare what Drafts shows here with what the server holds. openScheduled sets
 * up a message that already waits; other tests begin with a draft, which a schedule takes over and
 * has to leave in place when it fails. Uploads may run on after a handler has answered, so several
 * tests wait with untilSettled before they look at the server.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { json, ok, refusal } from '#local-backend/answers.ts'
import { SAMPLE_ALIAS } from '#local-backend/sample/identities.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import { dataOf } from '#tests/support/data-of.ts'
import { openSending, WINDOW } from '#tests/support/mailbox/open-sending.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { removeAccount } from '../accounts/remove-account.ts'
import { drainDraftWrites } from '../drafts/draft-requests.ts'

const SAVE_ROUTE = 'POST /api/vu-zodar/emails/draft/upsert'
const SEND_ROUTE = 'POST /api/vu-zodar/emails/send'
const SCHEDULE_ROUTE = 'POST /api/vu-zodar/emails/schedule-send'
const LIST_ROUTE = 'GET /api/vu-zodar/emails/scheduled'
const CANCEL_ROUTE = 'POST /api/vu-zodar/emails/scheduled/cancel'

/**
 * Counts from the moment of the call, and a negative number gives a time in the past: inHours(-1)
 * is 3,600,000 ms ago.
 */
const inHours = (hours: number) => new Date(Date.now() + hours * 3_600_000).toISOString()

/** Opens an account with one message that waits on the server. */
const openScheduled = async (given?: Partial<ComposeEmailData>) => {
  const world = await openSending('gmail')
  const { handlers, accountId } = world
  // The draft on the server has another subject than the scheduled message, so a test can tell
  // which of the two texts came back.
  const emailId = await world.upload('Draft')
  const message = world.message('Later', { emailId, scheduledTime: inHours(1), ...given })
  const { scheduledActionId } = await dataOf(handlers.scheduleSend(WINDOW, message))
  const [listed] = await dataOf(handlers.listScheduled(WINDOW, { accountId }))
  if (!listed) throw new Error('Nothing is scheduled')
  // The default stands in for undefined but not for null. So cancel(null) passes no listed
  // message, and then the cancel is not stored on disk and no check for another device is made.
  const cancel = (email: typeof listed | null = listed) =>
    dataOf(handlers.cancelScheduled(WINDOW, { accountId, scheduledActionId, email }))
  return { ...world, listed, cancel }
}

test('a scheduled message leaves Drafts, and comes back once however often it is cancelled', async () => {
  const world = await openScheduled()
  expect([world.listed.subject, await world.shown('drafts'), world.onServer('drafts')]).toEqual([
    'Later',
    [],
    [],
  ])

  // Two cancels overlap and a third follows. The first to get its answer notes the action id
  // before it writes the draft; the others find the id there and report the same outcome without a
  // second draft.
  const answers = [...(await Promise.all([world.cancel(), world.cancel()])), await world.cancel()]
  expect(answers).toEqual(answers.map(() => ({ outcome: 'cancelled', email: expect.anything() })))
  await world.untilSettled()
  expect([await world.shown('drafts'), world.onServer('drafts')]).toEqual([['Later'], ['Later']])
  expect(world.mail.of('gmail').messages[0]?.written?.html).toBe('<p>Later</p>')
})

test('no draft stays of a scheduled message that another device had deleted and a save is making anew', async () => {
  const { handlers, backend, mail, message, ...world } = await openSending('gmail')
  const emailId = await world.upload('Draft')
  // The draft id has to be read before the row is deleted below, because the composer would still
  // hold it.
  const draft = { emailId, draftId: (await world.stores().storage.getEmail(emailId))?.draftId ?? null }
  mail.of('gmail').remove(emailId)
  const save = Promise.withResolvers<void>()
  backend.faults.plan(SAVE_ROUTE, { heldUntil: save.promise })
  await dataOf(handlers.upsertDraft(WINDOW, message('Written on', draft)))
  // The save must already be running when the schedule begins. One that is merely queued would not
  // test the case in which a new draft is being made on the server at that moment.
  await waitFor('the save', async () => (await world.outbox()).some(({ status }) => status === 'running'))
  // The state after the synchronisation has heard of the deletion.
  world.query('DELETE FROM emails')
  // Not awaited yet, because the save that it meets is released in the next line.
  const scheduled = handlers.scheduleSend(WINDOW, message('Later', { ...draft, scheduledTime: inHours(1) }))
  save.resolve()
  await dataOf(scheduled)
  expect(world.onServer('drafts')).toEqual([])
})

test('a message that is slow to be scheduled holds up no other draft of its account', async () => {
  const { handlers, backend, mailbox, message, ...world } = await openSending('gmail')
  const emailId = await world.upload('Draft')
  const answer = Promise.withResolvers<void>()
  backend.faults.plan(SCHEDULE_ROUTE, { heldUntil: answer.promise })
  const scheduled = handlers.scheduleSend(WINDOW, message('Later', { emailId, scheduledTime: inHours(1) }))
  // From here on the schedule is with the server and its answer is held back. What follows shows
  // that the account's other work goes on meanwhile.
  await backend.requests.waitFor(SCHEDULE_ROUTE)
  // A quit that the user calls off has stored the text of the draft.
  await drainDraftWrites(mailbox, 1)
  await world.save('Other')
  await waitFor('the other draft', () => world.onServer('drafts').includes('Other'))
  answer.resolve()
  await dataOf(scheduled)
})

test('a message that another device has cancelled becomes no second draft when it is cancelled here too', async () => {
  const world = await openScheduled()
  // Goes to the server past the mailbox's own cancel, so this device has no note of it, just as if
  // another one had done it.
  await world.api.cancelScheduledSend(world.listed.scheduledActionId)
  // The server would answer this cancel like the first one. What tells them apart is the list read
  // before the request, from which the action id is already missing.
  expect(await world.cancel()).toEqual({ outcome: 'alreadyCancelled' })
  await world.untilSettled()
  expect([await world.shown('drafts'), world.onServer('drafts')]).toEqual([[], []])
})

test('a cancelled message comes back to Drafts also when the server has more of them than it lists', async () => {
  const world = await openScheduled()
  // None of the 100 entries is the message. In a list that has reached MOST_LISTED_SENDS a missing
  // id proves nothing; if it counted as proof, the outcome would be alreadyCancelled and no draft
  // would be made.
  const emails = Array.from({ length: 100 }, (_, id) => ({ id: `earlier-${id}` }))
  world.backend.faults.plan('GET /api/vu-zodar/emails/scheduled', { answer: ok({ emails }) })
  expect(await world.cancel()).toMatchObject({ outcome: 'cancelled' })
  expect(await world.shown('drafts')).toEqual(['Later'])
})

test('a message that the server has scheduled is not reported as failed when the answer was lost', async () => {
  const world = await openSending('gmail')
  const { accountId, backend, handlers } = world
  const emailId = await world.upload('Draft')
  const message = world.message('Later', { emailId, scheduledTime: inHours(1), clientSendId: 'sched-1' })
  const listed = () => dataOf(handlers.listScheduled(WINDOW, { accountId }))

  // The request is lost before the server acts. The list can still be read and lacks the message,
  // so the failure is certain and the draft stays.
  backend.faults.plan(SCHEDULE_ROUTE, { drop: 'before-effect' })
  expect(await handlers.scheduleSend(WINDOW, message)).toMatchObject({ success: false })
  expect([await listed(), await world.shown('drafts')]).toEqual([[], ['Draft']])

  // Now the server does schedule the message, but the answer is lost, and the list that could tell
  // is out of reach as well. The outcome must then be reported as unknown, since a user who
  // believes in a failure would send the message twice.
  backend.faults.plan(SCHEDULE_ROUTE, { drop: 'after-effect' }, 2)
  const restoreNetwork = backend.faults.plan(LIST_ROUTE, { drop: 'before-effect' }, 9)
  expect(await handlers.scheduleSend(WINDOW, message)).toMatchObject({
    error: { code: 'schedule_outcome_unknown' },
  })
  restoreNetwork()
  // The second planned drop takes this answer too. With the list readable again, the message is
  // found there by its time, recipients, subject and text, and the call succeeds with the action
  // id of that entry.
  const { scheduledActionId } = await dataOf(handlers.scheduleSend(WINDOW, message))
  expect(await listed()).toMatchObject([{ subject: 'Later', scheduledActionId }])
  await world.untilSettled()
  expect([await world.shown('drafts'), world.onServer('drafts')]).toEqual([[], []])
})

test('a message that was not scheduled stays a draft also beside another one for the same people and time', async () => {
  const { listed, ...world } = await openScheduled()
  const emailId = await world.upload('Second answer')
  // Time and subject are those of the message that already waits, and the text alone differs.
  // Without comparing the text, the lost request would be taken for a success and the draft would
  // be removed.
  const given = { emailId, scheduledTime: listed.scheduledAt, body: '<p>Second answer</p>' }
  world.backend.faults.plan(SCHEDULE_ROUTE, { drop: 'before-effect' })
  const answer = await world.handlers.scheduleSend(WINDOW, world.message(listed.subject, given))
  expect(answer).toMatchObject({ success: false })
  expect(await world.shown('drafts')).toEqual(['Second answer'])
})

test('a refused message that is scheduled instead cannot leave from the outbox as well', async () => {
  const world = await openSending('gmail')
  const emailId = await world.upload('Draft')
  world.backend.faults.plan(SEND_ROUTE, { answer: refusal(422, 'no_recipients') })
  await world.send('Later', emailId)
  await expect.poll(() => world.shown('drafts')).toEqual(['Later send_failed'])
  const message = world.message('Later', { emailId, scheduledTime: inHours(1) })
  await dataOf(world.handlers.scheduleSend(WINDOW, message))
  // The refused send would otherwise stay in the outbox as dead, where a retry could send the
  // message beside the scheduled one.
  expect((await world.outbox()).filter(({ status }) => status === 'dead')).toEqual([])
})

test('a message that was to leave from another address of the user comes back with that sender', async () => {
  const world = await openScheduled({ fromAddress: SAMPLE_ALIAS.address })
  await world.cancel()
  expect((await world.list('drafts'))[0]?.from).toContain(SAMPLE_ALIAS.address)
})

test('a cancel that comes while the message is being sent makes no draft', async () => {
  const world = await openScheduled()
  // The server refuses because the send is running. A draft made now would remain in Drafts
  // although the message leaves.
  world.backend.faults.plan(CANCEL_ROUTE, {
    answer: refusal(409, 'not_cancelable', 'No', { current_status: 'RUNNING' }),
  })
  expect(await world.cancel()).toEqual({ outcome: 'sendingNow' })
  expect(await world.shown('drafts')).toEqual([])
})

// After the effect the send is cancelled on the server, so the list is empty and the draft has to
// be made here. Before the effect the send still waits, and a draft would double it.
test.for([
  { drop: 'after-effect', listed: [], drafts: ['Later'] },
  { drop: 'before-effect', listed: ['Later'], drafts: [] },
] as const)(
  'when a cancel gets no answer ($drop), the message is in one place at the next look',
  async ({ drop, listed, drafts }) => {
    const { accountId, handlers, ...world } = await openScheduled()
    world.backend.faults.plan(CANCEL_ROUTE, { drop })
    expect([await world.cancel(), await world.shown('drafts')]).toEqual([{ outcome: 'error' }, []])
    // The first look settles the open cancel: when its id is missing from the list, the cancel is
    // repeated and its answer brings the text. The second look shows that this is not done again.
    for (let n = 0; n < 2; n++) {
      const waiting = await dataOf(handlers.listScheduled(WINDOW, { accountId }))
      expect([waiting.map(({ subject }) => subject), await world.shown('drafts')]).toEqual([listed, drafts])
    }
  },
)

test('a cancelled message whose answer was lost is in Drafts after the next start, once', async () => {
  const { accountId, handlers, mailbox, ...world } = await openScheduled()
  world.backend.faults.plan(CANCEL_ROUTE, { drop: 'after-effect' })
  expect(await world.cancel()).toEqual({ outcome: 'error' })
  for (let n = 0; n < 2; n++) {
    await world.service.close()
    // The test keeps the same mailbox object, whereas a real start begins with an empty set. With
    // the ids left in, a repeated retreat would be skipped and a second draft could not show up.
    mailbox.retreatedScheduledActionIds.clear()
    await world.open()
    expect(await dataOf(handlers.listScheduled(WINDOW, { accountId }))).toEqual([])
    await world.untilSettled()
    expect(await world.shown('drafts')).toEqual(['Later'])
  }
})

test('a cancelled message that is in no draft yet goes from this device with its account', async () => {
  const { folder, mailbox, ...world } = await openScheduled()
  const stored = () => {
    const path = join(folder, 'cancelled-sends')
    return readdirSync(path).map(name => readFileSync(join(path, name), 'utf8'))
  }
  // The cancel is stored before the request goes out, and without an answer it stays stored,
  // because the text may be in no draft yet.
  world.backend.faults.plan(CANCEL_ROUTE, { drop: 'before-effect' })
  await world.cancel()
  expect(stored()).toEqual([expect.stringContaining('Later')])
  const { address: email } = world.mail.of('gmail').owner
  await removeAccount(mailbox, { email, platform: 'gmail' })
  // The array still has one entry: the file may remain, but the text of the message must be gone
  // from it.
  expect(stored()).toEqual([expect.not.stringContaining('Later')])
})

test('a message that could not leave at its time goes back to Drafts, once', async () => {
  const world = await openScheduled()
  const refused = refusal(409, 'not_cancelable', 'No', { current_status: 'FAILED' })
  world.backend.faults.plan(CANCEL_ROUTE, { answer: refused }, 3)
  // Neither the refusal nor the caller supplies the text, so no draft can be made and isInDrafts
  // is missing. The action id is released again, which lets the next cancel try once more.
  expect(await world.cancel(null)).toEqual({ outcome: 'sendFailed' })
  for (let n = 0; n < 2; n++)
    expect(await world.cancel()).toEqual({ outcome: 'sendFailed', isInDrafts: true })
  await world.untilSettled()
  expect(world.onServer('drafts')).toEqual(['Later'])
})

test('when the answer lacks the message the listed one serves, without the files and the conversation that are gone', async () => {
  const world = await openScheduled()
  world.backend.faults.plan(CANCEL_ROUTE, { answer: json({ status: 0, cancelled: true }) }, 2)
  // The send is cancelled but there is nothing to make a draft of, which retreatFailed tells the
  // caller.
  expect(await world.cancel(null)).toMatchObject({ outcome: 'cancelled', retreatFailed: true })

  const file = { mimeType: 'text/plain', size: 1 }
  const attachments = [
    { ...file, filename: 'kept', storageUrl: 'https://files.example/1' },
    { ...file, filename: 'gone' },
  ]
  world.stores().opsService.reportNavigator(false)
  // The file with a storage URL is kept, while the other has neither a URL nor an origin and is
  // dropped. The thread goes too, because the message is no reply or forward and the thread was
  // that of its former draft.
  expect(await world.cancel({ ...world.listed, threadId: 'of the draft', attachments })).toEqual({
    outcome: 'cancelled',
    email: null,
  })
  expect(await world.list('drafts')).toMatchObject([
    { subject: 'Later', threadId: null, attachments: [{ filename: 'kept' }] },
  ])
})

test.for(['forward_from_message_id', 'reply_to_message_id'])(
  'a cancelled message keeps the files of its original (%s) also when the server has no copies of them',
  async key => {
    const world = await openScheduled()
    const gmail = world.mail.of('gmail')
    const file = { filename: 'plan.pdf', mimeType: 'application/pdf', size: 5000 }
    const original = gmail.deliver({ subject: 'Plan', attachments: [{ ...file, id: 'f' }] })
    const email = {
      id: world.listed.scheduledActionId,
      subject: 'Later',
      [key]: original.id,
      attachments: [
        { ...file, gmail_message_id: original.id, gmail_attachment_id: 'f' },
        { filename: 'gone', gmail_message_id: 'former draft', gmail_attachment_id: 'g' },
      ],
    }
    world.backend.faults.plan(CANCEL_ROUTE, { answer: ok({ cancelled: true, email }) })
    expect(await world.cancel()).toMatchObject({ outcome: 'cancelled' })
    await world.untilSettled()
    const draft = gmail.messages.find(({ subject }) => subject === 'Later')
    expect(draft?.attachments).toMatchObject([{ filename: 'plan.pdf', size: 5000 }])
  },
)

// Date.parse gives NaN for 'soon', and NaN is not later than now, so it fails like a past time
// before a request is made. 400 * 24 is 9,600 hours, which lies ahead and is therefore refused by
// the server after one request.
test.for([
  { why: 'in the past', scheduledTime: inHours(-1), message: /already passed/, requests: 0 },
  { why: 'no time', scheduledTime: 'soon', message: /already passed/, requests: 0 },
  { why: 'refused by the server', scheduledTime: inHours(400 * 24), message: /year/, requests: 1 },
])(
  'after a schedule that is $why, the last save still reaches the server',
  async ({ scheduledTime, message, requests }) => {
    const world = await openSending('gmail')
    const emailId = await world.upload('Uploaded')
    const { opQueueStorage, opsService } = world.stores()
    const goOnline = world.goOffline()
    await world.save('Waiting', emailId)
    // The state after a failed attempt: the network is back, and the save still waits.
    const waiting = await waitFor('the save to wait', async () => {
      const saves = (await world.outbox()).filter(({ status }) => status === 'queued')
      return saves.length > 0 && saves
    })
    // Puts the save off by an hour, so that the queue does not upload it by itself once the
    // network is back. If it arrives, the failed schedule has brought it forward.
    for (const { id } of waiting) await opQueueStorage.reschedule(id, Date.now() + 3_600_000, 0, null, false)
    goOnline()

    const answer = await world.handlers.scheduleSend(
      WINDOW,
      world.message('Waiting', { emailId, scheduledTime }),
    )
    expect(answer).toMatchObject({ error: { message: expect.stringMatching(message) } })
    await world.untilSettled()
    expect([await world.shown('drafts'), world.onServer('drafts')]).toEqual([['Waiting'], ['Waiting']])
    // The first number shows that exactly one save was waiting, without which the test would prove
    // nothing. The last value rules out that the failure was one of the network.
    expect([
      waiting.length,
      world.backend.requests.to(SCHEDULE_ROUTE).length,
      opsService.isOffline(),
    ]).toEqual([1, requests, false])
  },
)

test('after a schedule without a network, the text reaches the draft whose first upload got no answer', async () => {
  const world = await openSending('gmail')
  // The server has made the draft, but this device has not learned its id. A later upload could
  // therefore make a second one.
  world.backend.faults.plan(SAVE_ROUTE, { drop: 'after-effect' })
  const emailId = await world.save('Draft')
  await waitFor('the lost answer', async () => (await world.outbox()).some(({ lastError }) => lastError))
  const goOnline = world.goOffline()
  const message = world.message('Newest', { emailId, scheduledTime: inHours(1) })
  expect(await world.handlers.scheduleSend(WINDOW, message)).toMatchObject({ success: false })
  goOnline()
  await world.untilSettled()
  // One entry with the newest text means that the failed schedule handed its text on, and that the
  // upload after the lost answer left no double on the server.
  expect(world.onServer('drafts')).toEqual(['Newest'])
  // The change feed brings both uploads.
  await expect.poll(() => world.shown('drafts')).toEqual(['Newest'])
})
