// The types in which a namespace of the bridge is written down. The window's accessor, the bridge script and
// the registration of the handlers all follow from these tables: nobody writes a channel name by hand.

import type { IpcResult } from '#shared/types/ipc-result.ts'

declare const argumentsOf: unique symbol
declare const answerOf: unique symbol
declare const payloadOf: unique symbol
declare const readyValueOf: unique symbol

export type Operation<Arguments extends readonly unknown[], Answer> = Readonly<{
  kind: 'operation'
  [argumentsOf]?: Arguments
  [answerOf]?: Answer
}>

export type BridgeEvent<Payload> = Readonly<{
  kind: 'event'
  repeatsLatest?: true
  [payloadOf]?: Payload
}>

export type ReadyValue<Value> = Readonly<{ kind: 'readyValue'; [readyValueOf]?: Value }>

export type NamespaceTable = Readonly<
  Record<string, Operation<readonly unknown[], unknown> | BridgeEvent<unknown> | ReadyValue<unknown>>
>

/** An operation that returns an envelope: `success` with `data`, or `error`. The usual kind. */
export const operation = <Arguments extends readonly unknown[], Data>(): Operation<
  Arguments,
  IpcResult<Data>
> => ({
  kind: 'operation',
})

/** An operation that returns its value as it is. Only a few reads and settings do. */
export const plainOperation = <Arguments extends readonly unknown[], Answer>(): Operation<
  Arguments,
  Answer
> => ({
  kind: 'operation',
})

/** A push to the windows. Its name begins with "on". */
export const event = <Payload = undefined>(): BridgeEvent<Payload> => ({ kind: 'event' })

/** An event that also reports the current state: late listeners get the last payload at once. */
export const latestEvent = <Payload>(): BridgeEvent<Payload> => ({ kind: 'event', repeatsLatest: true })

/** A value that a page reads without waiting: it comes with the page, and again whenever it has changed. */
export const readyValue = <Value>(): ReadyValue<Value> => ({ kind: 'readyValue' })

/**
 * What a window sees of a namespace: calls that return a promise, and subscriptions that return their
 * remover.
 */
export type NamespaceApi<Table> = {
  readonly [Name in keyof Table]: Table[Name] extends Operation<infer Arguments, infer Answer>
    ? (...args: Arguments) => Promise<Answer>
    : Table[Name] extends BridgeEvent<infer Payload>
      ? (listener: (payload: Payload) => void) => () => void
      : Table[Name] extends ReadyValue<infer Value>
        ? () => Value
        : never
}

export type OperationName<Table> = {
  [Name in keyof Table]: Table[Name] extends Operation<infer _Arguments, infer _Answer> ? Name : never
}[keyof Table]

export type ReadyValueName<Table> = {
  [Name in keyof Table]: Table[Name] extends ReadyValue<infer _Value> ? Name : never
}[keyof Table]

export type EventName<Table> = Exclude<keyof Table, OperationName<Table> | ReadyValueName<Table>>

export type ArgumentsOf<Entry> = Entry extends Operation<infer Arguments, unknown> ? Arguments : never
export type AnswerOf<Entry> = Entry extends Operation<readonly unknown[], infer Answer> ? Answer : never
export type PayloadOf<Entry> = Entry extends BridgeEvent<infer Payload> ? Payload : never
export type ValueOf<Entry> = Entry extends ReadyValue<infer Value> ? Value : never

/**
 * Names the channel: `('mail', 'listWindowRead')` is `mailListWindowRead`, and `('mail', 'onEmailsUpdated')`
 * is `mailEmailsUpdated`.
 */
export const channelOf = (namespace: string, name: string): string => {
  const word = /^on[A-Z]/.test(name) ? name.slice(2) : name
  return namespace + word.charAt(0).toUpperCase() + word.slice(1)
}
