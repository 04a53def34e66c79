// Passes the calls of the pages to their handlers. The handlers of a namespace are a file in this folder, typed with
// `satisfies HandlersOf<'window'>`. A large namespace has several files with `satisfies Partial<HandlersOf<'mail'>>`.
// `makeHandlers` also gives each handler the name of its operation, for the log.

import { estimatePayloadBytes, recordBoundary } from '#main/foundation/boundary-stats.ts'
import type { PageCallHandler, PlatformWindow } from '#platform/window-types.ts'
import type { PageMessages } from '#shared/bridge/page-messages.ts'
import { type AnswerOf, type ArgumentsOf, channelOf, type OperationName } from '#shared/bridge/table.ts'
import type { BridgeTables } from '#shared/bridge/tables.ts'
import type { Log } from '#shared/types/log.ts'

/** Gets the calling window, and then the arguments from the page. */
type Handler<Operation> = (
  window: PlatformWindow,
  ...args: ArgumentsOf<Operation>
) => AnswerOf<Operation> | Promise<AnswerOf<Operation>>

type Listener = (window: PlatformWindow, ...args: unknown[]) => unknown

export type HandlersOf<Namespace extends keyof BridgeTables> = {
  readonly [Name in OperationName<BridgeTables[Namespace]>]: Handler<BridgeTables[Namespace][Name]>
}

/** One handler for every operation of every namespace. */
export type BridgeHandlers = { readonly [Namespace in keyof BridgeTables]: HandlersOf<Namespace> }

/** Receivers for messages that pages send without waiting for an answer. A message that is not needed has none. */
export type MessageReceivers = Readonly<Partial<Record<keyof PageMessages, Listener>>>

export const answerPageCalls = (
  handlers: Partial<BridgeHandlers>,
  receivers: MessageReceivers,
  log: Log,
): PageCallHandler => {
  const listeners = new Map<string, Listener>()
  const handle = (channel: string, listener: Listener) =>
    listeners.set(channel, withTiming(channel, listener))

  for (const [namespace, operations] of Object.entries(handlers)) {
    for (const [name, handler] of Object.entries(operations)) handle(channelOf(namespace, name), handler)
  }
  log.info('[Bridge] Handlers registered', { countHandlers: listeners.size })

  const receiverOf = new Map(Object.entries(receivers))
  return {
    call(window, channel, args) {
      const listener = listeners.get(channel)
      if (!listener) throw new Error(`No handler for ${channel}`)
      return listener(window, ...args)
    },
    send: (window, channel, args) => void receiverOf.get(channel)?.(window, ...args),
  }
}

export const withTiming =
  <Arguments extends readonly unknown[], Answer>(
    channel: string,
    listener: (...args: Arguments) => Answer | Promise<Answer>,
  ) =>
  async (...args: Arguments): Promise<Answer> => {
    const start = performance.now()
    let payloadBytes = 0
    try {
      const answer = await listener(...args)
      payloadBytes = estimatePayloadBytes(answer)
      return answer
    } finally {
      recordBoundary('ipc', channel, performance.now() - start, payloadBytes)
    }
  }
