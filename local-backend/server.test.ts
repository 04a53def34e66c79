import { once } from 'node:events'
import { connect } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { startBackend } from '#tests/support/local-backend.ts'
import { sessions } from './sessions.ts'

const cookieOf = (sessionId: string) => ({ headers: { cookie: `theme=dark; session_id=${sessionId}` } })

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
  expect(requests.to('GET /robots.txt').map(request => request.loginEndpoint)).toEqual([
    'default',
    'enterprise',
  ])
})

test('a session is known until it ends, also to a server that started later', async () => {
  const first = await startBackend()
  const session = first.store.of(sessions).open()
  const isLoggedIn = async (origin: string) => {
    const answer = await fetch(`${origin}/api/is_login`, cookieOf(session))
    return ((await answer.json()) as { data: { is_login: boolean } }).data.is_login
  }
  const second = await startBackend()
  expect(await isLoggedIn(second.origins.default)).toBe(true)
  first.store.of(sessions).end(session)
  expect(await isLoggedIn(first.origins.default)).toBe(false)
})

test('64 KB of headers arrive whole', async () => {
  const { origins, requests } = await startBackend()
  const long = 'x'.repeat(64 * 1024)
  const answer = await fetch(`${origins.default}/robots.txt`, { headers: { 'x-long': long } })
  expect(answer.status).toBe(200)
  expect(requests.all[0]?.headers['x-long']).toBe(long)
})

test('faults happen in their order, then the server is itself again', async () => {
  const { origins, requests, faults } = await startBackend()
  const ask = () => fetch(`${origins.default}/robots.txt`).then(answer => answer.status)
  faults.plan('GET /robots.txt', { answer: { status: 503, headers: { 'retry-after': '2' } } }, 2)
  faults.plan('GET /robots.txt', { drop: 'before-effect' })
  const withdraw = faults.plan('GET /robots.txt', { answer: { status: 500 } })
  withdraw()
  expect([await ask(), await ask()]).toEqual([503, 503])
  await expect(ask()).rejects.toThrow('fetch failed')
  expect(await ask()).toBe(200)
  expect(requests.to('GET /robots.txt')).toHaveLength(4)
})

test('a body can fall silent in its middle while the connection stays open', async () => {
  const { origins, faults } = await startBackend()
  faults.plan('GET /robots.txt', { silentAfterBytes: 5 })
  const { body } = await fetch(`${origins.default}/robots.txt`)
  const reader = body?.getReader()
  expect(new TextDecoder().decode((await reader?.read())?.value)).toBe('User-')
  expect(await Promise.race([reader?.read(), pause(200, 'silence')])).toBe('silence')
  await reader?.cancel()
})

test('a streamed answer arrives piece by piece, and its source ends when the client leaves', async () => {
  const { origins, faults } = await startBackend()
  const ended = Promise.withResolvers<string>()
  async function* ticks() {
    try {
      for (;;) yield 'tick\n'
    } finally {
      ended.resolve('ended')
    }
  }
  faults.plan('GET /robots.txt', { answer: { status: 200, body: ticks() } })
  const answer = await fetch(`${origins.default}/robots.txt`)
  for await (const piece of answer.body ?? []) {
    expect(new TextDecoder().decode(piece)).toContain('tick')
    break
  }
  expect(await ended.promise).toBe('ended')
})

test('an upload that breaks off troubles nobody', async () => {
  const { origins, port, requests } = await startBackend()
  using complaints = vi.spyOn(console, 'error')
  const socket = connect(port, '127.0.0.1')
  await once(socket, 'connect')
  socket.write('POST /api/tracking/ HTTP/1.1\r\nHost: x\r\nContent-Length: 1000\r\n\r\nhalf')
  await fetch(`${origins.default}/robots.txt`)
  socket.resetAndDestroy()
  await fetch(`${origins.default}/robots.txt`)
  expect(requests.all.map(request => request.path)).toEqual(['/robots.txt', '/robots.txt'])
  expect(complaints).not.toHaveBeenCalled()
})

test('waiting for a request ends with it, or says what came instead', async () => {
  const { origins, requests } = await startBackend()
  const second = requests.waitFor('GET /robots.txt', 2)
  await fetch(`${origins.default}/robots.txt`)
  await fetch(`${origins.default}/robots.txt?again`)
  expect((await second).query.has('again')).toBe(true)
  await expect(requests.waitFor('GET /api/is_login', 1, 10)).rejects.toThrow('Seen: GET /robots.txt')
})
