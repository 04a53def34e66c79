import { setTimeout as pause } from 'node:timers/promises'
import { afterEach, beforeAll, expect, test } from 'vitest'
import type { LocalBackend } from '#local-backend/server.ts'
import { appFacts } from '#platform/process/app-facts.ts'
import { toLogLine } from '#shared/log-line.ts'
import type { Log } from '#shared/types/log.ts'
import { freePort } from '#tests/support/free-port.ts'
import { startBackend } from '#tests/support/local-backend.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { startWebServer } from '#tests/support/web-server.ts'
import { forceOffline } from '../offline-switch.ts'
import { getUserConfig } from '../user-config/store.ts'
import { VURaziClient } from './client.ts'
import type { ClientOptions } from './client-options.ts'
import { FileForm } from './file-form.ts'
import {
  setVURaziNetObserver,
  setVURaziTrackingDelegate,
  setVURaziUnauthorizedObserver,
} from './observers.ts'

const SESSION = 'u1.session-secret-0123456789'
const tokenProvider = { getSessionId: () => SESSION }

let server: LocalBackend
/** Everything that was logged, tracked or reported to the observers. */
let heard: unknown[][] = []

const log: Log = {
  debug: (...words) => void heard.push(['log', toLogLine(...words)]),
  info: (...words) => void heard.push(['log', toLogLine(...words)]),
  warn: (...words) => void heard.push(['log', toLogLine(...words)]),
  error: (line, error) => void heard.push(['log', line, String(error)]),
}

const at = (path: string) => server.origins.default + path
const clientOf = (options: ClientOptions = {}) => new VURaziClient(options, tokenProvider, log)
const heardOf = (kind: string) => heard.filter(([first]) => first === kind).map(([, ...rest]) => rest)

beforeAll(async () => {
  const userDataFolder = temporaryFolder()
  appFacts.moveFolders({ userDataFolder, logsFolder: userDataFolder })
  server = await startBackend()
  setVURaziTrackingDelegate({ track: (name, properties) => void heard.push(['event', name, properties]) })
  setVURaziNetObserver((signal, withAuth) => void heard.push(['network', signal, withAuth]))
  setVURaziUnauthorizedObserver(reason => void heard.push(['unauthorized', reason]))
})

afterEach(() => {
  heard = []
  forceOffline(false)
})

test('a request contains who is asking, and its response can be read', async () => {
  server.faults.plan('PATCH /api/things', {
    answer: {
      status: 200,
      headers: { 'content-type': 'application/json; charset=utf-8' },
      body: '{"name":"Zürich"}',
    },
  })
  const client = clientOf({ withAuth: true, headers: { 'vx-channel': 'own' } })
  await client.patch(at('/api/things'), { count: 1 })
  const { headers, body } = await server.requests.waitFor('PATCH /api/things')
  expect(headers).toMatchObject({
    cookie: `session_id=${SESSION}`,
    'content-type': 'application/json',
    'vx-client-id': getUserConfig().clientId,
    'vx-request-id': client.requestId,
    'vx-channel': 'own',
    'x-route-identifier': 'vedovud-desktop',
    'user-agent': expect.stringMatching(/^Vedovud\//),
  })
  expect(String(body)).toBe('{"count":1}')
  expect(client).toMatchObject({
    ok: true,
    status: 200,
    data: { name: 'Zürich' },
    dataAsText: '{"name":"Zürich"}',
    responseSize: 17,
  })
})

test.each<[string, object | string, string | undefined, string]>([
  ['bytes', new Uint8Array([104, 105]), undefined, 'hi'],
  ['a text', 'hi', undefined, 'hi'],
  ['a blob', new Blob(['hi']), 'image/png', 'hi'],
])('sends %s unchanged', async (_, payload, type, sent) => {
  server.faults.plan('PUT /api/upload', { answer: { status: 201 } })
  await clientOf().put(at('/api/upload'), payload, type)
  const { headers, body } = server.requests.to('PUT /api/upload').at(-1) ?? {}
  expect(String(body)).toBe(sent)
  expect(headers?.['content-type']).toBe(type)
})

test('sends a form with its files', async () => {
  const form = new FormData()
  form.set('picture', new File(['pixels'], 'cat.png', { type: 'image/png' }))
  server.faults.plan('POST /api/form', { answer: { status: 201 } })
  await clientOf().post(at('/api/form'), form)
  const { headers, body } = await server.requests.waitFor('POST /api/form')
  expect(headers['content-type']).toMatch(/^multipart\/form-data; boundary=/)
  expect(String(body)).toMatch(/name="picture"; filename="cat.png"\s+Content-Type: image\/png\s+pixels/)
})

test('sends a large file in a form, complete even at the second attempt', async () => {
  const fileBytes = Buffer.alloc(600_000, 'pixels')
  const form = new FileForm('file', { filename: 'my "cat"\n.png', mimeType: 'a/b\r\nX: y', fileBytes })
  server.faults.plan('POST /api/file', { answer: { status: 503 } })
  server.faults.plan('POST /api/file', { answer: { status: 201 } })
  await clientOf({ maxRetries: 1, retryDelay: 1 }).post(at('/api/file'), form)
  const sent = server.requests.to('POST /api/file')
  expect(sent).toHaveLength(2)
  for (const { headers, body } of sent) {
    const answer = new Response(new Uint8Array(body), {
      headers: { 'content-type': `${headers['content-type']}` },
    })
    const file = (await answer.formData()).get('file') as File
    expect([file.name, file.type]).toEqual(['my "cat"\n.png', 'application/octet-stream'])
    expect(fileBytes.equals(await file.bytes())).toBe(true)
    expect(headers['content-length']).toBe(String(body.length))
  }
})

test('waits as long as a failing server asks for, unless that is too long, and logs the retry', async () => {
  server.faults.plan('POST /api/busy', { answer: { status: 503, headers: { 'retry-after': '2' } } }, 2)
  const client = clientOf({ maxRetries: 1, requestId: 'first', retryDelay: 1 })
  const start = performance.now()
  await client.post(at('/api/busy'))
  expect(performance.now() - start).toBeGreaterThanOrEqual(1990)
  expect(server.requests.to('POST /api/busy').map(({ headers }) => headers['vx-request-id'])).toEqual([
    'first',
    'first_r1',
  ])
  expect([client.status, client.retryAfterMs, client.requestId]).toEqual([503, 2000, 'first_r1'])

  // During maintenance of an hour, the failure is reported at once.
  server.faults.plan('GET /api/closed', { answer: { status: 503, headers: { 'retry-after': '3600' } } })
  await client.get(at('/api/closed'))
  expect([client.status, client.retryAfterMs]).toEqual([503, 3_600_000])
})

test.each(['get', 'post', 'put', 'patch', 'delete'] as const)(
  'after a lost connection only repeatable requests are sent again: %s',
  async verb => {
    const endpoint = `${verb.toUpperCase() as 'GET'} /api/dropped` as const
    server.faults.plan(endpoint, { drop: 'before-effect' }, 5)
    const failure = await clientOf({ retryDelay: 1 })
      [verb](at('/api/dropped'))
      .catch(error => error)
    expect(failure).toMatchObject({ name: 'VURaziError', code: 'ENETWORK', errorCode: 'NetworkError' })
    expect(server.requests.to(endpoint)).toHaveLength(['post', 'patch'].includes(verb) ? 1 : 2)
    expect(heardOf('network')).toEqual([[{ kind: 'network' }, false]])
    expect(heardOf('event')).toHaveLength(1)
  },
)

test('reports a refused connection by its name', async () => {
  const origin = `http://localhost:${await freePort()}`
  const failure = await clientOf()
    .post(`${origin}/api/things?code=42`)
    .catch(error => error)
  expect(failure.message).toContain(`Network error: POST ${origin}/api/things?code=…: `)
  expect(failure.message).toContain('ECONNREFUSED')
  expect(heardOf('event')).toEqual([
    ['error_http_network', { url_path: '/api/things', error: 'ECONNREFUSED' }],
  ])
})

async function* trickle(pieces: number, pauseMs: number) {
  for (let piece = 0; piece < pieces; piece += 1) {
    await pause(pauseMs)
    yield 'x'
  }
}

test('a steady response may take longer than the time-out, and a silent one fails after it', async () => {
  const client = clientOf({ timeout: 1500 })
  server.faults.plan('GET /api/slow', { answer: { status: 200, body: trickle(12, 100) } })
  await client.get(at('/api/slow'))
  expect(client.responseSize).toBe(12)

  server.faults.plan('POST /api/stalled', {
    answer: { status: 200, body: 'x'.repeat(10) },
    silentAfterBytes: 5,
  })
  const failure = await client.post(at('/api/stalled')).catch(error => error)
  expect(failure).toMatchObject({ code: 'ETIMEDOUT', timeout: 1500 })
  expect([client.ok, client.status]).toEqual([false, 0])
})

test.each<[string, object]>([
  ['a file', Buffer.alloc(16_000_000, 'pixels')],
  ['a record', { pictures: ['pixels'.repeat(2_700_000)] }],
])('the upload of %s may take longer than the time-out for as long as it moves', async (_, payload) => {
  let received = 0
  const receiveSlowly = async (request: AsyncIterable<Buffer>) => {
    for await (const { length } of request) {
      received += length
      await pause(10)
    }
  }
  const { origin } = await startWebServer(
    (request, answer) => void receiveSlowly(request).then(() => answer.end()),
  )
  const size = Buffer.isBuffer(payload) ? payload.length : JSON.stringify(payload).length
  const client = clientOf({ timeout: 1500 })
  const start = performance.now()
  await client.put(origin, payload)
  expect([client.ok, received]).toEqual([true, size])
  expect(performance.now() - start).toBeGreaterThan(1500)
})

test('an abort by the caller ends the wait for a retry at once', async () => {
  server.faults.plan('GET /api/busy', { answer: { status: 503, headers: { 'retry-after': '30' } } })
  const caller = new AbortController()
  const call = clientOf({ maxRetries: 3 }).get(at('/api/busy'), {}, { signal: caller.signal })
  await server.requests.waitFor('GET /api/busy')
  await pause(100)
  caller.abort()
  await expect(call).rejects.toMatchObject({ name: 'AbortError', message: 'Request aborted by caller' })
  expect(heardOf('network')).toEqual([])
})

test.each([
  ['signed out', null],
  ['signed in anew', 'u2.another-session'],
])('a request is not sent again with the session of a user who has %s', async (_, nextSession) => {
  const path = `/api/retried/${nextSession}` as const
  server.faults.plan(`GET ${path}`, { drop: 'before-effect' })
  const auth = { getSessionId: () => (server.requests.to(`GET ${path}`).length > 0 ? nextSession : SESSION) }
  const call = new VURaziClient({ withAuth: true, retryDelay: 1 }, auth, log).get(at(path))
  await expect(call).rejects.toMatchObject({ name: 'AbortError' })
  expect(server.requests.to(`GET ${path}`)).toHaveLength(1)
  expect(heardOf('network')).toEqual([])
})

test('without a network nothing is sent or tried again', async () => {
  forceOffline(true)
  const client = clientOf({ maxRetries: 3 })
  await expect(client.get(at('/api/offline'))).rejects.toMatchObject({ code: 'EOFFLINE' })
  await expect(client.stream(at('/api/offline'))).rejects.toMatchObject({ code: 'EOFFLINE' })
  expect(server.requests.to('GET /api/offline')).toEqual([])
  expect(heardOf('network')).toEqual([])
})

const loggedOut = { status: 1, data: { is_login: false } }

test.each<[string, number, unknown, boolean, object, unknown[]]>([
  ['refused session', 401, {}, true, { kind: 'http4xx', status: 401 }, [['http_401']]],
  ['refusal without a session', 401, {}, false, { kind: 'http4xx', status: 401 }, []],
  ['ended session', 200, loggedOut, true, { kind: 'ok', status: 200, isRecord: true }, [['not_logged_in']]],
  ['page of a hotel', 200, '<!doctype html>Hi', true, { kind: 'ok', status: 200, isRecord: false }, []],
  [
    'ended session that still names its user',
    200,
    { status: 1, data: { is_login: false, dorov_id: 'u1' } },
    true,
    { kind: 'ok', status: 200, isRecord: true },
    [],
  ],
  [
    'outage of the provider',
    502,
    { detail: { error_code: 'provider_error' } },
    true,
    { kind: 'http5xx', status: 502, providerAttributed: true },
    [],
  ],
])('what observers are told: %s', async (_, status, body, withAuth, signal, unauthorized) => {
  server.faults.plan('GET /api/told', {
    answer: { status, headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) },
  })
  await clientOf({ withAuth }).get(at('/api/told'))
  expect(heardOf('network')).toEqual([[signal, withAuth]])
  expect(heardOf('unauthorized')).toEqual(unauthorized)
})

test('a stream is read piece by piece, and reported when it opens', async () => {
  server.faults.plan('POST /api/stream', { answer: { status: 200, body: trickle(3, 20) } })
  const { ok, body } = await clientOf({ withAuth: true, timeout: 1 }).stream(at('/api/stream'), {
    body: { ask: 1 },
  })
  expect(heardOf('network')).toEqual([[{ kind: 'ok', status: 200, responseComplete: false }, true]])
  expect([ok, await new Response(body).text()]).toEqual([true, 'xxx'])
  const { headers } = await server.requests.waitFor('POST /api/stream')
  expect(headers).toMatchObject({ accept: 'text/event-stream', 'content-type': 'application/json' })
})

test('no code, token, signature or address is written to a log line, an error or an event', async () => {
  const secrets = [
    '4/0AX4XfWh',
    'sig%2Bnature',
    'eyJhbGciOiJIUzI1NiJ9',
    'anna@viriroro.example',
    SESSION,
    'hunter2',
  ]
  const [code, signature, token, address, session, password] = secrets
  const body = `{"detail":"https:\\/\\/files.example\\/a?sig=${signature}","access_token":"${token}","code":"${code}",
    "password":"${password}","session_id":"${session}","to":"${address}","error_code":"provider_error"}`
  const url = at(`/api/files/${token}.secret/${address}?code=${code}&sig=${signature}&q=${password}`)
  const answer = { status: 403, headers: { 'content-type': 'application/json' }, body }
  const client = clientOf({ withAuth: true, retryDelay: 1 })

  server.faults.plan('GET /api/files/{...rest}', { answer })
  await client.get(url)
  server.faults.plan('GET /api/files/{...rest}', { drop: 'before-effect' }, 2)
  const dropped = await client.get(url).catch(error => error)
  server.faults.plan('POST /api/files/{...rest}', { delayMs: 10_000 })
  const late = await clientOf({ timeout: 50 })
    .post(url)
    .catch(error => error)
  forceOffline(true)
  const offline = await client.stream(url).catch(error => error)

  const said = JSON.stringify([heard, [dropped, late, offline].map(error => error.message)])
  expect(said).toContain('provider_error')
  expect(said).toContain('/api/files/')
  expect(secrets.filter(secret => said.includes(secret))).toEqual([])
})
