// Something that the application offers to the other programs on a message bus.

import { type MessageBus as Connection, Message, Variant } from '@jellybrick/dbus-next'

/** One letter or group of the signature for each value. */
export type BusValues = readonly [signature: string, ...values: unknown[]]

export type BusObject = Readonly<{
  path: string
  interface: string
  /** Read at each question. */
  properties: Readonly<Record<string, () => BusValues>>
  methods: Readonly<Record<string, (...values: never[]) => BusValues | undefined>>
}>

const PROPERTIES = 'org.freedesktop.DBus.Properties'

/** Until the signal is aborted. */
export const answerCalls = (bus: Connection, object: BusObject, until: AbortSignal): void => {
  const answer = (call: Message): boolean => {
    const values = call.path === object.path ? findAnswer(call, object) : undefined
    if (!values) return false
    const [signature, ...body] = values
    bus.send(Message.newMethodReturn(call, signature, body))
    return true
  }
  bus.addMethodHandler(answer)
  until.addEventListener('abort', () => bus.removeMethodHandler(answer))
}

/** Nothing for what the object does not have; the caller is told so. */
const findAnswer = (call: Message, object: BusObject): BusValues | undefined => {
  const { properties, methods } = object
  const read = (name: string): Variant | undefined => {
    const [signature, value] = Object.hasOwn(properties, name) ? (properties[name]?.() ?? []) : []
    return signature ? new Variant(signature, value) : undefined
  }
  if (call.interface === object.interface && Object.hasOwn(methods, call.member))
    return methods[call.member]?.(...(call.body as never[])) ?? ['']
  if (call.interface !== PROPERTIES || call.body[0] !== object.interface) return undefined
  if (call.member === 'GetAll')
    return ['a{sv}', Object.fromEntries(Object.keys(properties).map(name => [name, read(name)]))]
  const value = call.member === 'Get' ? read(String(call.body[1])) : undefined
  return value && ['v', value]
}
