/*
 * Drives the mail service through openings, closings, changes of user and failures, against a test
 * backend and test mail accounts. `createMailbox` and `createImapMailbox` leave the opening to the
 * test, while `openMailbox` hands over a mailbox that is already open. Planned faults hold or
 * refuse answers, so that a test can act while a request is under way. The results are read from
 * outside the service: requests at the backend, pushes to the windows, rows in the database,
 * worker threads, timers and sockets. Baselines such as request counts and trackers are taken
 * before the step they judge.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { expect, test, vi } from 'vitest'
import { refusal } from '#local-backend/answers.ts'
import { isAccountAuthBlocked, registerTerminalAuthFailure } from '#main/mail-api/direct/auth-failure-gate.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { captureLog } from '#tests/support/captured-log.ts'
import { composeData } from '#tests/support/compose-data.ts'
import { createImapMailbox, createMailbox, openMailbox, USER } from '#tests/support/mailbox/open-mailbox.ts'
import { CHANGES_ROUTE, LIST_ROUTE } from '#tests/support/mailbox/open-sync.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { watchSockets } from '#tests/support/watch-sockets.ts'

const POLL_ROUTE = 'GET /api/vu-zodar/poll/mail'
const SMALL = { messagesPerMailbox: 20 }
/**
 * How long a connection may stay open after a sign-out. The HTTP client keeps an idle one for a few seconds; the server
 * would hold a forgotten stream for 25.
 */
const IDLE_SOCKET_LIMIT_MS = 15_000

test('after 20 changes of user with pulls in flight nothing runs, and the second user has nothing of the first', async () => {
  const world = await createMailbox(SMALL)
  const { service, mailbox, backend, mail, pushes, threads, runningTimers, queryAs } = world
  const accountIds = mail.all.map(({ accountId }) => accountId)
  // Must come before the first opening: only timers started after the globals are replaced are
  // recorded.
  const findTimers = trackTimers()
  const sockets = watchSockets()

  for (let round = 0; round < 20; round++) {
    for (const accountId of accountIds) mail.reconnect(accountId)
    await world.open('first')
    expect(service.getAccountCount()).toBe(accountIds.length)
    // Each round has its own promise. It holds back the answers for the first user until the
    // second user's mailbox is open.
    const release = Promise.withResolvers<void>()
    const removers = ([LIST_ROUTE, CHANGES_ROUTE] as const).map(route =>
      backend.faults.plan(route, { heldUntil: release.promise }, 9),
    )
    // Counts both routes, because a pull may list the folder or read its changes. Requests of
    // earlier rounds stay in the count, hence the comparison with `pullsBefore`.
    const countPulls = () =>
      backend.requests.to(LIST_ROUTE).length + backend.requests.to(CHANGES_ROUTE).length
    const pullsBefore = countPulls()
    // Not awaited here: its answer is held, so waiting now would block the round before `release`
    // resolves.
    const pull = world.stores().syncManager.updateFolder(mail.of('gmail').accountId, 'INBOX', { force: true })
    await waitFor('the pull to arrive', () => countPulls() > pullsBefore)

    // Shows that the watcher does see connections to the backend. Otherwise the final check for no
    // open ports could pass without having observed anything.
    expect(sockets.listOpenPorts()).toContain(backend.port)

    // Every other round leaves the closing to the next opening.
    if (round % 2) await service.close()
    // The second user must find no accounts at the backend. The next round connects them again
    // before it opens the first user's mailbox.
    for (const accountId of accountIds) mail.disconnect(accountId)
    await world.open('second')
    // Marks where the pushes to be judged begin. The late answers are released only after this, so
    // whatever they trigger falls into the slice.
    const pushesBefore = pushes.length
    for (const remove of removers) remove()
    release.resolve()
    // The outdated pull has to settle before the pushes are read, and a rejection would fail the
    // test.
    await pull
    expect(JSON.stringify(pushes.slice(pushesBefore))).not.toMatch(/gmail-|outlook-/)
    expect(mailbox.accounts.size).toBe(0)
    await service.close()
  }

  const rows = ['emails', 'email_folders', 'accounts'].flatMap(table =>
    queryAs('second', `SELECT count(*) FROM ${table}`),
  )
  expect(rows).toEqual([0, 0, 0])
  // 20 rounds with two openings each make 40 threads. Node reports the id -1 for a worker that has
  // exited, so a single survivor breaks the comparison.
  expect(threads.map(thread => thread.threadId)).toEqual(Array(40).fill(-1))
  expect([runningTimers.size, findTimers()]).toEqual([0, []])
  await waitFor('the last socket to close', () => sockets.listOpenPorts().length === 0, IDLE_SOCKET_LIMIT_MS)
}, 300_000)

test('no sign-out leaves a connection to the mail server or the stream behind', async () => {
  const { service, api, backend, account, accountId, userDataFolder, open, stores } =
    await createImapMailbox(SMALL)
  const sockets = watchSockets()
  for (let round = 0; round < 20; round++) {
    // Polls of earlier rounds stay recorded, so the wait below asks for one more than there were
    // before this opening.
    const polls = backend.requests.to(POLL_ROUTE).length
    api.startNativeMail(backend.store.user.id, userDataFolder)
    await open()
    await backend.requests.waitFor(POLL_ROUTE, polls + 1)
    // Looks up the sync manager at each call, because every opening builds a new one.
    const pull = () =>
      stores().syncManager.updateFolder(accountId, service.getInboxFolderId(accountId), {
        force: true,
        bypassThrottle: true,
      })
    await pull()
    expect(sockets.listOpenPorts()).toContain(account.tlsPort)
    // The first pull has already connected to the mail server, so this one is cut across by the
    // sign-out and the closing. `Promise.all` also requires that the interrupted pull does not
    // reject.
    await Promise.all([pull(), api.logoutNativeMail(), service.close()])
  }
  await waitFor('the last socket to close', () => sockets.listOpenPorts().length === 0, IDLE_SOCKET_LIMIT_MS)
})

test('closing does not wait for the pull of a wake, and forgets the blocks of this user', async () => {
  const { service, backend, mail, query } = await openMailbox(SMALL)
  const gmail = mail.of('gmail')
  await backend.requests.waitFor(POLL_ROUTE)
  // This promise never settles, so the held answer cannot end the pull during the test.
  backend.faults.plan(LIST_ROUTE, { heldUntil: new Promise(() => undefined) }, 9)
  gmail.deliver()
  await backend.requests.waitFor(LIST_ROUTE)
  registerTerminalAuthFailure(gmail.accountId, 'needs_reauth')

  const startMs = performance.now()
  await service.close()
  // Without the abort, the pull would end only after 30 s.
  expect(performance.now() - startMs).toBeLessThan(20_000)
  expect(isAccountAuthBlocked(gmail.accountId)).toBe(false)
  expect(query('PRAGMA integrity_check')).toEqual(['ok'])
})

test('a quit while the mailbox opens closes all of it, and ends the calls that wait for the accounts', async () => {
  const { service, threads, runningTimers, query } = await createMailbox(SMALL)
  const hydrated = service.waitForHydration()
  service.markSessionRestoreComplete()
  // All calls are made in one go. The closing queues behind the opening; `flushHeldOps` picks up
  // the turn of the opening, and `hydrated` resumes only after the closing has been queued.
  await Promise.all([service.openForUser(USER), service.flushHeldOps(), service.close(), hydrated])
  expect([service.isOpen(), service.currentUserId, service.syncManager]).toEqual([false, null, null])
  expect([threads.map(thread => thread.threadId), runningTimers.size]).toEqual([[-1], 0])
  expect(query('PRAGMA integrity_check')).toEqual(['ok'])
})

test('a request before the session is restored gets the stored accounts', async () => {
  const { service, mail } = await openMailbox(SMALL)
  await service.close()
  // Asks before `openForUser` is called. An answer given too early would count an empty map and
  // return 0.
  const count = service.waitForHydration().then(() => service.getAccountCount())
  void service.openForUser(USER)
  service.markSessionRestoreComplete()
  expect(await count).toBe(mail.all.length)
})

test('sync and queue go on after the database thread has died', async () => {
  const world = await openMailbox(SMALL)
  const { backend, mail, threads, query } = world
  const { storage, opQueueStorage } = world.stores()
  const gmail = mail.of('gmail')
  const { id: emailId } = gmail.messages.find(({ starred }) => !starred) ?? gmail.deliver()
  await backend.requests.waitFor(POLL_ROUTE)
  const change = { accountId: gmail.accountId, emailId, opType: 'star', apply: { isStarred: true } } as const
  // The retry time lies a minute ahead, so that the queue does not send the change before the
  // thread is stopped.
  const { opId } = await opQueueStorage.enqueue({ ...change, initialNextRetryAt: Date.now() + 60_000 })
  // Makes the row look like a change whose run was cut off: marked as running, with no time for a
  // retry.
  query(`UPDATE op_queue SET status = 'running', next_retry_at = NULL WHERE id = ?`, opId)

  await threads[0]?.terminate()
  // `storage` was fetched before the thread died. The same object has to work again, since others
  // hold on to it too.
  await waitFor('the database to open again', () => storage.isOpen)
  await waitFor('the orphaned change to leave', () => gmail.find(emailId)?.starred)
  const { id } = gmail.deliver()
  await waitFor('the new mail', () => storage.getEmail(id))
})

test('a damaged file is replaced at the opening; one that cannot be opened leaves the service closed', async () => {
  const readLog = captureLog()
  const { service, open, fileOf, threads, mail } = await createMailbox(SMALL)
  // Puts a directory where the database file belongs, so SQLite cannot open it.
  mkdirSync(fileOf('blocked'), { recursive: true })
  await expect(service.openForUser('blocked')).rejects.toThrow(/unable to open/)
  expect([service.currentUserId, threads[0]?.threadId]).toEqual([null, -1])

  mkdirSync(dirname(fileOf()))
  // Writes 11 characters 1000 times, so 11,000 bytes without the header of an SQLite file. Unlike
  // the directory above, this can be replaced.
  writeFileSync(fileOf(), 'no database'.repeat(1000))
  await open()
  expect(service.getAccountCount()).toBe(mail.all.length)
  expect(await readLog()).toMatch(/Damaged database/)
})

test('a draft that the server reports as deleted takes its other changes along, but not its waiting send', async () => {
  const { mail, stores, query, pushed } = await openMailbox(SMALL)
  const { storage, opQueueStorage, syncManager } = stores()
  const gmail = mail.of('gmail')
  const { accountId } = gmail
  const { id: emailId } = gmail.deliver({ folderIds: [gmail.folderId('drafts')] })
  await syncManager.updateFolder(accountId, 'INBOX')
  await syncManager.updateFolder(accountId, gmail.folderId('drafts'))
  expect(await storage.getEmail(emailId)).not.toBeNull()
  // Ten minutes until the first try keep both changes in the queue while the draft is removed.
  const held = { accountId, emailId, initialNextRetryAt: Date.now() + 600_000 }
  await opQueueStorage.enqueue({ ...held, opType: 'star', apply: { isStarred: true } })
  await opQueueStorage.enqueue({
    ...held,
    opType: 'send',
    apply: { composeData: composeData({ accountId }) },
  })

  gmail.remove(emailId)
  await syncManager.updateFolder(accountId, 'INBOX', { bypassThrottle: true, rerunAfterInFlight: true })
  await waitFor('the star to go', () => query('SELECT id FROM op_queue').length < 2)
  expect(query(`SELECT op_type || ' ' || status FROM op_queue`)).toEqual(['send queued'])
  // Compares the whole list, so a second push for the same message would fail as well.
  await expect.poll(() => pushed('onEmailRemoved')).toEqual([{ accountId, emailId }])
})

test('the sweep leaves out an account that needs a sign-in, and repeated 5xx reach scheduler and queue', async () => {
  // Without the change stream, the sweep has no account that it could leave to the stream.
  const { mail, backend, clock, stores, pushed, api } = await openMailbox({
    ...SMALL,
    longPollOptions: { enabled: false },
  })
  registerTerminalAuthFailure(mail.of('gmail').accountId, 'needs_reauth')
  clock.advance(30_000)
  await waitFor('the sweep', () => pushed('onFolderSyncCompleted').length >= 2)
  // Looks at the starts rather than the ends: the blocked account must not even be tried.
  expect(pushed('onFolderSyncStarted').map(({ accountId }) => accountId)).toEqual([
    mail.of('outlook').accountId,
    mail.of('imap').accountId,
  ])

  // Three refusals are planned for the three calls below. Those go straight to the API, yet the
  // scheduler and the queue have to learn of them.
  backend.faults.plan(LIST_ROUTE, { answer: refusal(500, 'internal') }, 3)
  const list = () => api.listEmails({ accountId: mail.of('outlook').accountId, folderId: 'inbox' })
  for (let failures = 0; failures < 3; failures++) await expect(list()).rejects.toThrow()
  expect(stores().scheduler.isServerDegraded()).toBe(true)
  expect(pushed('onOpsNetworkStateChanged').at(-1)).toEqual({ state: 'degraded' })
})

test('the first clean-up comes five minutes after the opening, and tells the windows what it has changed', async () => {
  const { mail, clock, stores, pushed, query, open } = await createMailbox({
    ...SMALL,
    longPollOptions: { enabled: false },
  })
  // The spy has to be in place before the opening, which sets the timer. It still starts the real
  // timers.
  const timeouts = vi.spyOn(globalThis, 'setTimeout')
  afterUse(() => timeouts.mockRestore())
  await open()
  // Takes the callback of the timer set to 300,000 ms, which is five minutes, so that the test can
  // run it at once. If none was set, nothing runs below and the wait for the pushes fails.
  const cleanUp = timeouts.mock.calls.find(([, delayMs]) => delayMs === 300_000)?.[0]
  const { syncManager } = stores()
  const countForWholeAccounts = () =>
    pushed('onEmailsUpdated').filter(({ folderId }) => folderId === null).length
  await syncManager.updateFolder(mail.of('gmail').accountId, 'INBOX')
  // Sets the expiry of every stored message to one second before the test clock's time, which
  // gives the clean-up something to change.
  query(`UPDATE emails SET expires_at = ?`, new Date(clock.now() - 1000).toISOString())
  expect(countForWholeAccounts()).toBe(0)
  cleanUp?.()
  await waitFor('one push for each account', () => countForWholeAccounts() === mail.all.length)
})

test('a cleared cache makes no account unknown, so the windows that show its mail stay open', async () => {
  const { service, mailbox, mail, pushed } = await openMailbox({
    ...SMALL,
    longPollOptions: { enabled: false },
  })
  const { accountId } = mail.of('gmail')
  const isKnown = (id: string) => [service.listKnownAccounts().length > 0, service.isAccountKnown(id)]
  expect([isKnown(accountId), isKnown('gmail-gone')]).toEqual([
    [true, true],
    [true, false],
  ])
  await service.clearLocalCache()
  expect(pushed('onAccountsChanged')).toHaveLength(1)
  // With no account listed, the id still counts as known: the list is empty because of the
  // clearing, not because the account has gone.
  expect(isKnown(accountId)).toEqual([false, true])
  // Once the refresh has filled the list again, an id that is missing from it can be told apart as
  // unknown.
  await mailbox.accountsRefreshInFlight
  expect([isKnown(accountId), isKnown('gmail-gone')]).toEqual([
    [true, true],
    [true, false],
  ])
})

/**
 * Tracks the timers of the mail services. Returns a function that tells which code has started those that still run.
 */
const trackTimers = () => {
  // `_destroyed` is an internal field of Node's timers. It is true once a timer has been cleared
  // or a timeout has fired.
  const started = new Map<NodeJS.Timeout & { _destroyed?: boolean }, string>()
  for (const name of ['setTimeout', 'setInterval'] as const) {
    // Keeps the real function before it is replaced; looking it up inside the stub would make the
    // stub call itself.
    const start = globalThis[name]
    vi.stubGlobal(name, (callback: () => void, ms: number, ...values: []) => {
      const timer = start(callback, ms, ...values)
      started.set(timer, new Error().stack?.split('\n')[2] ?? '')
      return timer
    })
  }
  afterUse(vi.unstubAllGlobals)
  // Returns the stack lines instead of a number, so a failed comparison with the empty list shows
  // where the timer was started.
  return () =>
    [...started]
      .filter(([timer, caller]) => !timer._destroyed && caller.includes('src/main/mail/'))
      .map(([, caller]) => caller)
}
