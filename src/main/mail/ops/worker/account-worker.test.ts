/*
 * Runs the queue of mail changes against a local backend and checks what reaches the server, what
 * stays in storage and what the listeners hear. A typical test plans faults for a route, enqueues
 * changes, waits for a row count or a report, and then compares requests, rows and reports.
 * Planned faults are used up in order, so they must be in place before the changes leave. Tests
 * about exact waits drive a manual clock, while the others shorten the delays and run in real
 * time. The last test checks the semaphore and the keyed mutex on their own.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { json, ok, refusal } from '#local-backend/answers.ts'
import type { Fault } from '#local-backend/http/faults.ts'
import { trackingService } from '#main/foundation/tracking/service.ts'
import { parseRecipientRefusal } from '#shared/mail/refused-recipients.ts'
import { Semaphore } from '#shared/semaphore.ts'
import { sumOf } from '#shared/sum-of.ts'
import { isMaybeApplied } from '#shared/types/op-queue.ts'
import { composeData } from '#tests/support/compose-data.ts'
import { changeIn, sendFrom } from '#tests/support/mailbox/mailbox-changes.ts'
import { manualClock } from '#tests/support/manual-clock.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { change } from '#tests/support/queue/open-op-queue.ts'
import { OPS_USER, openOps } from '#tests/support/queue/open-ops.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { RateLimitGate } from '../../sync/rate-limit-gate.ts'
import { KeyedMutex } from './keyed-mutex.ts'
import { RETRY_DELAYS } from './retry-delays.ts'

/**
 * The same string plans a fault for a route and looks up the requests that reached it, so it has
 * to match the method and path exactly.
 */
const ARCHIVE = 'POST /api/vu-zodar/emails/archive-batch'
const JUNK = 'POST /api/vu-zodar/emails/move-to-junk'
const MARK_READ = 'POST /api/vu-zodar/emails/mark-read-batch'
const SEND = 'POST /api/vu-zodar/emails/send'
const STAR = 'POST /api/vu-zodar/emails/toggle-star-batch'

/**
 * The options come after the api, so a test can replace delays, clock, gate or listeners for its
 * own queue.
 */
const openQueue = async (options: Parameters<typeof openOps>[0] = {}) => {
  const { api, backend, mail } = await openMailApi({ messagesPerMailbox: 20 })
  // Reads the request log at the time of the call, one number for each archive request in order of
  // arrival. Call it after the wait for the changes, or later batches are missing.
  const batchSizes = () =>
    backend.requests.to(ARCHIVE).map(request => (request.json() as { items: unknown[] }).items.length)
  return { ...(await openOps({ api, ...options })), backend, box: mail.of('outlook'), batchSizes }
}

test('changes that follow each other leave in one batch, twenty at most, and none overtakes another', async () => {
  const { run, box, untilCount, batchSizes, heard } = await openQueue()
  const archives = (length: number) => Array.from({ length }, () => changeIn(box, 'archive', {}))
  const silent = changeIn(box, 'archive', {}, { silentSuccess: true })
  await run(...archives(21), changeIn(box, 'star', { isStarred: true }), ...archives(1), silent)
  await untilCount('confirmed', 24)
  // The first 20 of the 21 archives fill a batch. The 21st leaves alone, because the star behind
  // it ends the leading run, and the last two archives may not jump over that star to join it.
  expect(batchSizes()).toEqual([20, 1, 2])
  // The worker flushes its report after the whole pass, so the rows can be confirmed a moment
  // before the report is there.
  await waitFor('the report', () => heard.successes[0])
  // 23 archives were sent, but the one with silentSuccess is left out of the count, which makes
  // 22.
  expect(heard.successes.map(({ groups }) => groups)).toEqual([
    [
      { opType: 'archive', count: 22 },
      { opType: 'star', count: 1 },
    ],
  ])
})

test('the second attempt of a change does not undo what the user has done since', async () => {
  // The 200 ms between the attempts leave the newer change time to be sent first. If the old one
  // then landed last, the message would end up starred.
  const { run, box, backend, untilCount } = await openQueue({ delays: { backoffMs: () => 200 } })
  const server = Promise.withResolvers<void>()
  backend.faults.plan(STAR, { heldUntil: server.promise, answer: refusal(503, 'busy') })
  const emailId = box.deliver().id
  const star = (isStarred: boolean) => run(changeIn(box, 'star', { isStarred }, { emailId }))
  await star(true)
  // The first change has to be on its way before the second is made, or the two could meet in the
  // queue without any attempt to repeat.
  await untilCount('running', 1)
  await star(false)
  server.resolve()
  await untilCount('confirmed', 2)
  expect(box.find(emailId)?.starred).toBe(false)
})

test('the steps of an undo are not reported as changes of their own', async () => {
  const { run, box, heard } = await openQueue()
  const undo = changeIn(box, 'not-spam', {}, { undoOf: { opId: 'archive', createdAt: Date.now() } })
  // The star is there to bring about a report. With the undo step alone, the wait below would have
  // nothing to wait for.
  await run(undo, changeIn(box, 'star', { isStarred: true }))
  await waitFor('the report', () => heard.successes[0])
  expect(heard.successes.flatMap(({ groups }) => groups)).toEqual([{ opType: 'star', count: 1 }])
})

test('changes of a batch that were not answered or put off are sent again, and a refused one is reported once', async () => {
  const delays = { networkMs: () => 0, backoffMs: () => 0, providerMs: () => 0 }
  const { run, box, backend, untilCount, batchSizes, heard, storage, ops } = await openQueue({ delays })
  const inputs = Array.from({ length: 5 }, () => changeIn(box, 'archive', {}))
  // The second message is skipped on purpose: the planned answer names it neither as done nor as
  // failed.
  const [done, , refused, throttled, busy] = inputs.map(({ emailId }) => emailId)
  // The first message is in both lists, with a conflict here and as a success below. The success
  // counts, so it is not sent again.
  const failed = [
    { email_id: done, error_code: 'conflict' },
    { email_id: refused, error_code: 'email_not_found' },
    { email_id: throttled, error_code: 'slow_down', retryable: true },
    { email_id: busy, error_code: 'provider_unavailable' },
  ]
  backend.faults.plan(ARCHIVE, { answer: ok({ results: { success: [done], failed } }) })
  await run(...inputs)
  await untilCount('confirmed', 4)
  // The failures are read below without a wait. The stop of a worker waits for the running pass
  // within its budget and then flushes the report.
  await ops.stop()
  // Of the five, one is done and one refused for good, so the second request carries the three
  // others.
  expect(batchSizes()).toEqual([5, 3])
  // Only the throttled change has used up an attempt. The one without an answer and the one whose
  // provider was unavailable are repeated at no cost, and the refused one has no row left.
  expect((await storage.listOutbox()).map(row => row.attemptCount)).toEqual([0, 0, 1, 0])
  expect(heard.failures).toMatchObject([{ groups: [{ opType: 'archive', errorClass: 'gone', count: 1 }] }])
})

test('a mark that comes with the opening of a message fails silently: some shared folders take none', async () => {
  const { ops, wake, box, backend, heard, storage } = await openQueue()
  const { accountId } = box
  const { id: emailId } = box.deliver()
  const failed = [{ email_id: emailId, error_code: 'invalid_request' }]
  // Both routes give the same refusal, so the difference in reporting comes from the change and
  // not from the answer.
  for (const route of [MARK_READ, STAR] as const)
    backend.faults.plan(route, { answer: ok({ results: { success: [], failed } }) })
  await ops.markRead({ accountId, emailId, isRead: true, source: 'auto_read' })
  wake(accountId)
  // A silent failure sends no report to wait for, so the empty outbox has to show that the refusal
  // has been dealt with.
  await waitFor('the refusal', async () => (await storage.listOutbox()).length === 0)
  await ops.toggleStar({ accountId, emailId, isStarred: true })
  await waitFor('the report', () => heard.failures[0])
  // The array must match in length too, so a report about the mark would fail the test here.
  expect(heard.failures).toMatchObject([{ groups: [{ opType: 'star' }] }])
})

/**
 * What becomes of the row after one faulty answer: attempts used up, and seconds until the next
 * one. Where maybeApplied is absent, it is expected to be false. A dropped change has no row left
 * and is reported as failed.
 */
type Next = Readonly<{ attempts: number; waitS: number; maybeApplied?: true; lastError?: string }> | 'dropped'

/**
 * The answer asks for a wait of 7200 seconds, but the row is expected to wait 900, so a provider
 * cannot put off a change for as long as it likes.
 */
const OUTAGE = { error_code: 'provider_outage', provider: 'microsoft', retry_after_seconds: 7200 }
/**
 * Server errors, the HTML 403 and both 429s use up an attempt. Lost answers, login trouble and a
 * provider outage do not. A 429 sets the wait only above the usual first 5 seconds: 12 stays 12,
 * but 1 becomes 5. An empty 200 and a connection cut after the effect leave open whether the
 * server has made the change.
 */
const ANSWERS: readonly (readonly [string, Fault, Next])[] = [
  ['an HTML 403', { answer: { status: 403, body: '<h1>No pass</h1>' } }, { attempts: 1, waitS: 5 }],
  ['an HTML 502', { answer: { status: 502, body: '<h1>Bad gateway</h1>' } }, { attempts: 1, waitS: 5 }],
  ['a 500 without an envelope', { answer: json({ detail: 'oops' }, 500) }, { attempts: 1, waitS: 5 }],
  ['an empty body', { answer: { status: 200 } }, { attempts: 0, waitS: 2, maybeApplied: true }],
  ['a 401 without a word', { answer: { status: 401 } }, { attempts: 0, waitS: 2 }],
  ['a 429', { answer: { status: 429, headers: { 'retry-after': '12' } } }, { attempts: 1, waitS: 12 }],
  ['a 429 for a second', { answer: json({ retry_after_seconds: 1 }, 429) }, { attempts: 1, waitS: 5 }],
  [
    'an outage',
    { answer: json(OUTAGE, 503) },
    { attempts: 0, waitS: 900, lastError: 'provider_wait:outlook' },
  ],
  ['a cut connection', { drop: 'after-effect' }, { attempts: 0, waitS: 2, maybeApplied: true }],
  ['an expired login', { answer: json({ status: 'needs_reauth' }, 401) }, { attempts: 0, waitS: 15 }],
  ['a sign-out', { answer: json({ status: 1, data: { is_login: false } }) }, { attempts: 0, waitS: 2 }],
  ['a vanished message', { answer: refusal(404, 'email_not_found') }, 'dropped'],
]

test.each(ANSWERS)('after %s, alone and in a batch', async (name, fault, next) => {
  // Each answer is tried on a single change and on a batch of two, because the worker settles them
  // in different functions and both must leave the same rows.
  for (const [endpoint, opType, count] of [
    [JUNK, 'mark-spam', 1],
    [ARCHIVE, 'archive', 2],
  ] as const) {
    // The clock moves only when the test advances it, so the waits below come out as whole
    // seconds. The gate gets the same clock, or it would judge its throttling by another time.
    const clock = manualClock(Date.now() + 60_000)
    const rateLimitGate = new RateLimitGate(clock)
    const { run, box, backend, storage, storageCalls, heard } = await openQueue({ clock, rateLimitGate })
    backend.faults.plan(endpoint, fault)
    await run(...Array.from({ length: count }, () => changeIn(box, opType, {})))
    await clock.advance(0)
    // A pass reads the next deadline after it has settled its changes and flushed its report, so
    // this call shows that rows and reports can be compared.
    await waitFor('the end of the pass', () => storageCalls.includes('nextDeadlineAt'))

    const rows = (await storage.listOutbox()).map(row => ({
      ...row,
      attempts: row.attemptCount,
      waitS: ((row.nextRetryAt ?? 0) - clock.now()) / 1000,
      maybeApplied: isMaybeApplied(row),
    }))
    const isDropped = next === 'dropped'
    expect(rows).toMatchObject(
      isDropped ? [] : Array(count).fill({ status: 'queued', maybeApplied: false, ...next }),
    )
    // The batch of two makes one failure group with a count of 2, and an expired login asks for
    // one new login, not one for each change. The plain sign-out asks for none.
    expect(heard).toMatchObject({
      successes: [],
      failures: isDropped ? [{ groups: [{ opType, count }] }] : [],
      reauths: name === 'an expired login' ? [{ email: box.owner.address }] : [],
    })
    // The pattern picks the two 429s and the outage by the start of their names, so a renamed or
    // added entry of that kind must keep to it.
    expect(rateLimitGate.isThrottled(box.accountId)).toBe(/^(a 429|an outage)/.test(name))
  }
})

test('mail that is deleted for good is gone, also when only the second request has heard so', async () => {
  const { run, box, backend, heard } = await openQueue({ delays: { networkMs: () => 10 } })
  const [emailId = '', elsewhere = ''] = [1, 2].map(
    () => box.deliver({ folderIds: [box.folderId('trash')] }).id,
  )
  // This message is gone before any request is made. The other one is deleted by a request whose
  // answer gets lost, so its second attempt finds nothing.
  box.remove(elsewhere)
  backend.faults.plan('POST /api/vu-zodar/emails/delete', { drop: 'after-effect' })
  const apply = { folderWellKnownName: 'deleteditems' }
  await run(...[emailId, elsewhere].map(id => changeIn(box, 'delete-permanent', apply, { emailId: id })))
  // In one report or two: the second attempt may come after the end of the first run.
  const deletedCount = () => sumOf(heard.successes.flatMap(({ groups }) => groups.map(({ count }) => count)))
  // The wait also ends at a failure, so that an unwanted one shows up in the next check with its
  // content and not as a timeout.
  await waitFor('both to be reported', () => deletedCount() === 2 || heard.failures.length > 0)
  expect(heard.failures).toEqual([])
  expect(box.find(emailId)).toBeUndefined()
})

test('a draft that its server no longer has is discarded, and no failure', async () => {
  const { run, box, backend, heard, untilCount } = await openQueue()
  // The same answer drops a mark-spam change as failed in the table above. Here it means that the
  // goal is reached, so the row is confirmed.
  backend.faults.plan('POST /api/vu-zodar/emails/draft/delete', { answer: refusal(404, 'email_not_found') })
  await run(changeIn(box, 'delete-server-draft', { draftId: 'draft' }))
  await untilCount('confirmed', 1)
  expect(heard.failures).toEqual([])
})

test('the fifth server error ends a change, and the fourth after a day the wait for a provider', async () => {
  const attempts: number[] = []
  // The push returns the new length of the array, so the recorder doubles as a delay of 1, 2, 3
  // and then 4 ms.
  const backoffMs = (attempt: number) => attempts.push(attempt)
  const { run, enqueue, wake, box, backend, heard, storage, database } = await openQueue({
    delays: { backoffMs, providerMs: () => 0 },
  })
  backend.faults.plan(ARCHIVE, { answer: { status: 503 } }, 5)
  await run(changeIn(box, 'archive', {}), changeIn(box, 'archive', {}))
  await waitFor('the report', () => heard.failures[0])
  // Both archives share each request, so five requests use up the five faults. The fifth ends the
  // changes without asking for another wait, which is why the recorder stops at 4.
  expect([attempts, backend.requests.to(ARCHIVE).length]).toEqual([[1, 2, 3, 4], 5])

  backend.faults.plan(JUNK, { answer: json(OUTAGE, 503) }, 4)
  await enqueue(changeIn(box, 'mark-spam', {}))
  // Makes the row one day old, 86,400,000 ms, before the worker is woken. For a young row an
  // outage uses up no attempt, as the table above shows, but for this one the fourth outage is the
  // last.
  database.valuesOf(OPS_USER, 'UPDATE op_queue SET created_at = created_at - 86400000')
  wake(box.accountId)
  await waitFor('the second report', () => heard.failures[1])
  expect(backend.requests.to(JUNK)).toHaveLength(4)
  expect(heard.failures.flatMap(({ groups }) => groups)).toEqual([
    { opType: 'archive', errorClass: 'reject', count: 2 },
    { opType: 'mark-spam', errorClass: 'reject', count: 1 },
  ])
  expect([await storage.listOutbox(), heard.successes]).toEqual([[], []])
})

test('the attempts outlast a quarter of an hour, for which a mail server may make unknown senders wait', () => {
  // Five attempts have four waits between them. With the real delays these must add up to more
  // than 900,000 ms, so a shorter backoff or fewer attempts can break this.
  const waits = [1, 2, 3, 4].map(attempt => RETRY_DELAYS.backoffMs(attempt))
  expect(sumOf(waits)).toBeGreaterThan(15 * 60_000)
})

test('the waits for the network grow with each failure, and any answer makes them short again', async () => {
  const streaks: number[] = []
  const { run, box, backend, untilCount } = await openQueue({
    delays: { networkMs: streak => streaks.push(streak) },
  })
  for (const [round, failures] of [3, 1].entries()) {
    backend.faults.plan(JUNK, { drop: 'before-effect' }, failures)
    await run(changeIn(box, 'mark-spam', {}))
    await untilCount('confirmed', round + 1)
  }
  // The first change fails three times and then gets through, which ends the streak. Without that
  // reset the failure of the second change would be counted as 4.
  expect(streaks).toEqual([1, 2, 3, 1])
})

test('a failed send stays in the outbox, and tells what the user can do', async () => {
  const { run, box, backend, heard, storage } = await openQueue()
  const track = vi.spyOn(trackingService, 'track').mockReturnValue(undefined)
  // Restores the tracking service even when a check fails, so that later tests do not run with the
  // spy.
  onTestFinished(() => track.mockRestore())
  const code = 'unauthorized_from_identity'
  // The four faults meet the four sends in the order of planning. Each is planned once, so a send
  // that was tried again would take the fault of the next one or succeed.
  backend.faults.plan(SEND, { answer: refusal(403, code, 'Not yours', { from_identity_source: 'group' }) })
  backend.faults.plan(SEND, { answer: { status: 503 } })
  backend.faults.plan(SEND, { answer: json({}, 400) })
  const refused = { unresolved_recipients: ['al@post.example', 'bo@post.example'] }
  backend.faults.plan(SEND, { answer: refusal(422, 'send_outcome_unknown', 'Only some', refused) })
  const { accountId } = box
  const data = composeData({ accountId, accountEmail: box.owner.address, groupId: 'g', threadId: 't' })
  const sends = Array.from({ length: 3 }, () => sendFrom(box))
  await run(change('send', { composeData: data }, { accountId }), ...sends)
  const { sendFailures } = await waitFor('the report', () => heard.failures[0])
  // The first send belongs to a group conversation and was refused for its sender identity, so
  // both ways out are open to the user. The 503 ends a send at once, although other changes are
  // tried again after it.
  expect(sendFailures).toMatchObject([
    { subject: 'Plans', code, canResendFromOwnAddress: true, canPostToGroupConversation: true },
    { code: 'http_5xx', canResendFromOwnAddress: false },
    { errorClass: 'reject' },
    { code: 'send_outcome_unknown' },
  ])
  const rows = await storage.listOutbox()
  // Failed sends keep their rows as dead, while other changes leave the outbox when they fail.
  expect(rows.map(({ status }) => status)).toEqual(Array(4).fill('dead'))
  // The refused addresses survive in the stored error of the row, from which they can be read
  // again later.
  expect(parseRecipientRefusal(rows.at(-1)?.lastError ?? null)).toBe('al@post.example, bo@post.example')
  const deaths = track.mock.calls.filter(([name]) => name === 'mail_send_dead')
  // The third answer is an empty object without a code, so the event says none.
  expect(deaths.map(([, event]) => event?.code)).toEqual([code, 'http_5xx', 'none', 'send_outcome_unknown'])
})

test('damaged rows and throwing listeners do not hold up the rows behind them', async () => {
  const fail = () => {
    throw new Error('broken')
  }
  // The failure listener is not replaced, because the test still reads its reports from heard.
  const listeners = { onDrainSuccess: fail, onQueueChanged: fail, onDraftSyncState: fail }
  const { run, enqueue, box, database, untilCount, heard, backend } = await openQueue(listeners)
  await enqueue(changeIn(box, 'mark-read', { isRead: true }))
  await enqueue(sendFrom(box))
  // The statement has no condition, so it has to run while only the first two rows exist. The
  // broken JSON makes both unreadable, one an ordinary change and one a send.
  database.valuesOf(OPS_USER, `UPDATE op_queue SET payload_json = '{no'`)
  await run(
    changeIn(box, 'move', { targetFolderId: '' }),
    changeIn(box, 'draft-upsert', { composeData: composeData({ accountId: box.accountId }) }),
    changeIn(box, 'archive', {}),
  )
  await untilCount('confirmed', 2)
  expect(await waitFor('the report', () => heard.failures[0])).toMatchObject({
    groups: [{ opType: 'mark-read', errorClass: 'invalid' }, { opType: 'move' }],
    sendFailures: [{ errorClass: 'invalid' }],
  })
  // The draft and the archive make one request each. The two damaged rows and the move are given
  // up before anything is sent.
  expect(backend.requests.all).toHaveLength(2)
})

test('an idle worker asks nothing, and one that cannot go on looks again after five seconds', async () => {
  const clock = manualClock()
  const { run, wake, box, database, storageCalls, storage, untilLogged } = await openQueue({ clock })
  // Runs one pass and returns the timers that are armed after it. The deadline read may be noted
  // before its answer is back, so one more query gives the worker time to arm its timer.
  const pass = async (ms: number) => {
    storageCalls.length = 0
    await clock.advance(ms)
    await waitFor('the end of the pass', () => storageCalls.includes('nextDeadlineAt'))
    await storage.countByStatus()
    return clock.armedDelays()
  }
  wake(box.accountId)
  expect(await pass(0)).toEqual([])
  await run(changeIn(box, 'archive', {}))
  await pass(0)
  // Leaves a deadline that passed long ago and that the pass does not clear. Counted from now, the
  // delay would be 0 and the worker would spin, so it falls back to the storage delay of 5000 ms.
  database.valuesOf(OPS_USER, 'UPDATE op_queue SET confirmed_at = 1')
  wake(box.accountId)
  expect(await pass(0)).toEqual([5000])
  expect(await pass(5000)).toEqual([5000])
  expect(storageCalls).toEqual(['pickReadyWindow', 'nextDeadlineAt'])

  // From here on every update of a queue row fails, so the pass throws while it handles the
  // change.
  database.valuesOf(
    OPS_USER,
    `CREATE TRIGGER refuse BEFORE UPDATE ON op_queue BEGIN SELECT raise(FAIL, 'full'); END`,
  )
  await run(changeIn(box, 'mark-spam', {}))
  await clock.advance(0)
  // An aborted pass arms its timer without reading the next deadline, so the helper above would
  // wait in vain. The log line comes just before the timer is armed.
  await untilLogged('tick aborted')
  expect(clock.armedDelays()).toEqual([5000])
})

test('a change that fails while the network is in doubt is tried again, also when nothing else is heard of the network', async () => {
  const { ops, run, backend, box, untilCount } = await openQueue({ delays: { backoffMs: () => 10 } })
  // Going offline and online again leaves the network in doubt, and the worker then sends one
  // change in a pass and waits for a verdict.
  ops.reportNavigator(false)
  ops.reportNavigator(true)
  backend.faults.plan(STAR, { answer: refusal(503, 'busy') })
  await run(changeIn(box, 'star', { isStarred: true }))
  await untilCount('confirmed', 1)
  // The state is still in doubt at the end, so no verdict has woken the worker. The second request
  // came from the timer for the next deadline.
  expect([ops.getNetworkState(), backend.requests.to(STAR).length]).toEqual(['recovering', 2])
})

test('a result that finds the disk full is written once there is space again', async () => {
  const { run, box, database, backend, untilCount } = await openQueue({
    delays: { backoffMs: () => 0, storageMs: 10 },
  })
  const call = database.client.call.bind(database.client)
  const refused = new Set(['reschedule', 'markConfirmed'])
  database.client.call = async (store, method, args) => {
    // The delete is true only the first time for each name, so each of the two writes fails once
    // and then goes through.
    if (refused.delete(method))
      throw Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' })
    return call(store, method, args)
  }
  backend.faults.plan(STAR, { answer: refusal(503, 'busy') })
  await run(changeIn(box, 'star', { isStarred: true }))
  await untilCount('confirmed', 1)
  // An empty set proves that both writes did fail. Two requests, one refused and one accepted,
  // show that the write was repeated and not the change itself.
  expect([refused.size, backend.requests.to(STAR).length]).toEqual([0, 2])
})

test('a wake while the worker reads its next deadline is not lost', async () => {
  const clock = manualClock()
  const { enqueue, wake, box, database, storage } = await openQueue({ clock })
  await enqueue(changeIn(box, 'archive', {}, { initialNextRetryAt: clock.now() + 60_000 }))
  const call = database.client.call.bind(database.client)
  const reading = Promise.withResolvers<void>()
  database.client.call = (store, method, args) => {
    // Wakes the worker in the middle of its deadline read, when the pass no longer counts as
    // running and the wake arms a timer of its own.
    if (method === 'nextDeadlineAt') reading.resolve(wake(box.accountId))
    return call(store, method, args)
  }
  wake(box.accountId)
  const advancing = clock.advance(0)
  await Promise.all([advancing, reading.promise])
  await storage.countByStatus()
  // The row is due in 60,000 ms. If the worker armed that delay without looking for an earlier
  // timer, it would replace the 0 of the wake.
  expect(clock.armedDelays()).toEqual([0])
})

test('a freed slot or key goes to the call that has waited longest', async () => {
  const semaphore = new Semaphore(2)
  const mutex = new KeyedMutex()
  const order: string[] = []
  const work = async (key: string, name: string) => {
    await semaphore.acquire()
    const unlock = await mutex.acquire(key)
    order.push(name)
    // The key is given back before the slot. The second call already holds a slot and waits for
    // the key, so it goes ahead of the third, which still waits for a slot.
    unlock()
    semaphore.release()
  }
  const unlockA = await mutex.acquire('a')
  const works = [work('a', 'first'), work('a', 'second'), work('b', 'third')]
  // The first two calls take both slots as soon as they are made, so the third waits for a slot
  // although its own key is free.
  expect(semaphore.waitersCount()).toBe(1)
  // Gives the first two calls a turn to get from the semaphore to the queue of the held key before
  // it is freed.
  await Promise.resolve()
  unlockA()
  await Promise.all(works)
  expect(order).toEqual(['first', 'second', 'third'])
  expect([mutex.isHeld('a'), semaphore.inUseCount()]).toEqual([false, 0])
  // A release without an acquire throws, because it would otherwise let more calls run at once
  // than the limit allows.
  expect(() => semaphore.release()).toThrow('no acquired slot')
  expect(() => new Semaphore(0)).toThrow('got 0')
})
