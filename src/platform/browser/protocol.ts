import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events

/** One conversation with the browser: the browser itself, a page, a frame of another origin or a worker. */
export type ProtocolSession = Readonly<{
  /** Rejects with a `ProtocolError` when the browser refuses, and at once when the target or the browser is gone. */
  send<Method extends keyof Commands>(
    method: Method,
    ...params: Commands[Method]['paramsType']
  ): Promise<Commands[Method]['returnType']>
  on<Event extends keyof Events>(event: Event, listener: (...params: Events[Event]) => void): () => void
  /** The conversation that `Target.attachedToTarget` has just announced on this one. */
  attached(sessionId: string): ProtocolSession
  /** Resolves when the target is gone. */
  ended: Promise<void>
}>

export type ProtocolErrorCode = 'refused' | 'gone'

export class ProtocolError extends Error {
  readonly code: ProtocolErrorCode

  constructor(code: ProtocolErrorCode, message: string) {
    super(message)
    this.name = 'ProtocolError'
    this.code = code
  }
}
