/*
 * Runs the backend on loopback ports and checks how its HTTP layer treats ordinary, malformed,
 * held and broken traffic. Each test gets from `startBackend` the origins to call, a log of
 * received requests, a planner for faults and the store of the sample user. Faults are planned
 * before the request they should hit, and the log then shows what reached the server. Session
 * checks go straight to the store, so they do not depend on a login route.
 */
import { once } from 'node:events'
import { connect } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { startBackend } from '#tests/support/local-backend.ts'
import { startLocalBackend } from './server.ts'
import { sessions } from './sessions.ts'

test('both login endpoints answer on neighbouring ports, and the log tells them apart', async () => {
  const { origins, port, requests } = await startBackend()
  expect(origins).toEqual({
    default: `http://127.0.0.1:${port}`,
    enterprise: `http://127.0.0.1:${port + 1}`,
  })
  for (const origin of Object.values(origins)) {
    const probe = await fetch(`${origin}/robots.txt`, { method: 'HEAD' })
    expect(probe.status).toBe(200)
  }
  // The probes were sent as HEAD, yet the log finds them under GET. Awaiting each one in the loop
  // fixes the order of the two entries.
  expect(requests.to('GET /robots.txt').map(request => request.loginEndpoint)).toEqual([
    'default',
    'enterprise',
  ])
})

test('a request that cannot be read gets a 4xx in the envelope, changes nothing, and the server goes on', async () => {
  const { origins, store } = await startBackend({ messagesPerMailbox: 10 })
  // The cookie carries the raw id that `open` returns, since the store keeps only its digest.
  const headers = { cookie: `session_id=${store.of(sessions).open()}` }
  const ask = (endpoint: string, body?: string) => {
    const [method, path] = endpoint.split(' ')
    return fetch(origins.default + path, { method, headers, body })
  }
  const readSettings = async () => (await ask('GET /api/vu-zodar/settings')).text()
  const before = await readSettings()
  const SAVE = 'PUT /api/vu-zodar/settings'
  const badPageToken = JSON.stringify({ account_id: `gmail-${store.user.email}`, page_token: 'x' })
  // Empty text fails to parse, while `null` parses but is no settings object, hence the two
  // different codes. The oversized body is valid JSON followed by 5,242,880 spaces, so only its
  // length can be the reason for the 413. `%E6` alone is an incomplete UTF-8 sequence and cannot
  // be decoded.
  const cases = [
    [SAVE, '{"password": hunter2}', 400, 'invalid_json'],
    [SAVE, '', 400, 'invalid_json'],
    [SAVE, 'null', 400, 'invalid_request'],
    [SAVE, '{"promo_signature_enabled":false,"unified_category_settings":"hunter2"}', 400, 'invalid_request'],
    [SAVE, `{"promo_signature_enabled":false}${' '.repeat(5 * 2 ** 20)}`, 413, 'body_too_large'],
    ['POST /api/vu-zodar/mailbox/emails/sync', badPageToken, 400, 'invalid_json'],
    ['GET /api/vu-zodar/threads/snoozed?limit=many', undefined, 400, 'invalid_request'],
    ['GET /login/outcome/%E6', undefined, 400, 'invalid_path'],
  ] as const
  for (const [endpoint, body, status, error] of cases) {
    const answer = await ask(endpoint, body)
    // This `status` is a field of the body, separate from the HTTP status. Two cases send
    // `hunter2`, and the message must not repeat it.
    const envelope = { status: 1, error, message: expect.not.stringContaining('hunter2') }
    // The endpoint stands on both sides so that a failed comparison names its case.
    expect([endpoint, answer.status, await answer.json()]).toEqual([endpoint, status, envelope])
  }
  expect(await readSettings()).toBe(before)
})

test('requests are only recorded in tests', async () => {
  // Started without `keepsLog`, so the request is answered but never added to the log.
  const { origins, requests, close } = await startLocalBackend({ port: 0 })
  afterUse(close)
  await fetch(`${origins.default}/robots.txt`)
  expect(requests.all).toEqual([])
})

test('a held request takes effect only after it is released', async () => {
  const { origins, requests, faults, store } = await startBackend()
  const sessionId = store.of(sessions).open()
  const { promise: heldUntil, resolve: letGo } = Promise.withResolvers<void>()
  faults.plan('POST /api/logout', { heldUntil })
  // Not awaited here: the answer comes only after `letGo`, so waiting now would block the test for
  // good.
  const answer = fetch(`${origins.default}/api/logout`, {
    method: 'POST',
    headers: { cookie: `session_id=${sessionId}` },
  })
  // Without this wait the next check could pass merely because the request had not arrived yet.
  await requests.waitFor('POST /api/logout')
  expect(store.of(sessions).isOpen(sessionId)).toBe(true)
  letGo()
  await answer
  expect(store.of(sessions).isOpen(sessionId)).toBe(false)
})

test('64 KB of headers arrive whole', async () => {
  const { origins, requests } = await startBackend()
  // 65,536 characters, well above Node's default header limit. The server allows 73,728 bytes,
  // which leaves 8,192 for the name, the other headers and the request line.
  const long = 'x'.repeat(64 * 1024)
  const answer = await fetch(`${origins.default}/robots.txt`, { headers: { 'x-long': long } })
  expect(answer.status).toBe(200)
  expect(requests.all[0]?.headers['x-long']).toBe(long)
})

test('faults happen in the planned order, then the server works normally again', async () => {
  const { origins, requests, faults } = await startBackend()
  const ask = () => fetch(`${origins.default}/robots.txt`).then(answer => answer.status)
  // The last argument makes this fault serve two requests. With the 500 withdrawn, the queue is
  // 503, 503, drop, and the fourth request finds it empty.
  faults.plan('GET /robots.txt', { answer: { status: 503, headers: { 'retry-after': '2' } } }, 2)
  faults.plan('GET /robots.txt', { drop: 'before-effect' })
  const withdraw = faults.plan('GET /robots.txt', { answer: { status: 500 } })
  withdraw()
  expect([await ask(), await ask()]).toEqual([503, 503])
  await expect(ask()).rejects.toThrow('fetch failed')
  expect(await ask()).toBe(200)
  // The dropped request counts too, because it was received before its connection was cut.
  expect(requests.to('GET /robots.txt')).toHaveLength(4)
})

test('a cached fault is repeated for its own address only', async () => {
  const { origins, faults } = await startBackend()
  const ask = async (query = '') => (await fetch(`${origins.default}/robots.txt${query}`)).status
  faults.plan('GET /robots.txt', { answer: { status: 404 }, isCached: true })
  // A plan without a count normally serves one request, but a cached one keeps answering the plain
  // address. The query makes another address, which gets the real file, and the last call shows
  // that this did not clear the fault.
  expect([await ask(), await ask(), await ask('?cb=1'), await ask()]).toEqual([404, 404, 200, 404])
})

test('a body can fall silent in its middle while the connection stays open', async () => {
  const { origins, faults } = await startBackend()
  faults.plan('GET /robots.txt', { silentAfterBytes: 5 })
  const { body } = await fetch(`${origins.default}/robots.txt`)
  const reader = body?.getReader()
  expect(new TextDecoder().decode((await reader?.read())?.value)).toBe('User-')
  // A finished body or further bytes would settle the read first, so `silence` wins only if the
  // stream is still open and idle after 200 ms.
  expect(await Promise.race([reader?.read(), pause(200, 'silence')])).toBe('silence')
  await reader?.cancel()
})

test('a streamed answer arrives piece by piece, and its source ends when the client leaves', async () => {
  const { origins, faults } = await startBackend()
  const ended = Promise.withResolvers<string>()
  async function* ticks() {
    try {
      // The source never ends by itself, so `finally` runs only when the server stops the
      // generator.
      for (;;) yield 'tick\n'
    } finally {
      ended.resolve('ended')
    }
  }
  faults.plan('GET /robots.txt', { answer: { status: 200, body: ticks() } })
  const answer = await fetch(`${origins.default}/robots.txt`)
  for await (const piece of answer.body ?? []) {
    expect(new TextDecoder().decode(piece)).toContain('tick')
    // Leaving the loop cancels the body, which is how the client goes away here.
    break
  }
  expect(await ended.promise).toBe('ended')
})

test('an upload that is cut off does not affect other requests', async () => {
  const { origins, port, requests } = await startBackend()
  using complaints = vi.spyOn(console, 'error')
  const socket = connect(port, '127.0.0.1')
  await once(socket, 'connect')
  // Announces 1,000 bytes but sends four, so the server is left waiting for the rest.
  socket.write(`POST /api/tracking/ HTTP/1.1\r\nHost: 127.0.0.1:${port}\r\nContent-Length: 1000\r\n\r\nhalf`)
  await fetch(`${origins.default}/robots.txt`)
  // Sends a reset instead of an orderly close, so the server sees a connection error in the middle
  // of the body.
  socket.resetAndDestroy()
  await fetch(`${origins.default}/robots.txt`)
  expect(requests.all.map(request => request.path)).toEqual(['/robots.txt', '/robots.txt'])
  expect(complaints).not.toHaveBeenCalled()
})

test('waiting for a request ends when it arrives, or fails with a list of those that did', async () => {
  const { origins, requests } = await startBackend()
  // Called before any request is sent. It resolves with the second match, which the `again` query
  // identifies below.
  const second = requests.waitFor('GET /robots.txt', 2)
  await fetch(`${origins.default}/robots.txt`)
  await fetch(`${origins.default}/robots.txt?again`)
  expect((await second).query.has('again')).toBe(true)
  await expect(requests.waitFor('GET /api/is_login', 1, 10)).rejects.toThrow('Seen: GET /robots.txt')
})
