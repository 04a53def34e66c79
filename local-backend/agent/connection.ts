import type { WebSocket } from 'ws'
import type { AgentWireEvent } from './event-log.ts'

/** Much shorter than the time after which an application gives up a silent connection. */
const PING_INTERVAL_MS = 20_000

/** The connection of one application to a conversation. */
export class AgentConnection {
  readonly #socket: WebSocket
  readonly #isSilent: () => boolean
  /** The origin at which the application has reached this backend. */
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

  /** Sends events of the transcript in an envelope, and all others as frames of their own. */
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

  /** Breaks the connection without a close frame, as a pulled cable does. */
  cut(): void {
    this.#socket.terminate()
  }
}
