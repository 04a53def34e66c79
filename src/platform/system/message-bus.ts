// Connects to the message buses through which a Linux desktop offers its services. Without a bus all its services are
// missing: calls reject, and signals never arrive.

import {
  type MessageBus as Connection,
  DBusError,
  Message,
  sessionBus,
  systemBus,
  Variant,
} from '@jellybrick/dbus-next'
import { answerCalls, type BusObject, type BusValues } from './bus-object.ts'

export type BusService = Readonly<{
  destination: string
  path: string
  interface: string
  timeoutMs?: number
}>

export type BusCall = BusService & Readonly<{ member: string; signature?: string; body?: readonly unknown[] }>

export type BusSignal = Readonly<{ interface: string; member: string; path?: string }>

export type MessageBus = Readonly<{
  /**
   * Calls a service and returns the values of its answer. Rejects when the service is missing, refuses or does not
   * answer.
   */
  call(call: BusCall): Promise<readonly unknown[]>
  getProperty(service: BusService, name: string): Promise<unknown>
  /** Listens to a signal until `until` is aborted. Returns whether the signal can arrive at all. */
  onSignal(
    signal: BusSignal,
    listener: (...values: readonly unknown[]) => void,
    until?: AbortSignal,
  ): Promise<boolean>
  /** Answers the calls of other programs until `until` is aborted. */
  offer(object: BusObject, until: AbortSignal): Promise<void>
  /** Sends a signal to all programs that listen. */
  sendSignal(signal: Required<BusSignal>, values?: BusValues): Promise<void>
  /** Reads the name of this connection, to which others reply, such as ":1.42". */
  readOwnName(): Promise<string>
  close(): void
}>

const DEFAULT_TIMEOUT_MS = 5000
const NO_REPLY = 'org.freedesktop.DBus.Error.NoReply'

/**
 * Opens a bus, which connects at its first use: the bus of the user's session or of the system, or the one at an
 * address.
 */
export const openMessageBus = (
  place: 'session' | 'system' | Readonly<{ busAddress: string }>,
): MessageBus => {
  let connecting: Promise<Connection> | undefined
  const connected = () => {
    connecting ??= connect(place === 'system' ? systemBus() : sessionBus(place === 'session' ? {} : place))
    return connecting
  }

  const call = async ({ timeoutMs = DEFAULT_TIMEOUT_MS, body = [], ...words }: BusCall) => {
    const answer = connected().then(bus => bus.call(new Message({ ...words, body: [...body] })))
    const reply = await withDeadline(answer, timeoutMs, words.member)
    return (reply?.body ?? []).map(plainValue)
  }

  return {
    call,
    getProperty: async (service, name) => {
      const properties = { ...service, interface: 'org.freedesktop.DBus.Properties' }
      const body = [service.interface, name]
      const [value] = await call({ ...properties, member: 'Get', signature: 'ss', body })
      return value
    },
    offer: async (object, until) => {
      const bus = await connected()
      if (!until.aborted) answerCalls(bus, object, until)
    },
    sendSignal: async (signal, [signature, ...body] = ['']) => {
      const { path, interface: name, member } = signal
      ;(await connected()).send(Message.newSignal(path, name, member, signature, body))
    },
    readOwnName: async () => (await connected()).name ?? '',
    onSignal: async (signal, listener, until) => {
      const rule = Object.entries({ type: 'signal', ...signal }).map(([key, value]) => `${key}='${value}'`)
      const theBus = {
        destination: 'org.freedesktop.DBus',
        path: '/org/freedesktop/DBus',
        interface: 'org.freedesktop.DBus',
      }
      try {
        const bus = await connected()
        if (until?.aborted) return false
        const handleMessage = (message: Message) => {
          if (isSignal(message, signal)) listener(...message.body.map(plainValue))
        }
        const asked = { ...theBus, signature: 's', body: [rule.join(',')] }
        bus.on('message', handleMessage)
        until?.addEventListener('abort', () => {
          bus.off('message', handleMessage)
          call({ ...asked, member: 'RemoveMatch' }).catch(() => undefined)
        })
        await call({ ...asked, member: 'AddMatch' })
        return true
      } catch {
        return false
      }
    },
    close: () => {
      connecting?.then(
        bus => bus.disconnect(),
        () => undefined,
      )
    },
  }
}

const connect = (bus: Connection): Promise<Connection> =>
  new Promise((connected, fail) => {
    // Each signal adds a listener.
    bus.setMaxListeners(0)
    bus.once('connect', () => connected(bus))
    // Later failures are noticed by the calls, which get no answer any more.
    bus.on('error' as never, fail as never)
  })

const withDeadline = async <Answer>(
  answer: Promise<Answer>,
  timeoutMs: number,
  name: string,
): Promise<Answer> => {
  const { promise: tooLate, reject } = Promise.withResolvers<never>()
  const error = () => new DBusError(NO_REPLY, `${name} gave no answer in ${timeoutMs} ms`)
  const timer = setTimeout(() => reject(error()), timeoutMs)
  try {
    return await Promise.race([answer, tooLate])
  } finally {
    clearTimeout(timer)
  }
}

const isSignal = (message: Message, signal: BusSignal): boolean =>
  message.interface === signal.interface &&
  message.member === signal.member &&
  (signal.path === undefined || message.path === signal.path)

const plainValue = (value: unknown): unknown => {
  if (value instanceof Variant) return plainValue(value.value)
  if (Array.isArray(value)) return value.map(plainValue)
  if (typeof value !== 'object' || value === null || value instanceof Uint8Array) return value
  return Object.fromEntries(Object.entries(value).map(([key, entry]) => [key, plainValue(entry)]))
}
