import { once } from 'node:events'
import { createServer } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { beforeEach, expect, test, vi } from 'vitest'
import { type DictationMessage, dictation } from '#local-backend/ai/dictation.ts'
import type { LocalBackend } from '#local-backend/server.ts'
import { sessions } from '#local-backend/sessions.ts'
import { setProxyResolver } from '#main/foundation/http/connections.ts'
import type { VoiceEvent } from '#shared/types/voice.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { captureLog } from '#tests/support/captured-log.ts'
import { startBackend } from '#tests/support/local-backend.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { VoiceRealtimeService } from './voice.ts'

const SAID = 'Scripted sample, no model: Thank them and say yes'

let backend: LocalBackend
let events: VoiceEvent[]
/** What the backend has received, in order. */
let received: DictationMessage[]
let user: string | null
let voice: VoiceRealtimeService

const openVoice = (httpDomain = backend.origins.default, connectLimitMs?: number): VoiceRealtimeService => {
  const access = {
    auth: { getSessionId: () => user },
    environment: { httpDomain, appVersion: '1.2.3', getURL: (path: string) => httpDomain + path },
    readClientId: () => 'client',
  }
  const service = new VoiceRealtimeService(event => events.push(event), access, connectLimitMs)
  afterUse(() => service.cancelAll())
  return service
}

beforeEach(async () => {
  backend = await startBackend({ messagesPerMailbox: 0 })
  events = []
  received = []
  const state = backend.store.of(dictation)
  const { script } = state
  state.script = say => {
    const answer = script(say)
    return message => {
      received.push(message)
      answer(message)
    }
  }
  user = backend.store.of(sessions).open()
  voice = openVoice()
})

const hear = (type: VoiceEvent['type'], sessionId = 'one') =>
  waitFor(`"${type}"`, () => events.find(event => event.type === type && event.sessionId === sessionId))
const typesOf = (sessionId = 'one') =>
  events.filter(event => event.sessionId === sessionId).map(({ type }) => type)
const audioReceived = () =>
  received.flatMap(message => (message.type === 'audio' ? [...Buffer.from(message.audio, 'base64')] : []))

test('sound from before the socket is open is sent first and in order, up to a limit', async () => {
  voice.start('one')
  voice.start('one')
  voice.commit('one')
  // More pieces than are kept, as views into a larger buffer.
  const said = Uint8Array.from({ length: 130 }, (_, index) => index)
  for (const index of said) voice.sendAudioChunk('one', said.subarray(index, index + 1))
  await hear('session_started')
  voice.sendAudioChunk('one', Uint8Array.of(255))
  voice.commit('one')
  await hear('finish')
  expect(audioReceived()).toEqual([...said.subarray(10), 255])
  expect(received[0]).toMatchObject({ type: 'start', context: { sessionId: 'desktop-aiwrite-one' } })
  expect(events.filter(({ type }) => type === 'transcription_complete')).toEqual([
    { sessionId: 'one', type: 'transcription_complete', text: SAID },
  ])

  voice.stop('one')
  await hear('closed')
  expect(received.at(-1)).toEqual({ type: 'stop' })
  expect(typesOf().filter(type => type !== 'transcription_delta')).toEqual([
    'opened',
    'session_started',
    'transcription_complete',
    'finish',
    'closed',
  ])
  const { headers } = backend.requests.all.findLast(({ path }) => path === '/api/voice-realtime/ws') ?? {}
  expect(headers).toMatchObject({
    'user-agent': expect.stringMatching(/^Mozilla\/5\.0 \(.* Chrome\/[\d.]+ Safari/),
    origin: backend.origins.default,
    'vx-client-id': 'client',
  })
})

test('each message of the server becomes an event for the windows, and all others are dropped', async () => {
  const other = { type: 'press', key: 'Enter' }
  const answers = [
    ['transcription_delta', { text: '' }],
    ['whisper_transcription', { text: 'Hello' }],
    ['computer', { actions: [{ type: 'insert', value: 'Hi' }, 3, other] }],
    ['computer', { actions: 'none' }],
    ['command', {}],
    ['error', { msg: 'Too loud', message: 'no' }],
    ['error', {}],
    ['finish', {}],
  ] as const
  backend.store.of(dictation).script = say => () => {
    for (const [type, data] of answers) say(type, data)
  }
  voice.start('one')
  await hear('finish')
  expect(events.slice(1).map(({ sessionId, ...event }) => event)).toEqual([
    { type: 'whisper_transcription', text: 'Hello' },
    {
      type: 'computer',
      actions: [
        { type: 'insert', value: 'Hi' },
        { type: 'unknown', raw: other },
      ],
    },
    { type: 'computer', actions: [] },
    { type: 'error', message: 'Too loud' },
    { type: 'error', message: 'voice error' },
    { type: 'finish' },
  ])
})

test('a stop before the socket is open is reported at once, and the same id can start again', async () => {
  voice.start('one')
  voice.stop('one')
  expect(typesOf()).toEqual(['closed'])
  voice.start('one')
  expect(() => voice.sendAudioChunk('one', undefined as never)).toThrow(TypeError)
  await hear('session_started')
  // The old socket closes only after the new one was opened.
  voice.stop('one')
  voice.start('one')
  await waitFor('the new session', () => typesOf().filter(type => type === 'session_started').length === 2)
  voice.sendAudioChunk('one', Uint8Array.of(1))
  voice.commit('one')
  await hear('finish')
})

test('a sign-out ends every dictation without an error, even one that is still connecting', async () => {
  process.env.VEDOVUD_NATIVE_WAF = '0'
  afterUse(() => delete process.env.VEDOVUD_NATIVE_WAF)
  voice.start('one')
  await hear('session_started')
  voice.start('two')
  voice.cancelAll()
  await Promise.all([hear('closed'), hear('closed', 'two')])
  expect(typesOf('two')).toEqual(['closed'])
})

test('a user whom the server refuses gets an error and then the end', async () => {
  const own = backend.users.own?.of(sessions).open() ?? null
  for (const [sessionId, refused] of Object.entries({ stranger: null, own })) {
    user = refused
    voice.start(sessionId)
    await hear('closed', sessionId)
    expect(typesOf(sessionId)).toEqual(['error', 'closed'])
  }
})

test.each(['server', 'proxy'])('a user who speaks to a %s that does not answer gets an error', async kind => {
  const silent = createServer(() => undefined)
    .on('upgrade', () => undefined)
    .on('connect', (_request, client) => afterUse(() => client.destroy()))
  await once(silent.listen(0, '127.0.0.1'), 'listening')
  afterUse(() => silent.close())
  const address = `127.0.0.1:${(silent.address() as AddressInfo).port}`
  if (kind === 'proxy') setProxyResolver(async () => `PROXY ${address}`)
  afterUse(() => setProxyResolver(async () => 'DIRECT'))
  openVoice(`http://${address}`, 50).start('one')
  await hear('closed')
  expect(typesOf()).toEqual(['error', 'closed'])
})

test('an open dictation sends a ping every 15 s', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  afterUse(() => void vi.useRealTimers())
  voice.start('one')
  await waitFor('the start', () => received.length === 1)
  vi.advanceTimersByTime(30_000)
  await waitFor('two pings', () => received.length === 3)
  voice.stop('one')
  await hear('closed')
  vi.advanceTimersByTime(30_000)
  expect(received.map(({ type }) => type)).toEqual(['start', 'ping', 'ping', 'stop'])
})

test('the socket uses a proxy, even one that the network has had only since the start', async () => {
  const asked: string[] = []
  const proxy = createServer().on('connect', ({ url }, client) => {
    asked.push(url ?? '')
    const target = connect(backend.port, '127.0.0.1', () => {
      client.write('HTTP/1.1 200 Connection established\r\n\r\n')
      client.pipe(target).pipe(client)
    })
    for (const socket of [client, target]) socket.on('error', () => socket.destroy())
  })
  await once(proxy.listen(0, '127.0.0.1'), 'listening')
  afterUse(() => proxy.close())
  const readLog = captureLog()
  const proxied = openVoice()
  await waitFor('the way to be known', async () => (await readLog()).includes('via_proxy:no'))
  setProxyResolver(async () => `PROXY 127.0.0.1:${(proxy.address() as AddressInfo).port}`)
  afterUse(() => setProxyResolver(async () => 'DIRECT'))
  proxied.start('one')
  await hear('session_started')
  expect(asked).toEqual([`127.0.0.1:${backend.port}`])
})
