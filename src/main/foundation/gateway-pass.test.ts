import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { LocalBackend } from '#local-backend/server.ts'
import { sessions } from '#local-backend/sessions.ts'
import { startBackend } from '#tests/support/local-backend.ts'
import { NativeWaf } from './gateway-pass.ts'
import { type RequestSettings, type SendRequest, sendRequest } from './http/transport.ts'

const PASS_ENDPOINT = 'POST /api/native-waf/pass'
const MAIL = 'https://www.viriroro.example/api/mail'

let server: LocalBackend
let session: string
let waf: NativeWaf

/** The local server plays the backend's own hosts. */
const send: SendRequest = (url, settings) =>
  sendRequest(url.replace('https://www.viriroro.example', server.origins.default), settings)

const prepare = (url = MAIL, settings: Partial<RequestSettings> = {}) =>
  waf.prepare(
    url,
    { headers: { Cookie: session, 'VX-App-Id': 'app', 'X-Own': 'not for the gateway' }, ...settings },
    send,
  )
const passOf = ({ headers }: RequestSettings) => headers['x-viriroro-native-pass']
const passRequests = () => server.requests.to(PASS_ENDPOINT)

beforeEach(async () => {
  server = await startBackend()
  session = `session_id=${server.store.of(sessions).open()}`
  waf = new NativeWaf()
})
afterEach(() => vi.useRealTimers())

test('ten requests at once share one pass, which is valid for four minutes and for one session', async () => {
  const prepared = await Promise.all(Array.from({ length: 10 }, () => prepare()))
  const [pass, ...others] = new Set(prepared.map(passOf))
  expect([pass, others]).toEqual([expect.stringMatching(/^\d{10}-[\w-]{43}$/), []])
  expect(passRequests()).toHaveLength(1)
  expect(passRequests()[0]?.headers).toMatchObject({ cookie: session, 'vx-app-id': 'app' })
  expect(passRequests()[0]?.headers['x-own']).toBeUndefined()

  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 239_000 })
  expect(passOf(await prepare())).toBe(pass)
  vi.setSystemTime(Date.now() + 2000)
  const second = passOf(await prepare())
  expect(second).not.toBe(pass)
  vi.setSystemTime(Date.now() - 3_600_000)
  expect(passOf(await prepare())).not.toBe(second)
  session = `session_id=${server.store.of(sessions).open()}`
  expect(passOf(await prepare())).toBeDefined()
  expect(passRequests()).toHaveLength(4)
})

test('a sign-out while the pass is being requested leaves all requests without one', async () => {
  const answer = Promise.withResolvers<void>()
  server.faults.plan(PASS_ENDPOINT, { heldUntil: answer.promise })
  const waiting = Promise.all(Array.from({ length: 10 }, () => prepare()))
  await server.requests.waitFor(PASS_ENDPOINT)
  waf.clear()
  answer.resolve()
  expect(new Set((await waiting).map(passOf))).toEqual(new Set([undefined]))
  expect(passOf(await prepare())).toBeDefined()
})

const passed = (token: string, padding = '') => ({
  status: 200,
  body: JSON.stringify({ data: { token }, padding }),
})

test.each([
  ['of 5,000 bytes', { answer: passed(`1767000000-${'x'.repeat(43)}`, ' '.repeat(5000)) }],
  ['with a short pass', { answer: passed('1767000000-short') }],
  ['that is none', { answer: { status: 503 } }],
  ['that breaks off', { drop: 'before-effect' as const }],
])('after an answer %s no request is sent for 15 seconds', async (_, fault) => {
  server.faults.plan(PASS_ENDPOINT, fault)
  expect(passOf(await prepare())).toBeUndefined()
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 14_000 })
  expect(passOf(await prepare())).toBeUndefined()
  expect(passRequests()).toHaveLength(1)
  vi.setSystemTime(Date.now() + 1100)
  expect(passOf(await prepare())).toBeDefined()
})

test('only requests of one session to the backend itself contain a pass, and they follow no redirect', async () => {
  const two = 'session_id=a; session_id=b'
  const strangers: [string, string?][] = [
    ['https://evil.example/api/mail'],
    ['http://www.viriroro.example/api/mail'],
    ['https://www.viriroro.example:8443/api/mail'],
    ['https://user:word@www.viriroro.example/api/mail'],
    ['https://www.viriroro.example/login'],
    ['https://www.viriroro.example/api/native-waf/pass'],
    [MAIL, two],
    [MAIL, 'theme=dark'],
  ]
  for (const [url, cookie = session] of strangers) {
    const forged = { 'x-viriroro-native-pass': 'forged', cookie }
    const settings = await prepare(url, { headers: forged, redirect: 'follow' })
    expect([url, passOf(settings), settings.redirect]).toEqual([url, undefined, 'follow'])
  }
  expect(passRequests()).toEqual([])

  expect(await prepare(MAIL, { redirect: 'follow' })).toMatchObject({ redirect: 'error' })
  const socket = await prepare('https://www.viriroro.example/ws/strovane_sandbox/v1', { redirect: 'manual' })
  expect([passOf(socket), socket.redirect]).toEqual([expect.any(String), 'manual'])
})

test('a request that is aborted stops waiting, and the others get their pass', async () => {
  server.faults.plan(PASS_ENDPOINT, { delayMs: 200 })
  const impatient = new AbortController()
  const [gone, patient] = [prepare(MAIL, { signal: impatient.signal }), prepare()]
  impatient.abort(new Error('enough'))
  await expect(gone).rejects.toThrow('enough')
  expect(passOf(await patient)).toBeDefined()
})
