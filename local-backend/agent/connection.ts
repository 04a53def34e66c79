import type { WebSocket } from 'ws'
import type { AgentWireEvent } from './event-log.ts'

/** Well below the time after which an application takes a silent connection for a dead one. */
const PING_INTERVAL_MS = 20_000

/** One application that watches a conversation. */
export class AgentConnection {
  readonly #socket: WebSocket
  readonly #isSilent: () => boolean
  /** Where the application has found this backend. */
  readonly origin: string

  constructor(socket: WebSocket, origin: string, isSilent: () => boolean) {
    this.#socket = socket
    this.origin = origin
    this.#isSilent = isSilent
    const timer = setInterval(() => this.send('sys.ping'), PING_INTERVAL_MS).unref()
    socket.once('close', () => clearInterval(timer))
    socket.on('ping', data => {
      if (!isSilent()) socket.pong(data)
    })
  }

  get isOpen(): boolean {
    return this.#socket.readyState === this.#socket.OPEN
  }

  send(type: string, payload: object = {}): void {
    if (this.isOpen && !this.#isSilent()) this.#socket.send(JSON.stringify({ type, payload }))
  }

  /** What belongs to the transcript travels in an envelope; whatever else happens is a frame of its own. */
  sendEvent(
    event: AgentWireEvent,
    place: Readonly<{ cursor?: string; ask_id?: string; replay?: true }>,
  ): void {
    const { type, ...payload } = event
    if (/^(sys|qev)\./.test(type)) this.send(type, payload)
    else this.send('oc.event', { event, ...place })
  }

  close(code = 1000, reason = ''): void {
    this.#socket.close(code, reason)
  }

  /** Without a goodbye, as when a cable is pulled. */
  cut(): void {
    this.#socket.terminate()
  }
}
