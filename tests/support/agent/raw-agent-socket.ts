import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { WebSocket } from 'ws'
import { afterUse } from '../after-use.ts'
import { waitFor } from '../wait-for.ts'

type Frame = Readonly<{ type: string; payload: Readonly<Record<string, unknown>> }>
type TranscriptEvent = Readonly<{
  type: string
  message_id: string
  role?: string
  client_message_id?: string
  delta?: string
  field_name?: string
  field_value?: unknown
  tool_call?: Readonly<{ id: string; function: Readonly<{ name: string; arguments: string }> }>
  message?: Readonly<{ role: string; content: unknown; message_type?: string; session_state?: object }>
}>

const SOCKET_PATH = '/ws/strovane_sandbox/v1'

/** Talks to the scripted agent without the application's own client. */
export class RawAgentSocket {
  readonly frames: Frame[] = []
  readonly #socket: WebSocket
  readonly #failure = Promise.withResolvers<string>()

  constructor(origin: string, sessionId: string, moreHeaders: Readonly<Record<string, string>> = {}) {
    const headers = { cookie: `session_id=${sessionId}`, ...moreHeaders }
    this.#socket = new WebSocket(origin.replace('http:', 'ws:') + SOCKET_PATH, { headers })
    this.#socket.on('message', data => this.frames.push(JSON.parse(String(data))))
    this.#socket.on('error', error => this.#failure.resolve(error.message))
    afterUse(() => this.#socket.terminate())
  }

  /** Resolves with the reason why the connection did not open. */
  failure(): Promise<string> {
    return this.#failure.promise
  }

  /** Resolves with the close code. */
  async closed(): Promise<number> {
    const [code] = await once(this.#socket, 'close')
    return code
  }

  send(type: string, payload: object = {}): void {
    this.#socket.send(JSON.stringify({ type, payload }))
  }

  async attach(payload: object): Promise<void> {
    await once(this.#socket, 'open')
    this.send('sys.attach', { tab_id: randomUUID(), version: '1', intent: 'user_action', ...payload })
  }

  /** Sends a prompt and returns its id. */
  ask(text: string, more: object = {}): string {
    const askId = randomUUID()
    this.send('qev.ask', { ask_id: askId, parts: [{ type: 'text', text }], ...more })
    return askId
  }

  /** Resolves with the first frame that has these fields, also if it has already arrived. */
  next(type: string, fields: Readonly<Record<string, unknown>> = {}): Promise<Frame['payload']> {
    const isMeant = ({ payload, ...frame }: Frame) =>
      frame.type === type && Object.entries(fields).every(([name, value]) => payload[name] === value)
    return waitFor(`a frame ${type}`, () => this.frames.find(isMeant)?.payload)
  }

  /** The events of the transcript so far, in order. */
  get events(): TranscriptEvent[] {
    return this.frames
      .filter(({ type }) => type === 'oc.event')
      .map(({ payload }) => payload.event as TranscriptEvent)
  }
}

/** Returns the agent's answers, as an application puts them together from the events of consecutive connections. */
export const foldAnswers = (sockets: readonly Pick<RawAgentSocket, 'events'>[]): string[] => {
  const answers = new Map<string, string>()
  for (const { type, message_id: id, delta, field_value: value } of sockets.flatMap(({ events }) => events)) {
    if (type === 'message_field') answers.set(id, String(value))
    if (type === 'message_field_delta') answers.set(id, (answers.get(id) ?? '') + delta)
  }
  return [...answers.values()]
}
