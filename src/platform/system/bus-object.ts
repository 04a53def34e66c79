// Objects that the application offers to other programs on a message bus.

import { type MessageBus as Connection, Message, Variant } from '@jellybrick/dbus-next'

/** Values with their signature, which has one letter or group for each. */
export type BusValues = readonly [signature: string, ...values: unknown[]]

export type BusObject = Readonly<{
  path: string
  interface: string
  /** Read each time that another program asks. */
  properties: Readonly<Record<string, () => BusValues>>
  methods: Readonly<Record<string, (...values: never[]) => BusValues | undefined>>
}>

const PROPERTIES = 'org.freedesktop.DBus.Properties'

/** Answers the calls of other programs until the signal is aborted. */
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

/** Returns the answer to a call. Undefined for what the object does not have, which the caller is told. */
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
