// Joins the calls of the pages to their handlers. A namespace's handlers are a file beside this one, typed with
// `satisfies HandlersOf<'window'>`; a large namespace is several files with `satisfies Partial<HandlersOf<'mail'>>`.

import type { PageCallHandler, PlatformWindow } from '#platform/window-types.ts'
import { type AnswerOf, type ArgumentsOf, channelOf, type OperationName } from '#shared/bridge/table.ts'
import type { BridgeTables } from '#shared/bridge/tables.ts'
import type { Log } from '#shared/types/log.ts'

/** Gets the calling window, then the arguments that the page gave. */
type Handler<Operation> = (
  window: PlatformWindow,
  ...args: ArgumentsOf<Operation>
) => AnswerOf<Operation> | Promise<AnswerOf<Operation>>

export type HandlersOf<Namespace extends keyof BridgeTables> = {
  readonly [Name in OperationName<BridgeTables[Namespace]>]: Handler<BridgeTables[Namespace][Name]>
}

/** One handler for every operation of every namespace. */
export type BridgeHandlers = { readonly [Namespace in keyof BridgeTables]: HandlersOf<Namespace> }

export const answerPageCalls = (handlers: BridgeHandlers, log: Log): PageCallHandler => {
  const handlersByChannel = new Map<string, (window: PlatformWindow, ...args: unknown[]) => unknown>()
  for (const [namespace, operations] of Object.entries(handlers)) {
    for (const [name, handler] of Object.entries(operations)) {
      handlersByChannel.set(channelOf(namespace, name), handler)
    }
  }
  return {
    call(window, channel, args) {
      const handler = handlersByChannel.get(channel)
      if (!handler) throw new Error(`No handler for ${channel}`)
      return handler(window, ...args)
    },
    send(_window, channel) {
      log.warn(`[Bridge] No receiver for message channel:${channel}`)
    },
  }
}
