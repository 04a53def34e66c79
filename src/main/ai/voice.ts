// Dictation: sends the sound from a window's microphone to the backend, and the resulting text to the windows.

import { randomUUID } from 'node:crypto'
import type { Agent } from 'node:http'
import type { WebSocket } from 'ws'
import type { EnvProvider } from '#main/foundation/env-provider.ts'
import { nativeWaf } from '#main/foundation/gateway-pass.ts'
import type { TokenProvider } from '#main/foundation/http/client-options.ts'
import { socketHeaders } from '#main/foundation/http/headers.ts'
import { sendRequest } from '#main/foundation/http/transport.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { resolveSystemProxyAgent } from '#main/foundation/system-proxy.ts'
import { appFacts } from '#platform/process/app-facts.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { VoiceEvent, VoiceMessage } from '#shared/types/voice.ts'
import { describeStart, readVoiceMessage } from './voice-messages.ts'

export type VoiceAccess = Readonly<{
  auth: TokenProvider
  environment: Pick<EnvProvider, 'httpDomain' | 'appVersion' | 'getURL'>
  readClientId: () => string
}>

type ClientMessage = Readonly<{ type: string; [field: string]: unknown }>
type Headers = Readonly<Record<string, string>>
/** The time before there is a socket, while the gateway has to admit it. The sound waits in base64. */
type Admission = Readonly<{ abort: AbortController; audio: string[] }>
type Session = {
  readonly socket: WebSocket
  /** The sound that waits until the service is ready. */
  readonly audio: string[]
  isReady: boolean
  pings?: NodeJS.Timeout
}

const PING_INTERVAL_MS = 15_000
/** About ten seconds of speech. */
const MAX_HELD_CHUNKS = 120
/** Without a socket by then the dictation fails, before the beginning of what the user says is lost. */
const CONNECT_LIMIT_MS = 10_000
const TAG = '[Voice]'
const BROWSER_PLATFORMS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'Macintosh; Intel Mac OS X 10_15_7',
  win32: 'Windows NT 10.0; Win64; x64',
}

const log = getLogger('main')

export class VoiceRealtimeService {
  readonly #push: (event: VoiceEvent) => void
  readonly #access: VoiceAccess
  readonly #connectLimitMs: number
  readonly #admissions = new Map<string, Admission>()
  readonly #sessions = new Map<string, Session>()
  #proxy: Agent | undefined

  constructor(
    push: (event: VoiceEvent) => void,
    access: VoiceAccess,
    connectLimitMs: number = CONNECT_LIMIT_MS,
  ) {
    this.#push = push
    this.#access = access
    this.#connectLimitMs = connectLimitMs
    void this.#findProxy()
  }

  /** The caller chooses the id. */
  start(sessionId: string): void {
    if (this.#sessions.has(sessionId) || this.#admissions.has(sessionId))
      log.warn(`${TAG} session already open`, { session: sessionId })
    else void this.#admit(sessionId, this.#buildHeaders())
  }

  sendAudioChunk(sessionId: string, pcm: Uint8Array): void {
    // Converted before any wait, so that an invalid argument fails for its caller and not for the whole application.
    this.#sendAudio(sessionId, Buffer.from(pcm.buffer, pcm.byteOffset, pcm.byteLength).toString('base64'))
  }

  #sendAudio(sessionId: string, audio: string): void {
    const admission = this.#admissions.get(sessionId)
    if (admission) {
      hold(admission.audio, audio)
      return
    }
    const session = this.#sessions.get(sessionId)
    if (!session) return
    if (session.isReady && isOpen(session)) send(session, { type: 'audio', audio })
    else hold(session.audio, audio)
  }

  /** Called when the user has finished speaking. */
  commit(sessionId: string): void {
    const session = this.#sessions.get(sessionId)
    if (session && isOpen(session)) send(session, { type: 'commit' })
  }

  stop(sessionId: string): void {
    const admission = this.#admissions.get(sessionId)
    if (admission) {
      this.#admissions.delete(sessionId)
      admission.abort.abort()
      this.#push({ sessionId, type: 'closed' })
    }
    const session = this.#sessions.get(sessionId)
    if (!session) return
    if (isOpen(session)) send(session, { type: 'stop' })
    this.#tearDown(sessionId, session)
  }

  cancelAll(): void {
    for (const sessionId of [...this.#admissions.keys(), ...this.#sessions.keys()]) this.stop(sessionId)
  }

  async #findProxy(): Promise<void> {
    const { httpDomain } = this.#access.environment
    const { agent } = await resolveSystemProxyAgent(httpDomain, log, TAG, 'voice_realtime')
    this.#proxy = agent
  }

  #buildHeaders(): Headers {
    const { auth, environment, readClientId } = this.#access
    const userSession = auth.getSessionId()
    if (!userSession) log.warn(`${TAG} no session_id available — WS will fail auth`)
    return {
      ...socketHeaders({
        clientId: readClientId(),
        requestId: randomUUID(),
        timestampS: Math.floor(Date.now() / 1000),
      }),
      // The gateway refuses sockets that do not look like those of a browser.
      'User-Agent': browserUserAgent(),
      Origin: environment.httpDomain,
      ...(userSession && { Cookie: `session_id=${userSession}` }),
    }
  }

  async #admit(sessionId: string, headers: Headers): Promise<void> {
    const admission: Admission = { abort: new AbortController(), audio: [] }
    this.#admissions.set(sessionId, admission)
    const { signal } = admission.abort
    const needsPass = process.env.VEDOVUD_NATIVE_WAF !== '0'
    const preparation = needsPass
      ? nativeWaf.prepare(this.#address(), { headers, signal }, sendRequest)
      : Promise.resolve({ headers })
    const [admitted, { WebSocket }] = await Promise.all([
      // Fails only after `stop`, which informs the windows itself.
      preparation.catch(() => undefined),
      import('ws'),
      // The network may have changed since the last dictation.
      this.#findProxy(),
    ])
    if (this.#admissions.get(sessionId) !== admission) return
    this.#admissions.delete(sessionId)
    if (!admitted) return
    const options = { headers: admitted.headers, agent: this.#proxy }
    this.#open(sessionId, url => endUnlessOpen(new WebSocket(url, options), this.#connectLimitMs))
    for (const audio of admission.audio) this.#sendAudio(sessionId, audio)
  }

  #address(): string {
    return this.#access.environment.getURL('/api/voice-realtime/ws')
  }

  #open(sessionId: string, connect: (url: string) => WebSocket): void {
    const url = this.#address().replace(/^http/, 'ws')
    log.info(`${TAG} start`, { session: sessionId, url })
    try {
      const socket = connect(url)
      const session: Session = { socket, audio: [], isReady: false }
      this.#sessions.set(sessionId, session)
      this.#follow(sessionId, session)
    } catch (error) {
      log.error(`${TAG} no socket`, { session: sessionId }, error)
      this.#push({ sessionId, type: 'error', message: messageOf(error) })
    }
  }

  #follow(sessionId: string, session: Session): void {
    const { socket } = session
    const push = (message: VoiceMessage) => this.#push({ ...message, sessionId })
    socket.on('open', () => {
      log.info(`${TAG} open`, { session: sessionId })
      push({ type: 'opened' })
      send(session, describeStart(sessionId, this.#access.environment.appVersion))
      session.isReady = true
      for (const audio of session.audio.splice(0)) send(session, { type: 'audio', audio })
      const ping = () => send(session, { type: 'ping', data: { timestamp: Date.now() } })
      session.pings = setInterval(ping, PING_INTERVAL_MS).unref()
    })
    socket.on('message', data => {
      const message = parseMessage(String(data))
      if (message) push(message)
    })
    socket.on('error', error => {
      log.error(`${TAG} socket failed`, { session: sessionId }, error)
      // Closing a socket that is not open yet also causes an error, which nobody needs to see.
      if (this.#sessions.get(sessionId) === session)
        push({ type: 'error', message: error.message || 'WebSocket error' })
    })
    socket.on('close', (code, reason) => {
      log.info(`${TAG} closed`, { session: sessionId, code, reason: String(reason) || '-' })
      this.#tearDown(sessionId, session)
      push({ type: 'closed' })
    })
  }

  #tearDown(sessionId: string, session: Session): void {
    clearInterval(session.pings)
    session.socket.close()
    // After a stop, the same id may belong to a new session.
    if (this.#sessions.get(sessionId) !== session) return
    this.#sessions.delete(sessionId)
    void this.#findProxy()
  }
}

/** Closes a socket that does not open in time. The library's own limit starts only after a proxy has answered. */
const endUnlessOpen = (socket: WebSocket, limitMs: number): WebSocket => {
  const timer = setTimeout(() => socket.terminate(), limitMs).unref()
  for (const event of ['open', 'close']) socket.once(event, () => clearTimeout(timer))
  return socket
}

const isOpen = ({ socket }: Session): boolean => socket.readyState === socket.OPEN

const send = ({ socket }: Session, message: ClientMessage): void =>
  socket.send(JSON.stringify(message), error => {
    if (error) log.warn(`${TAG} not sent`, { type: message.type, reason: error.message })
  })

/** Keeps only the latest sound if too much has to wait. */
const hold = (held: string[], chunk: string): void => {
  held.push(chunk)
  if (held.length > MAX_HELD_CHUNKS) held.shift()
}

const parseMessage = (text: string): VoiceMessage | undefined => {
  try {
    return readVoiceMessage(JSON.parse(text))
  } catch {
    log.warn(`${TAG} message is no JSON`, { length: text.length })
    return undefined
  }
}

const browserUserAgent = (): string => {
  const platform = BROWSER_PLATFORMS[process.platform] ?? 'X11; Linux x86_64'
  const version = appFacts.browserVersion || '120.0.0.0'
  return `Mozilla/5.0 (${platform}) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/${version} Safari/537.36`
}
