import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events

/** One conversation with the browser: the browser itself, a page, a frame of another origin or a worker. */
export type ProtocolSession = Readonly<{
  /** Rejects when the browser refuses, and at once when the target or the browser is gone. */
  send<Method extends keyof Commands>(
    method: Method,
    ...params: Commands[Method]['paramsType']
  ): Promise<Commands[Method]['returnType']>
  on<Event extends keyof Events>(event: Event, listener: (...params: Events[Event]) => void): () => void
  /** Settles when the target is gone. */
  ended: Promise<void>
}>
