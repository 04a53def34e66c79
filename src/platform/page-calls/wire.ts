// The format of messages between a page and the main process: JSON through the debugging connection, with bytes in
// base64. Long bytes and long JSON wait at places of the loopback server instead, and the message contains the numbers
// of these places. So all messages stay in order, and none blocks the connection.

import type { ValueCodec } from './value-codec.ts'

export type Message =
  /** The first one of each load; the page finds it in the headers of its document. */
  | Readonly<{ kind: 'start'; address: string; values: Readonly<Record<string, unknown>> }>
  | Readonly<{ kind: 'call'; id: number; channel: string; args: readonly unknown[] }>
  | Readonly<{ kind: 'send'; channel: string; args: readonly unknown[] }>
  | Readonly<{ kind: 'answer'; id: number; value: unknown }>
  | Readonly<{ kind: 'failure'; id: number; reason: string }>
  | Readonly<{ kind: 'push'; channel: string; payload: unknown }>

/** A message as a tree, then its bytes. A number stands for what waits at this place. */
export type Packet = readonly [tree: unknown, ...bytes: (string | number)[]]

export type Wire = Readonly<{
  /** The JSON of a `Packet`. What is long goes to `store`, which returns the number of its place. */
  encode(message: Message, store: (bytes: Uint8Array) => number): string
  placesIn(packet: Packet): number[]
  decode(packet: Packet, take: (place: number) => Uint8Array): Message
}>

/** The page gets this function as source text, so it uses nothing from outside. */
export const createWire = ({ pack, unpack }: ValueCodec): Wire => {
  const LONG = 128 * 1024

  return {
    encode(message, store) {
      const { json, parts } = pack(message)
      const tree = json.length > LONG ? store(new TextEncoder().encode(json)) : json
      const bytes = parts.map(part => (part.length > LONG ? store(part) : `"${part.toBase64()}"`))
      return `[${[tree, ...bytes]}]`
    },
    placesIn: packet => packet.filter(entry => typeof entry === 'number'),
    decode([tree, ...bytes], take) {
      const parts = bytes.map(entry =>
        typeof entry === 'number' ? take(entry) : Uint8Array.fromBase64(entry),
      )
      const whole = typeof tree === 'number' ? JSON.parse(new TextDecoder().decode(take(tree))) : tree
      return unpack(whole, parts) as Message
    },
  }
}
