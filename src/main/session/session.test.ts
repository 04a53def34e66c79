/*
 * Runs the life of a session against a local backend: restoring it from the disk, checking it,
 * signing out and switching the login endpoint. Each test opens a world whose encrypted session
 * file is written before the application starts; a further start in the same world acts as a
 * restart over the same files. Backend answers are planned before the call that asks for them, and
 * some are held back so that a sign-out or another session can come in between. The results are
 * read from the events, the tracked events, the requests and the file itself.
 */
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { type Answer, json } from '#local-backend/answers.ts'
import { sessions } from '#local-backend/sessions.ts'
import { forceOffline } from '#main/foundation/offline-switch.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { followPage, heldAnswer, openAuthWorld } from '#tests/support/auth-world.ts'
import { testKeychain } from '#tests/support/test-keychain.ts'
import { waitFor } from '#tests/support/wait-for.ts'

const MARA = 'mara.ellison@mailmoor.example'
/**
 * The address differs from MARA, the one the backend knows, so an assertion shows whether an
 * identity came from the disk or from the backend.
 */
const stored = {
  sessionId: 'stored-session',
  dorovId: 'u1',
  email: 'old@mailmoor.example',
  userName: 'Mara',
  loginAt: 1_700_000_000_000,
  gkVedovudSignatureInject: true,
  gkAiInboxScheduleSend: true,
  gkLiveRoom: true,
}

/**
 * The record is unknown so that a test can also store a damaged one. The returned store overwrites
 * the same file later, even while an application is running.
 */
const openWorldWithSession = async (record: unknown = stored) => {
  const world = await openAuthWorld()
  const file = join(world.userDataFolder, 'session-default')
  const store = (text: string) => writeFileSync(file, testKeychain.encrypt(text))
  store(JSON.stringify(record))
  return { ...world, store, isStored: () => existsSync(file) }
}

test('a stored session is restored after a restart, without a request', async () => {
  // Only a boolean true opens a gate. The text 'true' is read as false, and the rest of the
  // session is still restored.
  const { start, backend, tracked } = await openWorldWithSession({ ...stored, gkLiveRoom: 'true' })
  const { auth, events } = start()
  expect(await auth.loadSession()).toBe(true)
  expect(auth.getSession()).toEqual({ ...stored, gkLiveRoom: false })
  expect(events).toEqual([['LoginStatus', { key: 'auth.welcomeBack', params: { name: 'Mara' } }]])
  expect(tracked).toEqual([['auth_session_loaded', { success: true }]])
  expect(backend.requests.all).toEqual([])
})

test('a user who has signed in without a keychain has to sign in again, and no earlier user is restored', async () => {
  const { start } = await openWorldWithSession()
  const { auth, pages } = start({}, { keychain: { ...testKeychain, isAvailable: () => false } })
  expect(await auth.loadSession()).toBe(false)
  // Not awaited, because the test itself has to follow the opened page and hand over the callback
  // before the login can finish.
  void auth.startLogin('google')
  const page = await waitFor('the browser to open', () => pages[0])
  expect(await auth.handleCallback(await followPage(page))).toBe(true)
  expect(auth.getSession()).toMatchObject({ email: MARA })
  // This start has a working keychain again, so false means that the earlier user's file is gone
  // and not merely unreadable.
  expect(await start().auth.loadSession()).toBe(false)
})

test('a keychain that answers late restores the user, or stores the one who has signed in meanwhile', async () => {
  const { start, isStored } = await openWorldWithSession()
  // A copy, so that its availability can change during the test without touching the keychain that
  // other tests share.
  const late = { ...testKeychain, isAvailable: () => false }
  const waiting = start({}, { keychain: late })
  expect(await waiting.auth.loadSession()).toBe(false)
  late.isAvailable = () => true
  waiting.auth.restoreLateSession()
  // The repeated call must do nothing: the events below contain a single Login.
  waiting.auth.restoreLateSession()
  expect(waiting.events).toEqual([
    ['LoginStatus', { key: '__LOGIN_SUCCESS__' }],
    ['Login', stored, { restoredFromDisk: true }],
  ])

  const keychain = { ...testKeychain, isAvailable: () => false }
  const another = start({}, { keychain })
  void another.auth.startLogin('google')
  const page = await waitFor('the browser to open', () => another.pages[0])
  const callback = await followPage(page)
  // The keychain becomes available between the opened page and its callback. The stored user must
  // not return in this gap, or the running login would meet somebody already signed in.
  keychain.isAvailable = () => true
  another.auth.restoreLateSession()
  expect(another.auth.isLoggedIn()).toBe(false)
  // Without the keychain the new session stays in memory only, and the old file must be gone as
  // well. The next restoreLateSession then writes the session that is in memory instead of reading
  // one.
  keychain.isAvailable = () => false
  expect(await another.auth.handleCallback(callback)).toBe(true)
  expect(isStored()).toBe(false)
  keychain.isAvailable = () => true
  another.auth.restoreLateSession()
  const next = start()
  // The elements are evaluated from left to right, so the session is loaded before it is read.
  expect([await next.auth.loadSession(), next.auth.getSession()]).toEqual([true, another.auth.getSession()])
})

// The texts are cut-off JSON, two valid values that are no session record, and a record whose id
// is not a text. They are encrypted properly, so it is the content that fails.
test.each(['{"sessionId":', 'null', '[]', '{"sessionId":7}'])(
  'a session file that holds %s is deleted',
  async text => {
    const { start, store, isStored } = await openWorldWithSession()
    store(text)
    expect(await start().auth.loadSession()).toBe(false)
    expect(isStored()).toBe(false)
  },
)

const account = (data: object, status: unknown = 0) => json({ status, data })
/**
 * The HTTP status is part of the event only when the answer was refused at the HTTP level; the
 * other reasons come without one.
 */
const inconclusive = (reason: string, status?: number) => [
  'auth_session_validate_inconclusive',
  { reason, ...(status && { status }) },
]

// Neighbouring rows differ in one detail that turns the verdict. A 403 with a JSON body ends the
// session, while one with a page comes from the gateway and keeps it. With is_login false, status
// 1 is a clear no, 'x' is no number and proves nothing, and 0 lacks evidence of a login. An
// address in the account outweighs is_login false.
test.each<[what: string, answer: Answer, isKept: boolean, event: unknown[]]>([
  ['401', json({}, 401), false, ['auth_session_expired', undefined]],
  ['403', json({}, 403), false, ['auth_session_expired', undefined]],
  ['403 with a page of the gateway', { status: 403, body: '<html>' }, true, inconclusive('http_status', 403)],
  [
    '401 of the gateway',
    { ...json({}, 401), headers: { 'x-edge-outcome': 'not-delivered' } },
    true,
    inconclusive('http_status', 401),
  ],
  ['a signed-out answer', account({ is_login: false }, 1), false, ['auth_session_expired', undefined]],
  ['404 with a page', { status: 404, body: '<html>' }, true, inconclusive('http_status', 404)],
  ['500', json({ status: 1, data: { is_login: false } }, 500), true, inconclusive('http_status', 500)],
  ['a page', { status: 200, body: '<html>' }, true, inconclusive('non_json_body')],
  ['an unknown state', account({ is_login: false }, 'x'), true, inconclusive('api_status')],
  ['no account', json({ status: 0 }), true, inconclusive('missing_data')],
  ['nobody, without an error', account({ is_login: false }), true, inconclusive('no_login_evidence')],
  [
    'a named account',
    account({ is_login: false, dorov_email: MARA }),
    true,
    ['auth_session_validated', { valid: true }],
  ],
])('the check answered with %s', async (_, answer, isKept, event) => {
  const { start, backend, tracked, isStored } = await openWorldWithSession()
  const { auth, events, storedDrafts } = start()
  await auth.loadSession()
  backend.faults.plan('GET /api/is_login', { answer }, 9)
  await auth.revalidateAsync()
  // After a rejection the second check finds no session, so there must still be one Logout and one
  // storing of drafts.
  await auth.revalidateAsync()
  // Entry 0 was tracked by loading the session; entry 1 belongs to the first check.
  expect(tracked[1]).toEqual(event)
  expect([auth.isLoggedIn(), isStored()]).toEqual([isKept, isKept])
  expect(storedDrafts).toEqual(isKept ? [] : [stored.sessionId])
  const signedOut = ['Logout', { userId: 'u1', reason: 'session_invalid' }]
  expect(events.slice(1)).toEqual(isKept ? [] : [signedOut])
})

test('the session is kept without a network, after a lost connection and without a server', async () => {
  const { start, backend } = await openWorldWithSession()
  const { auth, events } = start()
  await auth.loadSession()
  forceOffline(true)
  // The switch belongs to an imported module and not to this world, so it has to be reset for the
  // tests that follow.
  afterUse(() => forceOffline(false))
  await auth.revalidateAsync()
  forceOffline(false)
  backend.faults.plan('GET /api/is_login', { drop: 'before-effect' }, 2)
  await auth.revalidateAsync()
  // This comes last because the backend cannot answer anything afterwards.
  await backend.close()
  await auth.revalidateAsync()
  expect(auth.isLoggedIn()).toBe(true)
  // The one event is the welcome from loading; a Logout would be the second.
  expect(events).toHaveLength(1)
})

test('an accepted session is updated in place and on the disk', async () => {
  const { start, backend } = await openWorldWithSession({ ...stored, sessionId: '' })
  const sessionId = backend.store.of(sessions).open()
  // The id comes from the environment, and the identity is fetched from the backend with it, which
  // is why the new address is expected below.
  const first = start({ VEDOVUD_SESSION_ID: sessionId })
  expect(await first.auth.loadSession()).toBe(true)
  // The reference is kept on purpose. The assertion after the check reads this same object, so
  // replacing the session instead of changing it would fail.
  const session = first.auth.getSession()
  const dorovId = backend.store.user.id
  expect(session).toMatchObject({
    sessionId,
    dorovId,
    email: MARA,
    userName: 'Mara Ellison',
    gkLiveRoom: true,
  })
  // Neither value names anybody, and the mailbox would be opened empty under another name.
  const nameless = { dorov_id: '', dorov_email: 7 }
  // Acceptance rests on is_login alone here. The blank id and the number are left out of the
  // update, while the name and the gate are taken over.
  backend.faults.plan('GET /api/is_login', {
    answer: account({ is_login: true, ...nameless, dorov_name: 'Mara E.', gk_live_room: false }),
  })
  await first.auth.revalidateAsync()
  expect(session).toMatchObject({ dorovId, email: MARA, userName: 'Mara E.', gkLiveRoom: false })

  // A start without the variable has to read the file, which shows that the update was saved too.
  const { auth } = start()
  await auth.loadSession()
  expect(auth.getSession()).toEqual(session)
})

test.each([
  ['accepts', account({ is_login: true, dorov_name: 'Late' })],
  ['rejects', json({}, 401)],
])('a late answer that %s the old session leaves the new one alone', async (_, late) => {
  const { start, backend, store, tracked } = await openWorldWithSession()
  const { auth, events } = start()
  await auth.loadSession()
  // The answer is held until another session has been loaded. By then the check compares its old
  // session with the current one, finds another object and must neither update nor sign out.
  const { answer, release } = heldAnswer(late)
  backend.faults.plan('GET /api/is_login', { answer })
  const checked = auth.revalidateAsync()
  // The request has to be under way before the session is replaced; otherwise the check would
  // already start with the new one.
  await backend.requests.waitFor('GET /api/is_login')
  const next = { ...stored, sessionId: 'next-session' }
  store(JSON.stringify(next))
  await auth.loadSession()
  release()
  await checked
  expect(auth.getSession()).toEqual(next)
  expect(events.map(([name]) => name)).not.toContain('Logout')
  expect(tracked.map(([name]) => name)).not.toContain('auth_session_validated')
})

test('a check that loses its connection is not repeated after a sign-out', async () => {
  const { start, backend } = await openWorldWithSession()
  const { auth } = start()
  await auth.loadSession()
  const signedOut = Promise.withResolvers<void>()
  // The body begins and then breaks off, but only after the sign-out. At that moment the client
  // would retry, and the session id it asks for is no longer there.
  async function* breakOff() {
    yield '{'
    await signedOut.promise
    throw new Error('The connection breaks')
  }
  backend.faults.plan('GET /api/is_login', { answer: { status: 200, body: breakOff() } })
  const checked = auth.revalidateAsync()
  await backend.requests.waitFor('GET /api/is_login')
  await auth.logout()
  signedOut.resolve()
  await checked
  expect(backend.requests.to('GET /api/is_login')).toHaveLength(1)
})

test('a check that throws keeps the session and never rejects', async () => {
  const { start, backend } = await openWorldWithSession()
  const keychain = { ...testKeychain }
  const { auth } = start({}, { keychain })
  await auth.loadSession()
  // The keychain fails only after loading. The accepting answer leads the check to saving the
  // session, and the error raised there must neither escape nor sign the user out.
  keychain.isAvailable = () => {
    throw new Error('The keychain is gone')
  }
  backend.faults.plan('GET /api/is_login', { answer: account({ is_login: true }) })
  await auth.revalidateAsync()
  expect(auth.isLoggedIn()).toBe(true)
})

test("a developer's session has to be confirmed by the backend, and needs permission in a packaged application", async () => {
  const { start, isStored } = await openWorldWithSession()
  // The backend does not know this id, so loading fails, yet the user's own stored file must
  // survive.
  const refused = start({ VIRIRORO_SESSION_ID: 'unknown' })
  expect(await refused.auth.loadSession()).toBe(false)
  expect(isStored()).toBe(true)
  // Without the permission a packaged application ignores the variable and restores the stored
  // session.
  const packaged = start({ VEDOVUD_SESSION_ID: 'unknown' }, { isPackaged: true })
  expect(await packaged.auth.loadSession()).toBe(true)
  expect(packaged.auth.getSessionId()).toBe(stored.sessionId)
  // With the permission the variable counts again, and its unknown id fails instead of falling
  // back to the file.
  const permitted = { VEDOVUD_SESSION_ID: 'unknown', VEDOVUD_ALLOW_SESSION_OVERRIDE: '1' }
  expect(await start(permitted, { isPackaged: true }).auth.loadSession()).toBe(false)
})

test('a sign-out happens once, whatever the backend says meanwhile', async () => {
  const { start, backend, isStored } = await openWorldWithSession()
  const { auth, events, storedDrafts } = start()
  await auth.loadSession()
  // The held 500 shows two things: the file is deleted before the backend answers, and a failed
  // answer does not undo the sign-out.
  const { answer, release } = heldAnswer(json({}, 500))
  backend.faults.plan('POST /api/logout', { answer })
  backend.faults.plan('GET /api/is_login', { answer: json({}, 401) })
  // Both calls have to share one sign-out, and the rejected check that follows must leave the
  // Logout event to it. One request, one event and one storing of drafts are expected.
  const signedOut = Promise.all([auth.logout(), auth.logout()])
  await auth.revalidateAsync()
  await backend.requests.waitFor('POST /api/logout')
  expect(isStored()).toBe(false)
  release()
  await signedOut
  const [request] = backend.requests.to('POST /api/logout')
  expect([request?.headers.cookie, request?.body.toString()]).toEqual(['session_id=stored-session', '{}'])
  expect([auth.getSession(), auth.getSessionId(), isStored()]).toEqual([null, null, false])
  expect(events.slice(1)).toEqual([['Logout', { userId: 'u1', reason: 'user_initiated' }]])
  expect(storedDrafts).toEqual([stored.sessionId])

  // Without a session there is nobody to name and nothing to tell the backend, so the event has no
  // userId and no second request is sent.
  await auth.logout()
  expect(events.at(-1)).toEqual(['Logout', { reason: 'user_initiated' }])
  expect(backend.requests.to('POST /api/logout')).toHaveLength(1)
})

test('a check that is answered during a sign-out does not restore the user at the next start', async () => {
  const { start, backend, isStored } = await openWorldWithSession()
  const { auth } = start()
  await auth.loadSession()
  // Two separate holds let the check be answered while the sign-out is still waiting for its own
  // answer.
  const [checkHeld, logoutHeld] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const answer = account({ is_login: true })
  backend.faults.plan('GET /api/is_login', { heldUntil: checkHeld.promise, answer })
  backend.faults.plan('POST /api/logout', { heldUntil: logoutHeld.promise })
  const checked = auth.revalidateAsync()
  await backend.requests.waitFor('GET /api/is_login')
  const signedOut = auth.logout()
  await backend.requests.waitFor('POST /api/logout')
  // The check is accepted now, but a sign-out is running, so it must not save the session and
  // bring back the deleted file.
  checkHeld.resolve()
  await checked
  // The application could be killed at this moment.
  expect(isStored()).toBe(false)
  logoutHeld.resolve()
  await signedOut
})

test('each login endpoint has its own session', async () => {
  const { start, backend } = await openWorldWithSession()
  const { auth, events } = start()
  await auth.loadSession()
  // Switching is refused while somebody is signed in, and it emits no event, as the last count of
  // events shows.
  expect(await auth.switchLoginEndpoint('enterprise')).toEqual({
    success: false,
    error: 'already_logged_in',
  })

  // The stored file belongs to the default endpoint, so an application started for another one
  // finds no session.
  const other = start({ APP_LOGIN_ENDPOINT: 'enterprise' })
  expect(await other.auth.loadSession()).toBe(false)
  expect(await other.auth.switchLoginEndpoint('enterprise')).toEqual({ success: true })
  expect(await other.auth.switchLoginEndpoint('nowhere')).toEqual({
    success: false,
    error: 'unknown_endpoint',
  })
  // Returning to the default endpoint finds its file and signs the user in from the disk, without
  // asking the backend.
  expect(await other.auth.switchLoginEndpoint('default')).toEqual({ success: true })
  expect(other.events).toEqual([['Login', stored, { restoredFromDisk: true }]])
  expect(events).toHaveLength(1)
  expect(backend.requests.all).toEqual([])
})
