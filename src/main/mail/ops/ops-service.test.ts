/*
 * Runs the operation queue against a local backend and checks what reaches the server and what
 * stays in the stored rows when the network fails, the service stops or something is killed. Each
 * test opens its own world, plans faults or holds before the change that is to meet them, and
 * waits until the request has arrived before it goes on. Releasing the hold then lets the answer
 * in at a chosen moment of the stop, quit or sign-out. With a manual clock, timed waits end only
 * when the test advances it.
 */
import { expect, onTestFinished, test } from 'vitest'
import { refusal } from '#local-backend/answers.ts'
import type { Clock } from '#main/foundation/clock.ts'
import { setVURaziNetObserver } from '#main/foundation/http/observers.ts'
import { changeIn, sendFrom } from '#tests/support/mailbox/mailbox-changes.ts'
import { trackDatabaseThreads } from '#tests/support/mailbox/open-sync.ts'
import { manualClock } from '#tests/support/manual-clock.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { fakeOpsCache } from '#tests/support/queue/fake-ops-cache.ts'
import { OPS_USER, openOps } from '#tests/support/queue/open-ops.ts'
import { runOpsProcess } from '#tests/support/queue/ops-process.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { createNetFetchProbe } from './network/network-probe.ts'
import type { OpsSyncHooks } from './ops-context.ts'

const ARCHIVE = 'POST /api/vu-zodar/emails/archive-batch'
const SEND = 'POST /api/vu-zodar/emails/send'
const PROBE = 'GET /robots.txt'

/**
 * Sets the next attempt far beyond the length of a test, so a request that arrives anyway was
 * brought forward by the quit, the sign-out or the drain. The time comes from the real clock even
 * where the queue runs on a manual one.
 */
const inTenMinutes = () => ({ initialNextRetryAt: Date.now() + 600_000 })

type Options = Parameters<typeof openOps>[0] & Readonly<{ probeClock?: Clock }>

/**
 * The network is probed only when a test holds the clock of the probe: on the real one, a slow machine would count as
 * offline.
 */
const openWorld = async ({ probeClock, ...options }: Options = {}) => {
  const { api, backend, mail, auth } = await openMailApi({ messagesPerMailbox: 20 })
  const origin = backend.origins.default
  // The probe's own time limit runs on the given clock too, so a test can see it among the armed
  // delays.
  const bootProbe = probeClock && createNetFetchProbe(() => `${origin}/robots.txt`, undefined, probeClock)
  // Tracking starts before the queue is opened, so that the database thread opened for it is in
  // the list.
  const threads = trackDatabaseThreads()
  const queue = await openOps({ api, bootProbe, ...options })
  /** Lets the next request hang until the returned function is called. */
  const hold = (endpoint: typeof ARCHIVE | typeof SEND, fault = {}) => {
    // The fault is merged into the hold: with `drop: 'after-effect'`, the request first waits for
    // the release and only then loses its answer. Plan it before the change is run, or the request
    // may slip through.
    const { promise, resolve } = Promise.withResolvers<void>()
    backend.faults.plan(endpoint, { heldUntil: promise, ...fault })
    return resolve
  }
  // What a child process needs to work on the same database folder with the same session. The
  // queue of this process has to be stopped first.
  const access = { baseDir: queue.database.folder, user: OPS_USER, origin, sessionId: auth.getSessionId() }
  return {
    ...queue,
    api,
    backend,
    hold,
    access,
    gmail: mail.of('gmail'),
    outlook: mail.of('outlook'),
    // The last thread is looked up at the time of the call, so after a restart it is the newest
    // one.
    killDatabaseThread: () => threads.at(-1)?.terminate(),
  }
}

test('a lost backend is probed once; when the network is back, one change leaves before the rest', async () => {
  const clock = manualClock()
  const { ops, api, backend, gmail, run, hold, untilCount, storageCalls } = await openWorld({
    clock,
    probeClock: clock,
  })
  // A probe arms its time limit when it sends and cancels it in `finally`, so no armed delay is
  // left once it is over.
  await waitFor('the first probe to end', () => clock.armedDelays().length === 0)
  // Feeds the results of the HTTP client to the gate. Whatever is not `ok` counts as a network
  // failure.
  setVURaziNetObserver(({ kind }) => ops.reportNetSignal({ kind: kind === 'ok' ? 'ok' : 'network' }))
  // The observer is shared by the whole module and would otherwise keep reporting to this queue in
  // later tests.
  onTestFinished(() => setVURaziNetObserver(null))
  backend.faults.plan(PROBE, { drop: 'before-effect' })
  backend.faults.plan('POST /api/vu-zodar/emails/archive', { drop: 'before-effect' }, 10)
  const target = { emailId: 'm', accountId: gmail.accountId, accountEmail: gmail.owner.address }
  await Promise.allSettled(Array.from({ length: 10 }, () => api.archive(target)))
  await waitFor('the gate to close', () => ops.isOffline())
  // One probe at the start and one for all ten failed requests together.
  expect(backend.requests.to(PROBE)).toHaveLength(2)

  await run(...Array.from({ length: 4 }, () => changeIn(gmail, 'archive', {})))
  await clock.advance(0)
  // While the gate is closed, the worker does not even read the queue for changes that are ready.
  expect(storageCalls).not.toContain('pickReadyWindow')

  // Holding the first batch keeps the gate in `recovering` long enough to be seen; its answer is
  // what lets the remaining three changes go.
  const release = hold(ARCHIVE)
  ops.reportNavigator(true)
  await clock.advance(0)
  await backend.requests.waitFor(ARCHIVE)
  expect(ops.getNetworkState()).toBe('recovering')
  release()
  await waitFor('the next pass', () => clock.armedDelays().includes(0))
  await clock.advance(0)
  await untilCount('confirmed', 4)
  expect(backend.requests.to(ARCHIVE).map(request => request.json())).toMatchObject([
    { items: { length: 1 } },
    { items: { length: 3 } },
  ])
  await waitFor('the worker to rest', () => clock.armedDelays().length > 0)
})

test('a held send is delivered before the process ends', async () => {
  const { ops, access, gmail } = await openWorld()
  await ops.stop()
  expect(await runOpsProcess({ ...access, changes: [sendFrom(gmail, inTenMinutes())] }).quit()).toBe(0)
  expect(gmail.messages.filter(({ subject }) => subject === 'Plans')).toHaveLength(1)
})

test('a message leaves before the application ends, ahead of all that waits before it', async () => {
  const clock = manualClock()
  const { ops, backend, gmail, run, hold, untilCount } = await openWorld({ clock })
  const release = hold(ARCHIVE)
  const archives = Array.from({ length: 21 }, () => changeIn(gmail, 'archive', {}))
  await run(...archives, sendFrom(gmail))
  await clock.advance(0)
  await backend.requests.waitFor(ARCHIVE)
  let hasEnded = false
  const quitting = ops.flushHeldOps().then(async () => {
    await ops.finishForQuit()
    hasEnded = true
  })
  // The first batch is still held here, so an armed delay means that the quit is waiting for it.
  await waitFor('the quit to wait', () => clock.armedDelays().length > 0)
  release()
  await untilCount('confirmed', 22)
  await waitFor('the end of the quit', async () => {
    await clock.advance(25)
    return hasEnded
  })
  await quitting
  // Two archive requests for 21 changes show that one batch does not take them all. The send was
  // queued last, yet it leaves between the two.
  expect(backend.requests.all.map(({ path }) => `POST ${path}`)).toEqual([ARCHIVE, SEND, ARCHIVE])
})

test('a server that never answers holds the quit for twice five seconds, and loses nothing', async () => {
  const clock = manualClock()
  const { ops, start, backend, gmail, run, hold, storage } = await openWorld({ clock })
  // The release is dropped on purpose, so this request is never answered.
  hold(ARCHIVE)
  await run(changeIn(gmail, 'archive', {}, inTenMinutes()))
  const flushing = ops.flushHeldOps()
  await backend.requests.waitFor(ARCHIVE)
  await clock.advance(5000)
  // The first five seconds end the flush with one change still open; the stop below uses up the
  // second five.
  expect(await flushing).toBe(1)
  const stopping = ops.stop()
  await clock.advance(5000)
  await stopping
  await start()
  // The row is ready at once and no longer due in ten minutes, since the interrupted attempt has
  // cleared its time.
  expect(await storage.listOutbox()).toMatchObject([{ status: 'queued', nextRetryAt: null }])
  expect(ops.getQueueSummary()).toEqual({ pending: 1, dead: 0 })
})

test.each(['removal of an account', 'sign-out'])('a %s waits until a large message has left', async end => {
  const clock = manualClock()
  const { ops, backend, gmail, run, hold } = await openWorld({ clock })
  const release = hold(SEND)
  await run(sendFrom(gmail, inTenMinutes()))
  let isDrained = false
  const drain =
    end === 'sign-out' ? ops.finishForSignOut(async () => false) : ops.drainAccount(gmail.accountId)
  void drain.then(() => {
    isDrained = true
  })
  await backend.requests.waitFor(SEND)
  // Twice the ten seconds after which a quit gives up on an archive, to show that a message is not
  // cut off in the same way.
  await clock.advance(20_000)
  expect(isDrained).toBe(false)
  release()
  await waitFor('the end of the wait', async () => {
    await clock.advance(25)
    return isDrained
  })
  expect(gmail.messages.filter(({ subject }) => subject === 'Plans')).toHaveLength(1)
})

test('a sign-out asks about a message that cannot leave, which still does when the user stays', async () => {
  const { ops, gmail, run, untilCount } = await openWorld()
  ops.reportNavigator(false)
  await run(sendFrom(gmail))
  expect(await ops.finishForSignOut(async () => false)).toBe(false)
  ops.reportNavigator(true)
  await untilCount('confirmed', 1)
  // The callback would still refuse, so `true` means that nothing was left to ask about.
  expect(await ops.finishForSignOut(async () => false)).toBe(true)
})

test('a message that has failed for good neither holds a sign-out nor is asked about', async () => {
  const clock = manualClock()
  const { ops, backend, gmail, run, hold, untilCount } = await openWorld({ clock })
  backend.faults.plan(SEND, { answer: refusal(422, 'no_recipients') })
  await run(sendFrom(gmail))
  await clock.advance(0)
  await untilCount('dead', 1)
  const release = hold(ARCHIVE)
  await run(changeIn(gmail, 'archive', {}, inTenMinutes()))
  const startedAtMs = clock.elapsedMs()
  let isFinished = false
  const finishing = ops
    .finishForSignOut(async () => false)
    .finally(() => {
      isFinished = true
    })
  await backend.requests.waitFor(ARCHIVE)
  await waitFor('the sign-out', async () => {
    await clock.advance(500)
    return isFinished
  })
  expect(await finishing).toBe(true)
  // The archive is still held, so the sign-out has given up waiting for it within the limit.
  expect(clock.elapsedMs() - startedAtMs).toBeLessThan(30_000)
  release()
  const stopping = ops.stop()
  await clock.advance(5000)
  await stopping
})

// With `after-effect` the server has made the change but its answer is lost. An archive can be
// repeated without harm and goes back to the queue, while a repeated send could deliver the
// message twice, so it ends as dead.
test.each([
  ['a change that succeeds is gone', ARCHIVE, {}, []],
  [
    'a change that fails is ready',
    ARCHIVE,
    { drop: 'after-effect' },
    [{ status: 'queued', nextRetryAt: null }],
  ],
  ['a send that fails is dead', SEND, { drop: 'after-effect' }, [{ lastError: 'account_disconnected' }]],
] as const)('during the stop, %s', async (_, endpoint, fault, rows) => {
  const { cache, held } = fakeOpsCache()
  const { ops, backend, gmail, run, hold, storage } = await openWorld({ cache })
  const release = hold(endpoint, fault)
  await run(endpoint === SEND ? sendFrom(gmail) : changeIn(gmail, 'archive', {}))
  await backend.requests.waitFor(endpoint)
  const stopping = ops.stop()
  release()
  await stopping
  expect([await storage.listOutbox(), held.size]).toMatchObject([rows, 0])
  expect(() => ops._assertStarted()).toThrow('not started')
})

test.each(['database thread', 'process'])(
  'after the %s was killed, a change is sent again and a message is not',
  async victim => {
    const world = await openWorld()
    const { ops, backend, gmail, outlook, hold, untilCount, storage } = world
    const releases = [hold(ARCHIVE), hold(SEND)]
    // Two accounts, so that both requests can be on the wire at the same time.
    const changes = [changeIn(gmail, 'archive', {}), sendFrom(outlook)]
    const untilOnTheWire = () =>
      Promise.all([backend.requests.waitFor(ARCHIVE), backend.requests.waitFor(SEND)])
    if (victim === 'process') {
      await ops.stop()
      const child = runOpsProcess({ ...world.access, changes })
      // The child is killed even if the requests never arrive, so it cannot outlive a failed test.
      await untilOnTheWire().finally(child.kill)
      await world.start()
      for (const { accountId } of changes) world.wake(accountId)
    } else {
      await world.run(...changes)
      await untilOnTheWire()
      await world.killDatabaseThread()
      // The answers come in only after the thread is gone, so their results have to survive its
      // loss.
      for (const release of releases) release()
    }
    await untilCount('confirmed', 1)
    expect(await storage.listOutbox(outlook.accountId)).toMatchObject([
      { status: 'dead', lastErrorCode: 'send_outcome_unknown' },
    ])
    // The archive went out twice and the send once, although neither first attempt had its result
    // stored.
    expect([backend.requests.to(ARCHIVE).length, backend.requests.to(SEND).length]).toEqual([2, 1])
  },
)

test('a recovery leaves a send alone that is still on its way', async () => {
  const { ops, backend, gmail, run, hold, storage } = await openWorld()
  const release = hold(SEND)
  await run(sendFrom(gmail))
  await backend.requests.waitFor(SEND)
  const recovering = ops.recoverAfterRestart()
  // A round trip to the storage gives the recovery a turn while the send is still unanswered.
  await storage.countByStatus()
  release()
  await recovering
  expect(await storage.listOutbox()).toMatchObject([{ status: 'confirmed' }])
})

test('a hanging account delays no other, and its successor waits for it', async () => {
  const { ops, backend, gmail, outlook, run, enqueue, hold, untilCount, untilLogged, storage } =
    await openWorld()
  const release = hold(SEND)
  await run(sendFrom(gmail))
  await backend.requests.waitFor(SEND)
  const forgotten = changeIn(gmail, 'star', { isStarred: true })
  await enqueue(forgotten)
  const disconnecting = ops.disconnectAccount(gmail.accountId)
  // Called while the disconnect is still pending, so the account gets its new worker before the
  // old one's send has been answered.
  ops.ensureFiberFor(gmail.accountId, gmail.owner.address)
  await disconnecting
  const opId = await enqueue(changeIn(gmail, 'archive', {}))
  ops._wakeAccount(gmail.accountId)
  await untilLogged(`Batch dispatch start batch:${opId}`)
  await run(changeIn(outlook, 'mark-spam', {}))
  await untilCount('confirmed', 1)
  // The new worker has begun its batch, but the change stays queued behind the held send.
  // Meanwhile the Outlook change has been confirmed.
  expect(await storage.getById(opId)).toMatchObject({ status: 'queued' })

  release()
  await untilCount('confirmed', 2)
  // The star was queued before the disconnect and is dropped by it, so it never reaches the
  // server.
  expect(gmail.find(forgotten.emailId)?.starred).toBe(false)
})

test('fifty changes in a burst are counted twice', async () => {
  const pushes: number[] = []
  const { ops, gmail, enqueue, storage } = await openWorld({
    onQueueChanged: ({ pending }) => pushes.push(pending),
  })
  await enqueue(changeIn(gmail, 'archive', {}))
  for (let count = 0; count < 50; count++) ops._wakeAccount(gmail.accountId)
  for (let turn = 0; turn < 5; turn++) await storage.countByStatus()
  // The 0 comes from the empty queue; the new change and its fifty wakes add only two more
  // reports.
  expect(pushes).toEqual([0, 1, 1])
})

test('a message that its server has deleted takes its changes with it, but no text that still has to leave', async () => {
  let hooks: OpsSyncHooks | undefined
  const installSyncHooks = (given: OpsSyncHooks) => {
    hooks = given
    return () => {
      hooks = undefined
    }
  }
  const { ops, gmail, enqueue, storage } = await openWorld({ installSyncHooks })
  await enqueue(changeIn(gmail, 'archive', {}, { emailId: 'm' }))
  await enqueue(sendFrom(gmail, { emailId: 'm' }))
  await enqueue(sendFrom(gmail, { emailId: 'm', opType: 'draft-upsert' }))
  // The hook returns nothing to wait for; the listing below already finds the archive gone. The
  // send and the draft share its message id but carry text of the user, so they stay.
  hooks?.onEmailHardDeleted('m', gmail.accountId)
  expect(await storage.listOutbox()).toMatchObject([{ opType: 'send' }, { opType: 'draft-upsert' }])
  await ops.stop()
  expect(hooks).toBeUndefined()
})
