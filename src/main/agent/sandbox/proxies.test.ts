import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createServer as createHttpServer, type IncomingMessage } from 'node:http'
import { createServer as createHttpsServer } from 'node:https'
import { type AddressInfo, connect, createServer, type Server, type Socket } from 'node:net'
import type { Duplex } from 'node:stream'
import { createServer as createTlsServer, getCACertificates, setDefaultCACertificates } from 'node:tls'
import { beforeEach, expect, test, vi } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { sessions } from '#local-backend/sessions.ts'
import { setProxyResolver } from '#main/foundation/http/connections.ts'
import { setTracker } from '#main/foundation/tracking/facade.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { startBackend } from '#tests/support/local-backend.ts'
import { createCertificates } from '#tests/support/mail-servers/certificates.ts'
import { openRelay, type Relay } from '#tests/support/relay.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { QevSession } from './session.ts'

let relay: Relay
/** The port that every proxy connects to, whatever name was requested. */
let targetPort: number
let attach: (httpDomain: string) => Promise<void>
/** The names that the proxies had to resolve. */
let asked: string[]
let outcomes: unknown[]

beforeEach(async () => {
  const backend = await startBackend({ messagesPerMailbox: 0 })
  relay = await openRelay(backend)
  targetPort = relay.port
  const { projects } = backend.store.of(scriptedAgent)
  const { id: projectId } = projects.create({ type: 'vedovud_agent', name: 'Test', sessionState: {} })
  const sessionId = backend.store.of(sessions).open()
  attach = httpDomain => {
    const auth = { getSessionId: () => sessionId }
    const session = new QevSession({ auth, environment: { httpDomain }, clientId: 'client', onFrame() {} })
    afterUse(() => session.close())
    return session.connectAndAttach({ projectId })
  }
  asked = []
  outcomes = []
  setTracker({ track: (_, properties) => void outcomes.push(properties?.proxy_status) })
  afterUse(() => setTracker(undefined))
})

const listen = async (server: Server): Promise<number> => {
  const clients = new Set<Socket>()
  server.on('connection', client => clients.add(client))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  afterUse(() => {
    for (const client of clients) client.destroy()
    server.close()
  })
  return (server.address() as AddressInfo).port
}

const lead = (client: Duplex, greeting: string | Buffer, port = targetPort): void => {
  const target = connect(port, '127.0.0.1', () => {
    client.write(greeting)
    client.pipe(target).pipe(client)
  })
  for (const socket of [client, target]) socket.on('error', () => socket.destroy())
}

const answerConnect = ({ url = '' }: IncomingMessage, client: Duplex): void => {
  asked.push(url)
  lead(client, 'HTTP/1.1 200 Connection established\r\n\r\n')
}

const answerSocks = async (client: Socket): Promise<void> => {
  const [greeting] = await once(client, 'data')
  if (greeting[0] === 4) {
    const [, host] = greeting.toString('latin1', 8).split('\0')
    asked.push(`${host}:${greeting.readUInt16BE(2)}`)
    lead(client, Buffer.from([0, 0x5a, 0, 0, 0, 0, 0, 0]))
    return
  }
  client.write(Buffer.from([5, 0]))
  const [request] = await once(client, 'data')
  const isName = request[3] === 3
  const host = isName ? request.toString('latin1', 5, 5 + request[4]) : 'an address'
  asked.push(`${host}:${request.readUInt16BE(request.length - 2)}`)
  lead(client, Buffer.from([5, 0, 0, 1, 0, 0, 0, 0, 0, 0]))
}

test('an encrypted connection works through each kind of proxy, which resolves the name itself', async () => {
  const { authority, certificate, key } = createCertificates(temporaryFolder())
  const trusted = getCACertificates('default')
  setDefaultCACertificates([...trusted, readFileSync(authority, 'utf8')])
  afterUse(() => setDefaultCACertificates(trusted))
  const tls = { cert: readFileSync(certificate), key: readFileSync(key) }
  targetPort = await listen(createTlsServer(tls, client => lead(client, '', relay.port)))
  const socksPort = await listen(createServer(client => void answerSocks(client)))
  const answers = [
    `PROXY 127.0.0.1:${await listen(createHttpServer().on('connect', answerConnect))}`,
    `HTTPS localhost:${await listen(createHttpsServer(tls).on('connect', answerConnect))}`,
    `SOCKS5 127.0.0.1:${socksPort}`,
    `SOCKS4 127.0.0.1:${socksPort}`,
  ]
  for (const answer of answers) {
    setProxyResolver(async () => answer)
    await attach('https://localhost:4870')
  }
  expect(asked).toEqual(Array(4).fill('localhost:4870'))
  expect(outcomes).toEqual(Array(4).fill('proxy'))
})

test('a proxy that requires a password is reported as the reason', async () => {
  const refuse = (_: IncomingMessage, client: Duplex) =>
    client.end('HTTP/1.1 407 Proxy Authentication Required\r\nProxy-Authenticate: Basic\r\n\r\n')
  const port = await listen(createHttpServer().on('connect', refuse))
  setProxyResolver(async () => `PROXY 127.0.0.1:${port}`)
  await expect(attach('http://backend.example')).rejects.toMatchObject({ reason: 'proxy_auth' })
})

test('a proxy look-up that hangs leads to a direct connection', async () => {
  setProxyResolver(() => new Promise(() => {}))
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  afterUse(() => void vi.useRealTimers())
  const attached = attach(relay.origin)
  await vi.advanceTimersByTimeAsync(5000)
  await attached
  expect(outcomes.at(-1)).toBe('resolve_failed')
})
