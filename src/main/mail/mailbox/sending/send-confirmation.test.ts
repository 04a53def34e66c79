/*
 * Follows an Outlook send from the moment the server has taken the message to one of its three
 * ends: a Sent copy confirms it, a bounce fails it with a notice, or ten silent minutes make it a
 * draft again. A test brings a row into the state `sending`, then plays the server by filing a
 * copy or a bounce in its mailbox, or moves the clock and runs the sweep by hand. The results are
 * read from the cached lists, the database and the notices shown to the user. Where feed events
 * could end the send by another way, they are suppressed or the long poll is stopped first.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { deliverBounce, submitOutlookDraft } from '#local-backend/mail/sending/outlook-sends.ts'
import { dataOf } from '#tests/support/data-of.ts'
import { openSending, type Sending, WINDOW } from '#tests/support/mailbox/open-sending.ts'
import { SEND_ROUTE } from '#tests/support/queue/open-composer.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { _fetchAndUpdateBodies } from '../../sync/body-fetch.ts'
import { _emit } from '../../sync/sync-events.ts'
import { _inspectPossibleNdrs, isBounceSuspect } from './bounces.ts'
import { _sweepSendTimeouts } from './give-up-sweep.ts'
import { completeSendSuccess } from './send.ts'
import { _handleSendConfirmCandidates } from './send-confirmation.ts'

const MINUTE_MS = 60_000

/** Sends a message that Outlook has taken, and of which nothing more is heard. */
const openSilentSend = async () => {
  const world = await openSending('outlook', { outlook: 'silence' })
  const emailId = await world.upload('Report')
  await world.send('Report', emailId)
  await world.untilSettled()
  const box = world.mail.of('outlook')
  // The server's record is taken while the draft still exists: the tests build the copy or the
  // bounce from it, some of them after removing it from the box.
  const draft = box.find(emailId)
  if (!draft) throw new Error('The server has no draft')
  return { ...world, emailId, box, draft }
}

/**
 * Asks the database itself, because a row that is being sent shows neither among the drafts nor in
 * Sent.
 */
const listSending = ({ query }: Sending) => query(`SELECT subject FROM emails WHERE draft_state = 'sending'`)

// `confirmSend` has a way for each kind. A copy in a row of its own makes it delete the draft's
// row; without such a row it only takes the draft's row out of Drafts.
test.for(['with the same id', 'with another id'] as const)('a Sent copy %s ends the wait', async kind => {
  const world = await openSilentSend()
  const { box, draft } = world
  expect([await world.shown('drafts'), await world.shown('sent'), listSending(world)]).toEqual([
    [],
    [],
    ['Report'],
  ])
  // Only the copy may end the wait here, not the feed's report that the draft is gone.
  box.withoutEvents(() => box.remove(draft.id))
  submitOutlookDraft(box, { ...draft, bcc: [], written: { html: null, text: '' } }, draft, `copy ${kind}`)
  await waitFor('the confirmation', () => listSending(world).length === 0)
  // The mark is cleared before the draft's row is deleted, so the end of `sending` does not yet
  // prove that one row is left.
  await waitFor(
    'one row',
    () => world.query('SELECT id FROM emails WHERE account_id = ?', world.accountId).length === 1,
  )
  expect([await world.shown('drafts'), await world.shown('sent')]).toEqual([[], ['Report']])
})

test("the snapshot of a save that was never uploaded does not keep out a copy with the draft's id", async () => {
  const world = await openSending('outlook', { outlook: 'copy with the same id' })
  const emailId = await world.upload('Uploaded')
  // The feed of Drafts would delete the row, and the snapshot with it.
  await world.mailbox.longPollService?.stop()
  // Offline, the save stays in the queue, so the send is queued while the server still has the
  // text 'Uploaded'.
  const goOnline = world.goOffline()
  await world.save('Waiting', emailId)
  await world.send('Final', emailId)
  goOnline()
  // As a string the list is compared whole: ['Final'] becomes 'Final', whereas two rows would give
  // 'Final,Final' and the wait would go on.
  await waitFor('the copy', async () => `${await world.shown('sent')}` === 'Final')
  expect(await world.shown('drafts')).toEqual([])
})

test('a row that is no draft any more confirms nothing outside Sent', async () => {
  const world = await openSilentSend()
  // Without a `sentRowId` the check falls back to the draft's own id. That row is not in Sent, so
  // `confirmSend` returns before it clears the mark.
  const candidate = {
    id: world.emailId,
    accountId: world.accountId,
    messageId: null,
    sendingSince: null,
    sentRowId: null,
  }
  await _handleSendConfirmCandidates(world.mailbox, [candidate])
  expect(listSending(world)).toEqual(['Report'])
})

test('a bounce gives the draft back and tells the user, also when the last save was not uploaded', async () => {
  const world = await openSending('outlook', { outlook: 'bounce' })
  const emailId = await world.upload('Report')
  const goOnline = world.goOffline()
  await world.save('Report', emailId)
  await world.send('Report', emailId)
  goOnline()
  await waitFor('the notice', () => world.failureNotices.length > 0)
  await world.untilSettled()
  expect(world.failureNotices).toEqual([
    { subject: 'Report', emailId, accountId: world.accountId, folderId: world.folderId('drafts') },
  ])
  // The list shows a row's state after its subject: a bounced draft reads 'Report send_failed',
  // one that was merely given up reads 'Report'.
  expect([await world.shown('drafts'), await world.shown('sent')]).toEqual([['Report send_failed'], []])
})

test('a bounce that comes while the send is closed out is not taken back', async () => {
  const world = await openSilentSend()
  const { mailbox, emailId } = world
  const { storage } = world.stores()
  // Fails the send between the read and the return, so the caller goes on with a row that was read
  // before the bounce was recorded.
  const bounceAfterRead = async (id: string) => {
    const row = await storage.getEmail(id)
    await storage.failEmailSending(id)
    return row
  }
  // The real storage is the prototype, so `getEmail` alone is replaced and the other methods are
  // still found. The replacement calls the real object and thus does not call itself.
  mailbox.storage = Object.create(storage, { getEmail: { value: bounceAfterRead } })
  const closeOut = completeSendSuccess(mailbox, world.message('Report', { emailId }), {
    messageId: emailId,
    platform: 'outlook',
  })
  // The plain storage comes back even when the close-out throws, and before the lists are read.
  await closeOut.finally(() => Object.assign(mailbox, { storage }))
  expect(await world.shown('drafts')).toEqual(['Report send_failed'])
})

test('a bounce finds a draft whose Message-ID no sync has read', async () => {
  const world = await openSilentSend()
  // This has to happen before the bounce is delivered, so that the cached row has no Message-ID to
  // compare with the one the bounce names.
  world.query('UPDATE emails SET message_id = NULL')
  deliverBounce(world.box, world.draft)
  await waitFor('the notice', () => world.failureNotices.length > 0)
  expect(await world.shown('drafts')).toEqual(['Report send_failed'])
})

test('a bounce whose text could not be read when it came is read again before the send is given up', async () => {
  const world = await openSilentSend()
  const { mailbox, box, draft, emailId, clock } = world
  const { api } = mailbox
  const asked: string[] = []
  // Reads of the draft itself pass through; any other read is noted and fails, which here hits the
  // text of the bounce.
  const readEmail: typeof api.readEmail = async query => {
    if (query.emailId === emailId) return api.readEmail(query)
    asked.push(query.emailId)
    throw new Error('The server is busy')
  }
  Object.assign(mailbox, { api: { ...api, readEmail } })
  const { id } = deliverBounce(box, draft)
  // Waiting for the failed read matters: without it, the row could still be `sending` just because
  // nobody had looked at the bounce yet.
  await waitFor('the attempt', () => asked.includes(id))
  await world.untilSettled()
  expect(listSending(world)).toEqual(['Report'])
  Object.assign(mailbox, { api })
  // Ten minutes reach the limit of the wait. A sweep that did not read the bounce again would
  // leave a plain 'Report' and no notice.
  clock.advance(10 * MINUTE_MS)
  await _sweepSendTimeouts(mailbox)
  expect([await world.shown('drafts'), world.failureNotices.length]).toEqual([['Report send_failed'], 1])
})

test('a message that came back once and is sent again does not come back because of its old report', async () => {
  const world = await openSilentSend()
  const { mailbox, box, draft, emailId, clock, failureNotices } = world
  deliverBounce(box, draft)
  await waitFor('the notice', () => failureNotices.length > 0)
  await world.send('Other', await world.upload('Other'))
  await world.untilSettled()
  // Counted from the sending of 'Other', 'Report' leaves again at minute 9. At minute 11 'Other'
  // is over its ten minutes and 'Report' is 2 minutes old; at minute 20 'Report' is 11 minutes old
  // and ends too.
  clock.advance(9 * MINUTE_MS)
  await world.send('Report', emailId)
  await world.untilSettled()

  clock.advance(2 * MINUTE_MS)
  await _sweepSendTimeouts(mailbox)
  expect([await world.shown('drafts'), listSending(world)]).toEqual([['Other'], ['Report']])
  clock.advance(9 * MINUTE_MS)
  await _sweepSendTimeouts(mailbox)
  // 'Report' has no `send_failed` here, and the single notice is that of the first bounce: the
  // second sending ended by silence, not by the old report still in the mailbox.
  expect([(await world.shown('drafts')).toSorted(), failureNotices.length]).toEqual([['Other', 'Report'], 1])
})

test('the bounce of another message changes nothing, and two of this one are one failure', async () => {
  const world = await openSilentSend()
  const { box, draft, accountId } = world
  // Files a bounce without an event and hands it to the inspection directly, so the test decides
  // when it is looked at and can await the result.
  const inspect = (messageId: string) => {
    const { id, subject } = box.withoutEvents(() => deliverBounce(box, { subject: 'Report', messageId }))
    const email = { id, accountId, subject, folderId: '', threadId: null, from: null, date: '' }
    return _inspectPossibleNdrs(world.mailbox, {
      accountId,
      emails: [{ ...email, unread: true, isStarred: false, isDraft: false }],
    })
  }
  await inspect('<other@post.example>')
  expect(listSending(world)).toEqual(['Report'])
  // Both inspections start before either has ended, so neither can rely on the other having
  // already recorded the failure.
  await Promise.all([inspect(draft.messageId), inspect(draft.messageId)])
  expect([await world.shown('drafts'), world.failureNotices.length]).toEqual([['Report send_failed'], 1])
})

// Either the sender or the subject is enough for a suspicion. The last two rows mark the limits:
// the word further on in a subject does not count, nor does an address that merely starts like the
// Exchange one.
test.for([
  ['MicrosoftExchange329e71ec@corp.example', 'Hello', true],
  ['Mail <MAILER-DAEMON@post.example>', 'Hello', true],
  ['ada@post.example', 'Undeliverable: Plans', true],
  ['ada@post.example', 'Re: undeliverable parcels', false],
  ['microsoftexchange-news@post.example', 'Hello', false],
] as const)('mail from %s with the subject "%s" may be a bounce: %s', ([from, subject, isSuspect]) => {
  expect(isBounceSuspect({ from, subject })).toBe(isSuspect)
})

test('after ten silent minutes the message is a draft again, counted from when the server took it', async () => {
  const world = await openSending('outlook', { outlook: 'silence' })
  const { clock, mailbox } = world
  const emailId = await world.upload('Report')
  const goOnline = world.goOffline()
  await world.send('Report', emailId)
  // Thirty minutes are three times the limit, yet the sweep must leave the row alone, as the
  // message has not reached the server.
  clock.advance(30 * MINUTE_MS)
  await _sweepSendTimeouts(mailbox)
  expect(listSending(world)).toEqual(['Report'])

  goOnline()
  await world.untilSettled()
  // At 9 min 59 s after the server took it the message still waits; the further minute makes it 10
  // min 59 s. Counted from the press of the button it would already be at 39 min 59 s.
  clock.advance(10 * MINUTE_MS - 1000)
  await _sweepSendTimeouts(mailbox)
  expect(listSending(world)).toEqual(['Report'])
  clock.advance(MINUTE_MS)
  // The test calls no sweep this time, so the message has to become a draft without its help.
  await waitFor('the draft', async () => `${await world.shown('drafts')}` === 'Report')
})

test('a message that was sent while the clock was an hour fast is a draft again as soon', async () => {
  const world = await openSilentSend()
  // The mark now lies 60 minutes ahead, and still 50 minutes ahead after the ten that follow.
  // `measureSendingMs` gives 0 both times, so the end of the wait cannot rest on that mark alone.
  world.clock.advance(-60 * MINUTE_MS)
  await _sweepSendTimeouts(world.mailbox)
  expect(listSending(world)).toEqual(['Report'])
  world.clock.advance(10 * MINUTE_MS)
  await _sweepSendTimeouts(world.mailbox)
  expect(await world.shown('drafts')).toEqual(['Report'])
})

test('minutes without a network do not count: the copy may be there by now', async () => {
  const world = await openSilentSend()
  const { box, draft } = world
  const goOnline = world.goOffline()
  world.clock.advance(30 * MINUTE_MS)
  await _sweepSendTimeouts(world.mailbox)
  expect(listSending(world)).toEqual(['Report'])
  box.withoutEvents(() => box.remove(draft.id))
  submitOutlookDraft(
    box,
    { ...draft, bcc: [], written: { html: null, text: '' } },
    draft,
    'copy with another id',
  )
  goOnline()
  // The clock shows 30 minutes, but this first sweep after the return must not give the message
  // up, or the copy filed meanwhile would find a draft that could be sent twice.
  await _sweepSendTimeouts(world.mailbox)
  await waitFor('the confirmation', () => listSending(world).length === 0)
  expect([await world.shown('drafts'), await world.shown('sent')]).toEqual([[], ['Report']])
})

test.for([
  ['an open outcome', json({ status: 0, sent: 'unknown' }), 'dropped'],
  ['a time-out of the service', json({}, 504), 'dropped'],
  ['a time-out of the service', json({}, 504), 'tried again'],
] as const)("after %s a copy with the draft's id lands, and stays once the send is $2", async row => {
  const world = await openSending('outlook')
  const box = world.mail.of('outlook')
  const emailId = await world.upload('Report')
  await world.mailbox.longPollService?.stop()
  const [, answer, way] = row
  // Neither answer tells whether the message has left. The planned answer takes the place of a
  // real submission, so the test files the copy itself.
  world.backend.faults.plan(SEND_ROUTE, { answer })
  // The copy is dated by a server whose clock is behind ours.
  box.deliver({
    id: emailId,
    subject: 'Report',
    folderIds: [box.folderId('sent')],
    date: Date.now() - MINUTE_MS,
  })
  const { opId } = await world.send('Report', emailId)
  await waitFor('the copy', async () => (await world.list('sent')).length === 1)
  expect(await world.shown('drafts')).toEqual([])
  // The account was missing from the lists for a while.
  if (way === 'dropped') await world.stores().opsService.disconnectAccount(world.accountId)
  const { opsDiscardOp, opsRetryDead } = world.handlers
  expect(await dataOf((way === 'dropped' ? opsDiscardOp : opsRetryDead)(WINDOW, opId))).toBe(true)
  await world.untilSettled()
  expect([await world.shown('drafts'), await world.shown('sent')]).toEqual([[], ['Report']])
  // A single request also after 'tried again': the copy shows that the message has left, so the
  // retry must not submit it once more.
  expect(world.backend.requests.to(SEND_ROUTE)).toHaveLength(1)
})

test('when no copy tells whether a message has left, its last words stay, whatever the draft on the server says', async () => {
  const world = await openSending('outlook')
  const emailId = await world.upload('Draft')
  world.backend.faults.plan(SEND_ROUTE, { answer: json({ status: 0, sent: 'unknown' }) })
  const { opId } = await world.send('Final', emailId)
  await waitFor('the failure', async () => `${await world.shown('drafts')}` === 'Final send_failed')
  expect(await dataOf(world.handlers.opsDiscardOp(WINDOW, opId))).toBe(true)
  // The server's draft was uploaded as 'Draft'. The star gives the sync a change of it to read,
  // which must not replace the words 'Final'.
  world.mail.of('outlook').update(emailId, { starred: true })
  await world.sync('drafts')
  expect(await world.shown('drafts')).toEqual(['Final'])
  // Dropping the send takes the `send_failed` state off the row, but the draft stays listed as
  // failed.
  expect(await dataOf(world.handlers.listFailedDraftIds(WINDOW, world.accountId))).toEqual([emailId])
})

test('what a slow sync has read of the draft does not bring it back after the send', async () => {
  const world = await openSending('outlook', { outlook: 'copy with the same id' })
  const { accountId, api, stores } = world
  const emailId = await world.upload('Draft')
  // Read before the send, this is the draft as a slow sync would still hold it when the message is
  // already in Sent.
  const stale = await api.readEmail({
    emailId,
    accountId,
    accountEmail: world.mail.of('outlook').owner.address,
  })
  await world.mailbox.longPollService?.stop()
  await world.send('Final', emailId)
  await waitFor('the copy', async () => `${await world.shown('sent')}` === 'Final')

  const { context } = stores().syncManager
  // The stale draft comes in by two ways, first as news of the sync and then as the result of a
  // body fetch; neither may put the row back into Drafts or change its subject.
  _emit(context, 'newEmails', { accountId, emails: [stale], byFolder: {}, newlyAddedIds: [] })
  const emailApi = { ...api, readEmailBatch: async () => [stale] }
  await _fetchAndUpdateBodies({ ...context, emailApi }, accountId, [emailId])
  expect([await world.shown('drafts'), await world.shown('sent')]).toEqual([[], ['Final']])
})
