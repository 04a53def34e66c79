import { createHash } from 'node:crypto'
import { readdirSync } from 'node:fs'
import { afterEach, expect, test, vi } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { sessions } from '#local-backend/sessions.ts'
import { followPage, heldAnswer, openAuthWorld } from '#tests/support/auth-world.ts'
import { testKeychain } from '#tests/support/test-keychain.ts'
import { waitFor } from '#tests/support/wait-for.ts'

type Started = ReturnType<Awaited<ReturnType<typeof openAuthWorld>>['start']>

const MARA = 'mara.ellison@mailmoor.example'

afterEach(() => void vi.useRealTimers())

const openedPage = ({ pages }: Started, count = 1) => waitFor('the browser to open', () => pages[count - 1])
const typesOf = (events: Started['events']) => events.map(([name]) => name)

test('signs in with one provider', async () => {
  const { start, backend, tracked } = await openAuthWorld()
  const app = start()
  const result = app.auth.startLogin('google')
  const page = await openedPage(app)
  expect(page.startsWith(`${backend.origins.default}/login/continue?`)).toBe(true)
  const callback = await followPage(page)
  expect(await app.auth.handleCallback(callback)).toBe(true)
  expect(await result).toEqual({ success: true })

  const { headers, query } = await backend.requests.waitFor('GET /api/app_auth')
  expect(headers.cookie).toMatch(/^session_id=./)
  const { code, state } = callback
  const sent = { json_response: '1', from: 'vedovud_desktop', provider: 'google', code, state }
  expect(Object.fromEntries(query)).toEqual(sent)
  expect(app.auth.getSession()).toMatchObject({ email: MARA, gkAiInboxScheduleSend: true })
  expect(app.statuses()).toEqual([
    'auth.connectingToViriroro',
    'auth.openingBrowser',
    'auth.waitingForAuth',
    'auth.processingLogin',
    'auth.exchangingCode',
    'auth.verifyingAccount',
    '__LOGIN_SUCCESS__',
  ])
  expect(app.events.at(-1)).toEqual(['Login', app.auth.getSession()])
  expect(tracked.map(([name]) => name.replace('auth_login_', ''))).toEqual([
    ...['started', 'browser_opened', 'callback_received', 'code_exchanged', 'user_info_fetched', 'success'],
  ])
  expect(await app.auth.handleCallback(callback)).toBe(false)
})

test('signs in through the page where the user chooses a provider, even after a restart of the application', async () => {
  const { start, backend, tracked, userDataFolder } = await openAuthWorld()
  const killed = start()
  void killed.auth.startLoginViaSelect()
  const page = await openedPage(killed)
  const callback = await followPage(page)

  const app = start()
  expect(await app.auth.loadSession()).toBe(false)
  expect(await app.auth.handleCallback(callback)).toBe(true)
  const { query } = await backend.requests.waitFor('GET /api/auth')
  const challenge = createHash('sha256')
    .update(query.get('code_verifier') ?? '')
    .digest('base64url')
  expect(new URL(page).searchParams.get('code_challenge')).toBe(challenge)
  expect(app.questions).toEqual([])
  expect(tracked.at(-1)).toEqual([
    'auth_login_success',
    { provider: 'google', elapsed_ms: 0, cold_start: true, login_endpoint: 'default' },
  ])
  expect(readdirSync(userDataFolder).filter(name => name.startsWith('login'))).toEqual([])
})

test('a link that the browser opens twice signs in once, and reports no failure', async () => {
  const { start, backend, tracked } = await openAuthWorld()
  const app = start()
  const login = app.auth.startLoginViaSelect()
  const callback = await followPage(await openedPage(app))
  const links = [callback, { ...callback }].map(link => app.auth.handleCallback(link))
  expect(await Promise.all(links)).toEqual([true, true])
  expect(await login).toEqual({ success: true })
  expect(backend.requests.to('GET /api/auth')).toHaveLength(1)
  expect(tracked.map(([name]) => name)).not.toContain('auth_login_failed')
})

test('signs in with the account of a company, on its own login endpoint only', async () => {
  const { start, backend, tracked } = await openAuthWorld()
  const app = start({ APP_LOGIN_ENDPOINT: 'enterprise' })
  const disabled = { success: false, error: 'login_method_disabled' }
  expect(await app.auth.startLogin('google')).toEqual(disabled)
  expect(await app.auth.startLoginViaSelect()).toEqual(disabled)
  expect(await start().auth.login({ provider: 'sso', email: MARA })).toEqual(disabled)
  expect(await app.auth.startLoginWithSso('mara@mailmoor')).toEqual({
    success: false,
    error: 'invalid_email',
  })

  const result = app.auth.login({ provider: 'sso', email: ` ${MARA} ` })
  const page = new URL(await openedPage(app))
  expect(Object.fromEntries(page.searchParams)).toEqual({
    email: MARA,
    platform: 'vedovud_desktop',
    code_challenge: expect.stringMatching(/^[\w-]{43}$/),
    redirect_url: '/',
    org_id: 'org-mailmoor',
  })
  const callback = await followPage(page.href)
  expect(await app.auth.handleCallback({ ...callback, api_host: 'eu.viriroro.example' })).toBe(false)
  expect(tracked.at(-1)?.[1]).toMatchObject({ error: 'api_host_mismatch', provider: 'sso' })
  expect(await app.auth.handleCallback(callback)).toBe(true)
  expect(await result).toEqual({ success: true })
  expect(backend.requests.to('GET /api/auth').map(({ loginEndpoint }) => loginEndpoint)).toEqual([
    'enterprise',
  ])
  // This application has no verifier for the link.
  await app.auth.logout()
  const later = start({ APP_LOGIN_ENDPOINT: 'enterprise' })
  expect(await later.auth.handleCallback({ token: 'other' })).toBe(false)
  expect(backend.requests.to('GET /api/auth')).toHaveLength(1)
})

test.each([
  ['a page', { status: 200, body: '<html>' }, { key: 'auth.invalidResponse' }],
  ['a broken gateway', { status: 502, body: '<html>' }, { key: 'auth.errorCode', params: { status: '502' } }],
  ['a refusal', json({ status: 3 }), { key: 'auth.loginFailed', params: { msg: 'status 3' } }],
  ['no page to open', json({ status: 0 }), { key: 'auth.failedNoRedirect' }],
])('the first answer is %s: the user reads why, and a late link is ignored', async (_, answer, status) => {
  const { start, backend } = await openAuthWorld()
  const app = start()
  backend.faults.plan('GET /api/login', { answer })
  expect(await app.auth.startLogin()).toEqual({ success: false })
  expect(app.events.at(-1)).toEqual(['LoginStatus', status])
  expect(await app.auth.handleCallback({ session_id: 'late' })).toBe(false)
  expect([app.pages, backend.requests.to('GET /api/is_login')]).toEqual([[], []])
})

test('if no browser opens, the attempt ends at once, unless another one has begun', async () => {
  const { start, userDataFolder } = await openAuthWorld()
  const app = start({}, { hasBrowser: false })
  const results = await Promise.all([app.auth.startLoginViaSelect(), app.auth.startLoginViaSelect()])
  expect(results).toEqual([{ success: false }, { success: false }])
  expect(app.statuses().slice(-2)).toEqual(['auth.waitingForAuth', 'auth.browserDidNotOpen'])
  expect(app.auth.cancelLogin()).toBe(false)
  expect(readdirSync(userDataFolder).filter(name => name.startsWith('login'))).toEqual([])
})

const refusal = (status: number, error_type?: string) => json({ error_type }, status)

test.each([
  [refusal(401), 'auth.loginTokenInvalid', 'token_invalid'],
  [refusal(403, 'user_suspended'), 'auth.loginAccountSuspended', 'user_suspended'],
  [refusal(403, 'toString'), 'auth.loginFailedNoSession', 'forbidden_unclassified'],
  [refusal(503), 'auth.loginFailedNoSession', 'http_5xx'],
  [refusal(200), 'auth.loginFailedNoSession', 'no_session_in_response'],
])('the backend takes no token with %o', async (answer, statusKey, error) => {
  const { start, backend, tracked } = await openAuthWorld()
  const app = start()
  const result = app.auth.startLoginViaSelect()
  const callback = await followPage(await openedPage(app))
  backend.faults.plan('GET /api/auth', { answer }, 3)
  expect(await app.auth.handleCallback(callback)).toBe(false)
  expect(await result).toEqual({ success: false })
  expect(app.statuses().at(-1)).toBe(statusKey)
  expect(tracked.at(-1)).toEqual([
    'auth_login_failed',
    { provider: 'google', error, stage: 'code_exchange', login_endpoint: 'default' },
  ])
  expect(backend.requests.to('GET /api/auth')).toHaveLength(answer.status === 503 ? 3 : 1)
  // The same link can still succeed, because the verifier is stored on the disk.
  if (answer.status === 503) expect(await app.auth.handleCallback(callback)).toBe(true)
})

const CANCELLED = { success: false, cancelled: true }

test.each<[what: string, end: (app: Started) => unknown, result: object]>([
  ['a cancel', ({ auth }) => auth.cancelLogin(), CANCELLED],
  ['a sign-out', ({ auth }) => auth.logout(), CANCELLED],
  ['another start', ({ auth }) => void auth.startLoginViaSelect(), { success: false }],
  ['the end of three minutes', () => vi.advanceTimersByTime(180_000), { success: false }],
])('%s while the answer of the browser is exchanged: nobody is signed in', async (_, end, result) => {
  const { start, backend, userDataFolder } = await openAuthWorld()
  const app = start()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const login = app.auth.startLoginViaSelect()
  vi.advanceTimersByTime(179_999)
  const callback = await followPage(app.pages[0] ?? '')
  const { answer, release } = heldAnswer({ ...json({ session_id: 'x' }) })
  backend.faults.plan('GET /api/auth', { answer })
  const handled = app.auth.handleCallback(callback)
  await backend.requests.waitFor('GET /api/auth')
  await end(app)
  expect(await login).toEqual(result)
  release()
  expect(await handled).toBe(false)
  expect(app.auth.isLoggedIn()).toBe(false)
  expect(typesOf(app.events)).not.toContain('Login')
  expect(backend.requests.to('GET /api/is_login')).toEqual([])
  expect(readdirSync(userDataFolder).filter(name => name.startsWith('session'))).toEqual([])
})

test('a link from the browser signs nobody in while the backend is slow to end the old session', async () => {
  const { start, backend } = await openAuthWorld()
  const app = start({ VEDOVUD_SESSION_ID: backend.store.of(sessions).open() })
  await app.auth.loadSession()
  const login = app.auth.startLoginViaSelect()
  const callback = await followPage(await openedPage(app))
  const { answer, release } = heldAnswer(json({}))
  backend.faults.plan('POST /api/logout', { answer })
  const signedOut = app.auth.logout()
  expect(await app.auth.handleCallback(callback)).toBe(false)
  expect(await login).toEqual(CANCELLED)
  release()
  await signedOut
  expect(app.auth.isLoggedIn()).toBe(false)
  expect(typesOf(app.events).filter(name => name !== 'LoginStatus')).toEqual(['Logout'])
})

test('without a keychain, a session ends with the application', async () => {
  const { start, userDataFolder } = await openAuthWorld()
  const keychain = { ...testKeychain, isAvailable: () => false }
  const app = start({}, { keychain })
  void app.auth.startLoginViaSelect()
  expect(await app.auth.handleCallback(await followPage(await openedPage(app)))).toBe(true)
  expect(readdirSync(userDataFolder).filter(name => /^(session|login)/.test(name))).toEqual([])
  expect(await start({}, { keychain }).auth.loadSession()).toBe(false)
})

test.each<[what: string, end: (app: Started) => unknown, pagesAfterwards: number]>([
  ['a cancel', ({ auth }) => auth.cancelLogin(), 0],
  ['another start', ({ auth }) => void auth.startLoginViaSelect(), 1],
])(
  '%s before the browser has opened ends the earlier login, which then opens no page',
  async (_, end, pagesAfterwards) => {
    const { start, backend } = await openAuthWorld()
    const app = start()
    const { answer, release } = heldAnswer(json({ status: 9 }))
    backend.faults.plan('GET /api/login', { answer })
    const login = app.auth.startLogin()
    await backend.requests.waitFor('GET /api/login')
    end(app)
    const shown = app.statuses()
    // The login does not wait for the answer, which may take long.
    expect(await login).toEqual(CANCELLED)
    release()
    expect([app.pages.length, app.statuses()]).toEqual([pagesAfterwards, shown])
    expect([app.auth.cancelLogin(), app.auth.cancelLogin()]).toEqual([pagesAfterwards === 1, false])
  },
)
