/*
 * Turns the bridge's tables into the frozen object through which the UI reaches the main process.
 * Operations go out through `host.call` with copied arguments. Pushes come in through one
 * `host.listen` and are handed out by channel from a shared map of subscriptions, which also
 * serves the requests that are answered here without the UI.
 */
import type { PageHost } from '#shared/bridge/page-host.ts'
import { type PageRequests, sendMessage } from '#shared/bridge/page-messages.ts'
import { channelOf, type NamespaceTable } from '#shared/bridge/table.ts'
import { bridgeTables } from '#shared/bridge/tables.ts'
import type { StartValues, VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { copyArgument } from './copy-argument.ts'
import { createQuitDrafts } from './quit-drafts.ts'
import { readStartData } from './start-data.ts'

type Listener = (payload: unknown) => void

/** Builds the page's side of every namespace from the bridge's tables. */
export const createPageApi = (host: PageHost): VedovudBridge => {
  const subscriptions = new Map<string, Set<Readonly<{ listener: Listener }>>>()

  const invoke =
    (channel: string) =>
    (...args: unknown[]) =>
      host.call(channel, args.map(copyArgument))

  const subscribe = (channel: string) => (listener: Listener) => {
    // A new object for each call lets the same function subscribe twice, and ending one
    // subscription leaves the other.
    const subscription = { listener }
    const others = subscriptions.get(channel) ?? new Set()
    subscriptions.set(channel, others.add(subscription))
    return () => {
      others.delete(subscription)
    }
  }

  const subscribeToLatest = (channel: string) => (listener: Listener) => {
    // Subscribes before asking, so that the repeated event finds its listener.
    const end = subscribe(channel)(listener)
    sendMessage(host, 'latestEventWanted', channel)
    return end
  }

  // Answers requests of the main process that the UI never sees.
  const answer = <Name extends keyof PageRequests>(
    name: Name,
    listener: (payload: PageRequests[Name]) => unknown,
  ) => subscribe(name)(listener as Listener)
  const quitDrafts = createQuitDrafts((...answer) => sendMessage(host, 'appQuitDraftFlushDone', ...answer))
  answer('appQuitDraftFlushRequest', quitDrafts.flush)
  answer('perfPing', sequence => sendMessage(host, 'perfPong', sequence))

  const { platform, hasSystemFrame, theme, accent, readyValues } = host.startValues as StartValues
  let latestValues: Readonly<Record<string, Readonly<Record<string, unknown>>>> = readyValues ?? {}
  // A push replaces the whole record, so a value that it lacks reads as undefined afterwards.
  answer('readyValues', values => {
    latestValues = values
  })

  host.listen((channel, payload) => {
    // Goes through a copy of the set, so a listener that subscribes or ends a subscription
    // meanwhile does not change who gets this push.
    for (const { listener } of [...(subscriptions.get(channel) ?? [])]) {
      try {
        listener(payload)
      } catch (error) {
        // Thrown later, so that the page's own error handling sees it and the next listener still gets its push.
        queueMicrotask(() => {
          throw error
        })
      }
    }
  })

  const namespaces = Object.entries(bridgeTables).map(([namespace, table]) => {
    const members = Object.entries<NamespaceTable[string]>(table).map(([name, entry]) => {
      // Looks the value up at each call, so the UI sees later pushes although the namespace is
      // frozen.
      if (entry.kind === 'readyValue') return [name, () => latestValues[namespace]?.[name]]
      const channel = channelOf(namespace, name)
      if (entry.kind === 'operation') return [name, invoke(channel)]
      return [name, entry.repeatsLatest ? subscribeToLatest(channel) : subscribe(channel)]
    })
    return [namespace, Object.freeze(Object.fromEntries(members))]
  })
  const api = Object.fromEntries(namespaces)
  // `app` is built anew because the frozen one cannot take another member. The start data comes
  // last and wins over equal names.
  return Object.freeze({
    ...api,
    app: Object.freeze({ ...api.app, registerQuitDraftFlush: quitDrafts.register }),
    platform,
    hasSystemFrame,
    theme,
    accent,
    ...readStartData(host.startValues),
  })
}
