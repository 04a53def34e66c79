/*
 * Drives NativeMailRuntime against the test backend and checks when it asks for a login, when it
 * falls back on the stored one, and what stays open or on disk after failures, teardowns and
 * changes of user. Each test gets its own runtime, backend, clock and session id from openRuntime,
 * with helpers that turn the hidden state into passwords and counts. A test usually opens a
 * session with borrow, plans the next answer, and moves the clock with isAskedAt, which also
 * starts the background check when one is due. Then it compares what is open with what is stored.
 */
import { globSync, mkdirSync, renameSync, rmdirSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type Answer, json } from '#local-backend/answers.ts'
import type { Fault } from '#local-backend/http/faults.ts'
import { imapAccounts } from '#local-backend/mail/imap/imap-accounts.ts'
import { exampleCredentials } from '#tests/support/mail-servers/mail-credentials.ts'
import { CLIENT_CREDENTIALS } from '#tests/support/mail-servers/open-direct-mail.ts'
import { type MailApiOptions, openMailApi } from '#tests/support/open-mail-api.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { testKeychain } from '#tests/support/test-keychain.ts'
import { createTransport } from '../../transport/transport.ts'
import type { NativeImap } from '../native-imap.ts'
import { MailCredentialStore } from './credential-store.ts'
import { NativeMailRuntime } from './mail-runtime.ts'
import type { WatcherWiring } from './watcher-wiring.ts'

const HEARTBEAT = 'POST /api/vu-zodar/mailbox/imap-smtp/accounts/{id}/watch/device'
const CLOSED = { code: 'closed', message: 'Mail session ended' }
const NO_CREDENTIAL = {
  code: 'credential_unavailable',
  message: 'Mailbox credentials could not be provisioned',
}

/**
 * Uses a real backend and store. Sessions and watchers only record whether they are open, and the test
 * controls the clock.
 */
const openRuntime = async (options: MailApiOptions = {}) => {
  const { backend, auth, environment, keychain } = await openMailApi(options)
  const { email: address, username, imap, smtp } = exampleCredentials()
  const setPassword = (password: string) =>
    backend.store.of(imapAccounts).put({ address, username, password, imap, smtp })
  const { accountId } = setPassword('first')

  // The transport reads this on each call, so a test signs out or switches user by assigning to
  // sessionId.
  const user: { sessionId: string | null } = { sessionId: auth.getSessionId() }
  const transport = createTransport({ auth: { getSessionId: () => user.sessionId }, environment })
  const post = vi.spyOn(transport, 'post')
  const userDataFolder = temporaryFolder()
  // A second store on the same folder and user id as the runtime's. It keeps the intact
  // testKeychain, so stored() still reads the disk when a test breaks the runtime's keychain.
  const store = new MailCredentialStore(userDataFolder, 'user', testKeychain)
  const onAccountRemoved = vi.fn()
  const sessions = new Map<NativeImap, string>()
  const watchers = new Set<WatcherWiring>()
  let nowMs = 0

  const runtime = new NativeMailRuntime(
    { userId: 'user', userDataFolder, keychain, transport, onNeedsReauth: vi.fn(), onAccountRemoved },
    {
      now: () => nowMs,
      createSession(credentials) {
        // The cast hides that close is the only method: with a session open, noteNetworkReturn or
        // abandonSends would throw here.
        const session = { close: () => void sessions.delete(session) } as NativeImap
        sessions.set(session, credentials.password)
        return session
      },
      createWatcher: wiring => ({
        start: () => watchers.add(wiring),
        retry: vi.fn(),
        close: () => watchers.delete(wiring),
      }),
    },
  )
  onTestFinished(() => runtime.logout())

  const awaitAnswers = async () => {
    // Failed requests count as answered too. The extra turn lets the code behind an answer run on,
    // but file operations can take longer, which is why some tests poll.
    await Promise.allSettled(post.mock.results.map(({ value }) => value))
    await nextTurn()
  }
  /** Returns the password of the session that an operation gets, or null if the backend must serve it. */
  const borrow = async () => (await runtime.run(accountId, async imap => sessions.get(imap)))?.value ?? null

  return {
    runtime,
    backend,
    accountId,
    user,
    store,
    userDataFolder,
    onAccountRemoved,
    setPassword,
    borrow,
    awaitAnswers,
    open: () => ({ sessions: [...sessions.values()], watchers: watchers.size }),
    stored: async () => (await store.load(accountId))?.password,
    failNext: (fault: Fault) => backend.faults.plan(CLIENT_CREDENTIALS, fault),

    /** Runs an operation at that time, and returns whether the backend was asked. */
    async isAskedAt(timeMs: number) {
      nowMs = timeMs
      // Posts are counted whatever their path, so no other request may start in between.
      const before = post.mock.calls.length
      await borrow()
      await awaitAnswers()
      return post.mock.calls.length > before
    },
    /** Gives this answer to the watcher's next heartbeat. */
    async heartbeat(answer: unknown, status = 200) {
      backend.faults.plan(HEARTBEAT, { answer: json(answer, status) })
      const [watcher] = watchers
      return watcher?.request('/watch/device', { credential_generation: 1 })
    },
    /** Starts an operation that keeps its session until the test ends it. */
    async startOperation() {
      // Needs a session that is already open, since one turn does not wait for a request. The
      // password is looked up when the operation ends, so undefined would show that the session
      // was closed under it.
      const { promise, resolve } = Promise.withResolvers<void>()
      const ended = runtime.run(accountId, imap => promise.then(() => sessions.get(imap)))
      await nextTurn()
      return async () => {
        resolve()
        return (await ended)?.value
      }
    },
  }
}

type World = Awaited<ReturnType<typeof openRuntime>>

const NOTHING_OPEN = { sessions: [], watchers: 0 }

/**
 * The HTML body is what matters: judgeAnswer takes a 403 or 404 without a JSON object for an
 * outage, while json({}, 403) withdraws the login.
 */
const gatewayPage = (status: number): Answer => ({
  status,
  headers: { 'content-type': 'text/html' },
  body: '<h1>No</h1>',
})

test('operations share one request, and the login is checked once a minute while the session stays in use', async () => {
  const { borrow, backend, open, stored, isAskedAt, failNext } = await openRuntime()
  // The second call finds account.provision set and waits for the same promise.
  expect(await Promise.all([borrow(), borrow()])).toEqual(['first', 'first'])
  expect(backend.requests.to(CLIENT_CREDENTIALS)).toHaveLength(1)
  expect(await stored()).toBe('first')
  // The login was checked at 0, so it is fresh at 59,999 and due at 60,000. That check restarts
  // the minute, which makes 119,999 fresh again.
  expect([await isAskedAt(59_999), await isAskedAt(60_000), await isAskedAt(119_999)]).toEqual([
    false,
    true,
    false,
  ])

  // A failed check sets checkedAtMs to 120,000 - 60,000 + 15,000 = 75,000, so the login counts as
  // 59,999 ms old at 134,999 and is due at 135,000.
  failNext({ answer: json({}, 429) })
  expect([await isAskedAt(120_000), await isAskedAt(134_999), await isAskedAt(135_000)]).toEqual([
    true,
    false,
    true,
  ])
  expect(open()).toEqual({ sessions: ['first'], watchers: 1 })

  const { promise: heldUntil, resolve: answer } = Promise.withResolvers<void>()
  // While this check is held, another borrow neither waits nor sends a request. The five requests
  // are those at 0, 60,000, 120,000, 135,000 and 200,000.
  failNext({ heldUntil })
  const asking = isAskedAt(200_000)
  expect(await borrow()).toBe('first')
  answer()
  await asking
  expect(backend.requests.to(CLIENT_CREDENTIALS)).toHaveLength(5)
})

test('heartbeats that confirm the login extend the interval of the check to five minutes, and a failed one does not', async () => {
  const { isAskedAt, heartbeat } = await openRuntime()
  const confirm = () => heartbeat({ credential_generation: 1 })
  await isAskedAt(0)
  // Each step comes less than 90 seconds after the last heartbeat, so the five-minute limit
  // applies, counted from the check at 0.
  for (const timeMs of [80_000, 160_000, 240_000, 299_999]) {
    await confirm()
    expect(await isAskedAt(timeMs)).toBe(false)
  }
  expect(await isAskedAt(300_000)).toBe(true)
  await confirm()
  // The heartbeat at 300,000 is exactly 90,000 ms old here and no longer counts, so the one-minute
  // limit applies again.
  expect(await isAskedAt(390_000)).toBe(true)

  await confirm()
  // The confirmation at 390,000 would still count at 450,000, only 60,000 ms later. The check is
  // due there only if a failure cancels it.
  for (const failing of [() => heartbeat({}, 503), () => heartbeat([])])
    await expect(failing()).rejects.toMatchObject({ code: 'watch_unavailable' })
  expect(await isAskedAt(450_000)).toBe(true)
})

test('a new login replaces the session when its operations have ended, and later ones wait for it', async () => {
  const { borrow, open, stored, setPassword, heartbeat, awaitAnswers, startOperation } = await openRuntime()
  await borrow()
  const endOperation = await startOperation()
  setPassword('second')
  // The generation differs from the one the watcher sent, which brings the check forward although
  // the clock still stands at 0.
  await heartbeat({ credential_generation: 2 })
  await awaitAnswers()

  // Starts while the old session is rotating, so it waits for account.provision.
  const later = borrow()
  await nextTurn()
  expect(await endOperation()).toBe('first')
  expect(await later).toBe('second')
  expect(open()).toEqual({ sessions: ['second'], watchers: 1 })
  expect(await stored()).toBe('second')
})

// Each of these gets the verdict 'unreachable', the only one that allows a stored login.
test.each<[string, Fault]>([
  ['a lost connection', { drop: 'before-effect' }],
  ['a 503', { answer: json({}, 503) }],
  ['a refusal by the gateway', { answer: gatewayPage(403) }],
  ['a gateway without a backend', { answer: gatewayPage(404) }],
])('after %s the stored login is used', async (_, outage) => {
  const { runtime, accountId, borrow, failNext } = await openRuntime()
  failNext(outage)
  // Nothing has been stored yet, so the same outage that fails here is survived below.
  await expect(borrow()).rejects.toMatchObject(NO_CREDENTIAL)
  await borrow()
  // Closes the session but keeps the file, so the next borrow has to load the login from disk.
  runtime.suspend(accountId)
  failNext(outage)
  expect(await borrow()).toBe('first')
})

// The last column is the password left on disk. The 401 and 403 delete it; 429, 409 and 410 are
// merely 'refused', and the incomplete 200 fails while it is parsed.
test.each([
  [401, {}, NO_CREDENTIAL, undefined],
  [403, {}, NO_CREDENTIAL, undefined],
  [429, {}, NO_CREDENTIAL, 'first'],
  [409, { detail: { code: 'other' } }, NO_CREDENTIAL, 'first'],
  [410, { error_code: 'account_not_found', retryable: true }, NO_CREDENTIAL, 'first'],
  [200, { password: 'alone' }, { message: 'Invalid mailbox credential response' }, 'first'],
])(
  'a %i with %o makes the operation fail although a login is stored',
  async (status, body, failure, left) => {
    const { runtime, accountId, borrow, stored, failNext, onAccountRemoved } = await openRuntime()
    await borrow()
    runtime.suspend(accountId)
    failNext({ answer: json(body, status) })
    await expect(borrow()).rejects.toMatchObject(failure)
    expect(await stored()).toBe(left)
    expect(onAccountRemoved).not.toHaveBeenCalled()
  },
)

test('a page of the gateway affects neither the session nor its login', async () => {
  const { borrow, open, stored, isAskedAt, failNext } = await openRuntime()
  await borrow()
  for (const [status, timeMs] of [
    [403, 60_000],
    [404, 120_000],
  ] as const) {
    // The live credentials replace the missing answer and equal themselves, so the check counts as
    // done and the next is due after a full minute, not after 15 seconds.
    failNext({ answer: gatewayPage(status) })
    expect(await isAskedAt(timeMs)).toBe(true)
    expect([open(), await stored()]).toEqual([{ sessions: ['first'], watchers: 1 }, 'first'])
  }
})

test('a 401 ends the session, and no stored login is used until the backend has sent one again', async () => {
  const { runtime, backend, accountId, store, borrow, open, isAskedAt, failNext } = await openRuntime()
  await borrow()
  failNext({ answer: json({}, 401) })
  await isAskedAt(60_000)
  expect(open()).toEqual(NOTHING_OPEN)
  // Covers both of the following borrows. An outage would otherwise allow the stored login, but
  // the 401 has set isCacheDenied, which holds even with a file on disk.
  const endOutage = backend.faults.plan(CLIENT_CREDENTIALS, { answer: json({}, 503) }, 2)
  await expect(borrow()).rejects.toMatchObject(NO_CREDENTIAL)
  // As if deleting the file had failed.
  await store.save(exampleCredentials())
  await expect(borrow()).rejects.toMatchObject(NO_CREDENTIAL)

  endOutage()
  // A granted login clears isCacheDenied, so the next outage may use the file again.
  await borrow()
  runtime.suspend(accountId)
  failNext({ answer: json({}, 503) })
  expect(await borrow()).toBe('first')
})

// The two rows with 200 are decided by their profile before the login is parsed, so the last one
// needs no other fields.
test.each([
  [404, {}],
  [409, { detail: { code: 'feature_not_available' } }],
  [200, exampleCredentials({ profile: 'yahoo' })],
  [200, { profile: 'aol' }],
])('a %i leaves the account to the backend for a minute (%#)', async (status, body) => {
  const { runtime, borrow, open, stored, isAskedAt, failNext, onAccountRemoved } = await openRuntime()
  await borrow()
  failNext({ answer: json(body, status) })
  await isAskedAt(60_000)
  expect([await borrow(), open(), runtime.activeAccountIds()]).toEqual([null, NOTHING_OPEN, []])
  await expect.poll(stored).toBeUndefined()
  // The answer at 60,000 set unavailableUntilMs to 120,000; until then operations get null without
  // a request.
  expect(await isAskedAt(119_999)).toBe(false)
  await expect.poll(() => isAskedAt(120_000)).toBe(true)
  expect(onAccountRemoved).not.toHaveBeenCalled()
})

test('if no file can be written, the account is served from memory', async () => {
  const encrypt = () => {
    throw new Error('The keychain is broken')
  }
  // The session is installed before the write, and a failed write is only logged.
  const { borrow, stored } = await openRuntime({ keychain: { ...testKeychain, encrypt } })
  expect([await borrow(), await stored()]).toEqual(['first', undefined])
})

test('an outage does not bring back the old login if the new one could not be stored', async () => {
  const encrypt = vi.fn(testKeychain.encrypt)
  const { backend, borrow, stored, setPassword, isAskedAt } = await openRuntime({
    keychain: { ...testKeychain, encrypt },
  })
  await borrow()
  // Breaks only after 'first' is stored, so the disk keeps the old login while memory moves on to
  // 'second'.
  encrypt.mockImplementation(() => {
    throw new Error('The keychain is broken')
  })
  setPassword('second')
  await isAskedAt(60_000)
  await expect.poll(borrow).toBe('second')

  // The outage must fall back on the live credentials: loading the file would replace the session
  // with one for 'first'.
  backend.faults.plan(CLIENT_CREDENTIALS, { answer: json({}, 503) }, 2)
  await isAskedAt(120_000)
  // Only after the previous check has ended.
  await expect.poll(() => isAskedAt(180_000)).toBe(true)
  expect([await borrow(), await stored()]).toEqual(['second', 'first'])
})

/**
 * The last element is the password on disk after the teardown; where it is left out, the login
 * must be gone.
 */
const TEARDOWNS: readonly [name: string, tearDown: (world: World) => unknown, stored?: string][] = [
  ['suspend', ({ runtime, accountId }) => runtime.suspend(accountId), 'first'],
  ['forget', ({ runtime, accountId }) => runtime.forget(accountId)],
  ['remove', ({ runtime, accountId }) => runtime.remove(accountId)],
  ['reconnect', ({ runtime, accountId }) => runtime.reconnect(accountId)],
  ['close', ({ runtime }) => runtime.close(), 'first'],
  ['logout', ({ runtime }) => runtime.logout()],
]

test.each(TEARDOWNS)('%s during the request: nothing is installed or stored', async (_, tearDown) => {
  const world = await openRuntime()
  // The request is out before borrow() returns, so the teardown falls between question and answer.
  const borrowing = expect(world.borrow()).rejects.toMatchObject(CLOSED)
  await Promise.all([tearDown(world), borrowing])
  expect([world.open(), await world.stored()]).toEqual([NOTHING_OPEN, undefined])
})

test.each(TEARDOWNS)(
  '%s during a change of the login does not wait for its operations',
  async (...[, tearDown, left]) => {
    const world = await openRuntime()
    await world.borrow()
    const endOperation = await world.startOperation()
    world.setPassword('second')
    await world.isAskedAt(60_000)
    const waiting = expect(world.borrow()).rejects.toMatchObject(CLOSED)
    // Both settle before endOperation is called, so the teardown itself must release the waiting
    // change. 'second' is never stored, because saving comes after the installation.
    await Promise.all([tearDown(world), waiting])
    expect([world.open(), await world.stored()]).toEqual([NOTHING_OPEN, left])
    await endOperation()
  },
)

test('a sign-out deletes the login at once, and again after a late request has stored it', async () => {
  const { runtime, borrow, stored, failNext, isAskedAt } = await openRuntime()
  await borrow()
  const { promise: heldUntil, resolve: answer } = Promise.withResolvers<void>()
  failNext({ heldUntil })
  // The borrow inside has received the session but is not yet counted in inFlight when logout
  // closes the runtime. run() then finds the session no longer live, tries again and gets
  // "closed".
  const refused = expect(isAskedAt(60_000)).rejects.toMatchObject(CLOSED)
  const signedOut = runtime.logout()
  // The login must be gone while the request is still held; logout itself ends only after that
  // request.
  await expect.poll(stored).toBeUndefined()
  answer()
  await Promise.all([refused, signedOut])
  expect(await stored()).toBeUndefined()
})

test('a removed account stays closed until it is connected again, and an older removal then does nothing', async () => {
  const { runtime, accountId, borrow, open, stored } = await openRuntime()
  expect(runtime.revive(accountId)).toBe(false)
  const comebacks = [
    async () => expect(runtime.revive(accountId)).toBe(true),
    () => runtime.reconnect(accountId),
  ]
  for (const comeBack of comebacks) {
    // Bound to the current removalEpoch. Both comebacks raise it, so the late call finds a newer
    // epoch and deletes nothing.
    const lateRemoval = runtime.captureRemoval(accountId)
    await runtime.remove(accountId)
    await expect(borrow()).rejects.toMatchObject(CLOSED)
    await comeBack()
    await borrow()
    await lateRemoval()
    expect([open().sessions, await stored()]).toEqual([['first'], 'first'])
  }
})

test('a reconnect that cannot delete the old login fails, but the account is served again, never with that login', async () => {
  const { runtime, accountId, borrow, stored, setPassword, failNext, userDataFolder } = await openRuntime()
  await borrow()
  const [file = ''] = globSync(join(userDataFolder, '**/*.enc'))
  renameSync(file, `${file}.aside`)
  // A folder in place of the file makes the deletion fail. Moving the file back leaves the old
  // login readable on disk.
  mkdirSync(file)
  await expect(runtime.reconnect(accountId)).rejects.toMatchObject({ code: 'ERR_FS_EISDIR' })
  rmdirSync(file)
  renameSync(`${file}.aside`, file)
  expect(await stored()).toBe('first')

  // The failure is no longer "closed", since the account is back in service, but isCacheDenied
  // keeps the outage from using 'first'.
  failNext({ answer: json({}, 503) })
  await expect(borrow()).rejects.toMatchObject(NO_CREDENTIAL)
  setPassword('second')
  expect(await borrow()).toBe('second')
})

test('a login requested for one user is never used for the next', async () => {
  const { user, borrow, open, setPassword, isAskedAt, startOperation } = await openRuntime()
  const { sessionId } = user
  const borrowing = borrow()
  // The request went out under the earlier session id, which is compared again when the answer
  // arrives.
  user.sessionId = 'another'
  await expect(borrowing).rejects.toMatchObject(CLOSED)

  user.sessionId = sessionId
  await borrow()
  user.sessionId = null
  await expect(borrow()).rejects.toMatchObject(CLOSED)

  user.sessionId = sessionId
  // The change to 'second' has to wait for this operation, and the user changes during that wait.
  // When the operation ends, the old session is dropped and the whole runtime closes, so even a
  // valid session id is refused afterwards.
  const endOperation = await startOperation()
  setPassword('second')
  await isAskedAt(60_000)
  user.sessionId = 'another'
  await endOperation()
  await expect(borrow()).rejects.toMatchObject(CLOSED)
  expect(open()).toEqual(NOTHING_OPEN)
})
