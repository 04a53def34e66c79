/*
 * Checks that snoozed conversations come back into the Inbox when they should, and stay hidden
 * otherwise. Most tests snooze a conversation, alter what the server or the clock says, and run a
 * folder sync, which starts the comparison with the server. The sync does not wait for the
 * comparison to end, so its results are polled for. The last two tests call
 * `_reconcileSnoozeProjection` directly, because they check what it returns, tracks and writes for
 * a given answer. Time moves through the mailbox's own clock, and through a faked `Date` where the
 * local backend has to follow.
 */
import { expect, test, vi } from 'vitest'
import { ok, refusal } from '#local-backend/answers.ts'
import { snoozes } from '#local-backend/mail/snoozes.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { setTracker } from '#main/foundation/tracking/facade.ts'
import { configureSnoozeGate } from '#shared/mail/snooze.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { cutOffBackend, OUTAGES } from '#tests/support/cut-off-backend.ts'
import { dataOf } from '#tests/support/data-of.ts'
import { openImapMailCalls, openMailCalls } from '#tests/support/mailbox/open-mail-calls.ts'
import { switchSnooze } from '#tests/support/snooze-gate.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { _reconcileSnoozeProjection } from './projection-repair.ts'

const ROUTE = 'POST /api/vu-zodar/threads/snooze/reconcile'
const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS

const trackRepairs = () => {
  const outcomes: unknown[] = []
  setTracker(undefined)
  setTracker({
    track(name, properties) {
      // The 22 characters cut off are the prefix `mail_snooze_reconcile_`, so
      // `mail_snooze_reconcile_failed` is kept as `failed`.
      if (name.startsWith('mail_snooze_reconcile_')) outcomes.push({ name: name.slice(22), ...properties })
    },
  })
  afterUse(() => setTracker(undefined))
  return outcomes
}

test('a snoozed IMAP conversation returns when it is due, also when nothing ran at that time', async () => {
  switchSnooze(true)
  const opened = await openImapMailCalls()
  const { accountId, backend, call, clock, connectOtherClient, open, service, stores } = opened
  const client = await connectOtherClient()
  for (const subject of ['Tea', 'Cake'])
    await client.append(
      'INBOX',
      `From: ben@mail.test\r\nSubject: ${subject}\r\nMessage-ID: <${subject}@t>\r\n\r\n.`,
    )
  const asked = () => backend.requests.to(ROUTE).length
  // The passing time starts runs of its own, which may have looked before the last change.
  const fresh = { bypassThrottle: true, rerunAfterInFlight: true }
  const sync = (force = false) =>
    stores().syncManager.updateFolder(accountId, 'INBOX', force ? { force } : fresh)
  const list = async () =>
    (await stores().storage.getEmailsForFolder(accountId, 'INBOX', { limit: 9 })).emails
  const subjects = async () => (await list()).map(({ subject }) => subject).toSorted()
  await sync(true)
  expect(await subjects()).toEqual(['Cake', 'Tea'])
  const snooze = async (waitMs: number) => {
    const threadId = (await list()).find(({ subject }) => subject === 'Tea')?.threadId ?? ''
    const snoozedUntil = new Date(Date.now() + waitMs).toISOString()
    await dataOf(call.snoozeThread({ accountId, platform: 'imap', threadId, snoozedUntil }))
    expect(await subjects()).toEqual(['Cake'])
    return threadId
  }
  /** Moves the clocks of the client and the local backend. No snooze ends before, however slow the machine is. */
  const pass = (ms: number) => {
    clock.advance(ms)
    vi.setSystemTime(clock.now())
  }
  // Only `Date` is faked. The timers stay real, since the polling of `waitFor` and the connections
  // would otherwise stand still.
  vi.useFakeTimers({ toFake: ['Date'], now: clock.now() })
  afterUse(() => vi.useRealTimers())

  const due: string[] = []
  stores().syncManager.on('snoozeResurfaced', ({ threadIds }) => void due.push(...threadIds))
  const firstId = await snooze(MINUTE_MS)
  await sync()
  await waitFor('the comparison at the start', () => asked() === 1)
  await sync()
  // The second sync asks nothing: the next regular comparison of an IMAP account is half an hour
  // away, and the snooze still has a minute to run.
  expect([asked(), await subjects()]).toEqual([1, ['Cake']])
  // The time now reaches `snoozedUntil`, and `isOverdue` counts equality as due. The next sync
  // therefore asks the server a second time, long before the half hour is over.
  pass(MINUTE_MS)
  await sync()
  await waitFor('the return', async () => (await subjects()).length === 2)
  expect(asked()).toBe(2)
  await waitFor('the news of the return', () => due.length > 0)
  pass(MINUTE_MS)
  await sync()
  // The return is told once. `releaseHide` notes a due conversation only when it has really
  // cleared a snooze, and a later sync finds none to clear.
  expect(due).toEqual([firstId])

  await snooze(MINUTE_MS)
  await service.close()
  // The snooze ends while the mailbox is closed, so no sync could notice it at that moment. One
  // comparison after the reopening, the third request in all, has to make up for it.
  pass(MINUTE_MS)
  await open()
  await sync()
  await waitFor('the return', async () => (await subjects()).length === 2)
  expect(asked()).toBe(3)
  expect(await dataOf(call.listResurfaced({ accountId }))).toEqual([])

  await snooze(HOUR_MS)
  // `header` may hold several lines, joined by a line break as in the third answer below.
  const answer = (id: string, header: string) =>
    client.append(
      'INBOX',
      `From: ben@mail.test\r\nSubject: Re: Tea\r\nMessage-ID: <${id}@t>\r\n${header}\r\n\r\n.`,
    )
  await answer('first', 'References: <Tea@t>')
  await sync()
  // The three are Cake, Tea and the first answer. The snooze had an hour left, so the answer is
  // what ended it.
  await waitFor('the answered conversation', async () => (await subjects()).length === 3)

  // This answer names only the message before it, and not how the conversation began.
  await snooze(HOUR_MS)
  await answer('second', 'In-Reply-To: <first@t>')
  await sync()
  await waitFor('the answered conversation', async () => (await subjects()).length === 4)

  // Another device has shown the next answer already, and has put the conversation off again.
  await snooze(HOUR_MS)
  const [snoozed] = await stores().storage.listSnoozeReconcileTargets(accountId)
  const threadId = snoozed?.threadId ?? ''
  pass(MINUTE_MS)
  // The order of the times matters: the snooze here, a minute later this answer, and another
  // minute later the snooze of the other device. The answer is thus newer than the snooze that
  // this device knows, but older than the one on the server. Its `Date` header states that time
  // explicitly.
  await answer('third', `In-Reply-To: <second@t>\r\nDate: ${new Date().toUTCString()}`)
  pass(MINUTE_MS)
  const kept = backend.store.of(snoozes)
  const { account } = kept.find({ accountId }, threadId) ?? {}
  if (!account) throw new Error('It is not snoozed')
  const until = Date.now() + 2 * HOUR_MS
  // Changes the backend alone, as another device would. The comparison must store this later
  // snooze and look again whether it is answered. With the first look only, it would call
  // `unsnoozeThread` and end a snooze that the user has just chosen.
  kept.start(account, threadId, until)
  await sync()
  await waitFor('the later snooze', async () => {
    const known = await stores().storage.getThreadSnooze(accountId, threadId)
    return known?.snoozedUntil === new Date(until).toISOString()
  })
  expect(await subjects()).toEqual(['Cake'])
  // The server's snooze is untouched too, so the old answer has not cancelled it.
  expect(kept.find({ accountId }, threadId)).toMatchObject({ snoozedUntil: until })
})

test('an IMAP conversation returns that another device has brought back, also after a failed comparison', async () => {
  switchSnooze(true)
  const { accountId, backend, call, clock, connectOtherClient, mailbox, stores } = await openImapMailCalls()
  const client = await connectOtherClient()
  await client.append('INBOX', 'From: ben@mail.test\r\nSubject: Tea\r\nMessage-ID: <tea@t>\r\n\r\n.')
  const { storage, syncManager } = stores()
  const sync = () =>
    syncManager.updateFolder(accountId, 'INBOX', { bypassThrottle: true, rerunAfterInFlight: true })
  const list = async () => (await storage.getEmailsForFolder(accountId, 'INBOX', { limit: 9 })).emails
  await sync()
  const [email] = await list()
  const threadId = email?.threadId ?? ''
  // A day is longer than all the time that passes in this test. The snooze never becomes overdue,
  // and only the regular comparison can discover that it was ended elsewhere.
  const snoozedUntil = new Date(Date.now() + 24 * HOUR_MS).toISOString()
  const kept = backend.store.of(snoozes)
  /** Waits for the end of a comparison, which sets the time of the next one. */
  const untilCompared = () =>
    waitFor('the end of the comparison', () => Number.isFinite(mailbox.nextSnoozeRepairAt.get(accountId)))
  const snoozeAndBringBack = async () => {
    await dataOf(call.snoozeThread({ accountId, platform: 'imap', threadId, snoozedUntil }))
    const snooze = kept.find({ accountId }, threadId)
    if (!snooze) throw new Error('It is not snoozed')
    // Cancels on the backend only, so this device keeps hiding the conversation until it asks.
    kept.cancel(snooze)
  }

  backend.faults.plan(ROUTE, { answer: refusal(500, 'snooze_reconcile_unavailable') })
  await snoozeAndBringBack()
  await sync()
  await untilCompared()
  // The two waits match the two intervals. After the failed comparison the next one is due in a
  // minute, and after a successful one in 30 minutes, which the hour covers.
  for (const waitMs of [MINUTE_MS, HOUR_MS]) {
    expect(await list()).toEqual([])
    clock.advance(waitMs)
    await sync()
    await waitFor('the return', async () => (await list()).length === 1)
    await untilCompared()
    // Must follow the end of the comparison, since one still running could already take up the new
    // snooze and spoil the next round.
    await snoozeAndBringBack()
  }
})

test('a conversation whose return was told while this device slept comes back without a restart', async () => {
  switchSnooze(true)
  const { mail, pull, stores } = await openMailCalls()
  const server = mail.of('gmail')
  const { accountId } = server
  const { threadId } = server.deliver()
  await pull(accountId, 'INBOX')
  const { storage, syncManager } = stores()
  const sync = () => syncManager.updateFolder(accountId, 'INBOX', { bypassThrottle: true })
  // After this sync, the comparison at the start is over.
  await sync()
  // The snooze ended an hour ago and is written to the storage alone. The backend does not know
  // it, so its answer lacks the conversation, and that releases it.
  const snoozedUntil = new Date(Date.now() - HOUR_MS).toISOString()
  const cycle = { snoozedUntil, snoozedAt: null, version: 1, resurfacedAt: null, effectiveSortAt: null }
  await storage.upsertThreadSnooze({ ...cycle, accountId, threadId, state: 'snoozed' })
  // The snooze record and the place in the Inbox are stored separately, so the test has to hide
  // the conversation itself.
  await storage.removeThreadFromFolder(threadId, accountId, 'INBOX')
  await sync()
  await waitFor('the return', async () => {
    const { emails } = await storage.getEmailsForFolder(accountId, 'INBOX', { limit: 9 })
    return emails.some(email => email.threadId === threadId)
  })
})

test.each(OUTAGES)(
  'a snoozed conversation returns at its time also %s, and stays afterwards',
  async outage => {
    switchSnooze(true)
    const { backend, call, mail, pull, stores, clock } = await openMailCalls()
    const server = mail.of('gmail')
    const { accountId } = server
    const { id, threadId } = server.deliver()
    await pull(accountId, 'INBOX')
    const { storage, syncManager } = stores()
    const listed = async () =>
      (await storage.getEmailsForFolder(accountId, 'INBOX', { limit: 9 })).emails.map(email => email.id)
    const sync = () => syncManager.updateFolder(accountId, 'INBOX', { bypassThrottle: true })
    const snoozedUntil = new Date(clock.now() + MINUTE_MS).toISOString()
    await dataOf(call.snoozeThread({ accountId, platform: 'gmail', threadId, snoozedUntil }))
    let returns = 0
    syncManager.on('snoozeResurfaced', () => void returns++)
    vi.useFakeTimers({ toFake: ['Date'], now: clock.now() })
    afterUse(() => vi.useRealTimers())
    // The state after a start without a network: nobody has told yet whether the user has snooze.
    configureSnoozeGate(() => Promise.reject(new Error('Not told yet')), getLogger('main'))
    const reconnect = cutOffBackend(backend, outage)
    await sync()
    // Not due yet, so an unreachable server is no reason to show the conversation.
    expect(await listed()).toEqual([])
    const snoozed = await dataOf(call.listSnoozedEmails({ accountId, platform: 'gmail' }))
    expect(snoozed).toMatchObject({
      emails: [{ id }],
      snoozedUntilByThread: { [threadId]: snoozedUntil },
      total: 1,
    })
    // Two minutes take the clock one minute past the end of the snooze. The request fails, and
    // `returnOverdue` brings the conversation back from what this device has stored.
    clock.advance(2 * MINUTE_MS)
    vi.setSystemTime(clock.now())
    await sync()
    await expect.poll(listed).toEqual([id])

    switchSnooze(true)
    reconnect()
    await sync()
    // Once the server can be reached again, its own news of the return must neither hide the
    // conversation nor tell the user a second time.
    expect([await listed(), returns]).toEqual([[id], 1])
  },
)

test('only an answer about this very account gives back what the server no longer hides', async () => {
  const outcomes = trackRepairs()
  switchSnooze(true)
  const { mail, mailbox, backend, pull, stores } = await openMailCalls()
  const server = mail.of('gmail')
  const { accountId } = server
  const account = { accountId, platform: 'gmail' }
  const repair = () => _reconcileSnoozeProjection(mailbox, account, 'folder_open')
  // Without any snooze the comparison ends before it tracks anything, so this call adds nothing to
  // `outcomes`.
  await repair()
  const deliver = () => server.deliver().threadId
  // `dropped` and `badge` are missing from the answer, `opened` is acknowledged in it, and
  // `waiting` has the text 'true' where only a real boolean counts.
  const [dropped, opened, badge, waiting] = [deliver(), deliver(), deliver(), deliver()]
  const archived = server.deliver()
  await pull(accountId, 'INBOX')
  const { storage } = stores()
  const cycle = {
    snoozedUntil: new Date().toISOString(),
    snoozedAt: '2026-02-01T08:00:00.000Z',
    version: 1,
    resurfacedAt: null,
  }
  for (const threadId of [dropped, opened, badge, waiting, archived.threadId]) {
    const state = threadId === badge ? 'resurfaced' : 'snoozed'
    await storage.upsertThreadSnooze({ ...cycle, accountId, threadId, state, effectiveSortAt: null })
    if (state === 'snoozed') await storage.removeThreadFromFolder(threadId, accountId, 'INBOX')
  }
  // Archived on the server after the pull, so this device still believes that the message belongs
  // in the Inbox. The repair restores it and then has to take it out again.
  server.update(archived.id, { folderIds: [] })
  const listed = async () => {
    const { emails } = await storage.getEmailsForFolder(accountId, 'INBOX', { limit: 9 })
    return emails.map(({ threadId }) => threadId)
  }
  const answer = (platform: string, address: string) => {
    const record = { snooze_state: 'none', snoozed_until: cycle.snoozedUntil, snoozed_at: cycle.snoozedAt }
    const threads = [
      { ...record, thread_id: opened, version: 3, resurface_acknowledged: true },
      { ...record, thread_id: archived.threadId, version: 3, resurface_acknowledged: true },
      { ...record, thread_id: waiting, version: 1, resurface_acknowledged: 'true' },
    ]
    return { answer: ok({ platform, account_email: address, threads }) }
  }
  const failures = [
    [{ answer: refusal(500, 'snooze_reconcile_unavailable') }, 'unavailable'],
    [answer('outlook', server.owner.address), 'identity_mismatch'],
    [answer('gmail', 'somebody@else.example'), 'identity_mismatch'],
  ] as const
  for (const [fault, reason] of failures) {
    backend.faults.plan(ROUTE, fault)
    // Otherwise the server would be asked again each minute.
    expect(await repair()).toBe(reason === 'identity_mismatch')
    expect(outcomes.at(-1)).toMatchObject({ name: 'failed', reason, failed_batches: 1, released: 0 })
    expect(await listed()).toEqual([badge])
  }

  // Platform and address differ from the account's only in case, which the comparison ignores.
  backend.faults.plan(ROUTE, answer('Gmail', server.owner.address.toUpperCase()))
  // The second call finds the first one running and returns at once, without asking or tracking.
  await Promise.all([repair(), repair()])
  // Released are `dropped`, `opened` and the archived conversation; consumed are the two
  // acknowledged ones. `badge` counts among the five asked about, but has nothing to release.
  expect(outcomes.slice(-2)).toMatchObject([
    { name: 'started', threads: 5, batches: 1 },
    { name: 'succeeded', trigger: 'folder_open', released: 3, consumed: 2 },
  ])
  // Three failed comparisons and one successful one, with two events each, make eight.
  expect(outcomes).toHaveLength(8)
  expect((await listed()).toSorted()).toEqual([badge, dropped, opened].toSorted())
  expect(await storage.getThreadSnooze(accountId, dropped)).toBeNull()
  expect(await storage.getThreadSnooze(accountId, opened)).toMatchObject({
    state: 'resurfaced',
    effectiveSortAt: cycle.snoozedUntil,
    acknowledged: true,
  })
  // Absence from the answer ends only a snooze that still hides its conversation. A badge stays
  // unacknowledged.
  expect(await storage.getThreadSnooze(accountId, badge)).toMatchObject({ acknowledged: false })
})

test('a conversation that is snoozed again while the server answers stays hidden', async () => {
  switchSnooze(true)
  const { mail, mailbox, api, pull, stores } = await openMailCalls()
  const server = mail.of('gmail')
  const { accountId } = server
  const { threadId } = server.deliver()
  await pull(accountId, 'INBOX')
  const { storage } = stores()
  const arm = (version: number) =>
    storage.upsertThreadSnooze({
      accountId,
      threadId,
      snoozedUntil: `2099-01-0${version}T08:00:00.000Z`,
      snoozedAt: `2026-01-0${version}T08:00:00.000Z`,
      version,
      resurfacedAt: null,
      state: 'snoozed',
      effectiveSortAt: null,
    })
  await arm(1)
  await storage.removeThreadFromFolder(threadId, accountId, 'INBOX')
  const { reconcileSnoozeThreads: askServer } = api
  Object.assign(api, {
    // Puts the second snooze exactly between the server's answer and its use. The answer lacks the
    // conversation and would release it, but the clearing names version 1, which is no longer
    // stored, so nothing is cleared.
    async reconcileSnoozeThreads(request: Parameters<typeof askServer>[0]) {
      const answer = await askServer(request)
      await arm(2)
      return answer
    },
  })
  await _reconcileSnoozeProjection(mailbox, { accountId, platform: 'gmail' }, 'folder_open')
  expect(await storage.getThreadSnooze(accountId, threadId)).toMatchObject({ state: 'snoozed', version: 2 })
  expect((await storage.getEmailsForFolder(accountId, 'INBOX', { limit: 9 })).emails).toEqual([])
})
