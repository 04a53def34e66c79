// A server may have moved messages although the connection broke before its answer. Their old ids are then gone, and only
// their Message-ID finds them in the folder to which they were going.

import type { FetchMessageObject, ImapFlow } from 'imapflow'
import { parseValidity } from './open-folder.ts'
import { searchUids } from './search-uids.ts'

type Message = Readonly<{ ref: string; uid: number }>
type Move = Readonly<{ target: string; messageId: string | undefined }>

/** What has arrived in one folder: each message with its old id and its new UID. */
type Arrived = Readonly<{
  folder: string
  validity: number
  messages: readonly Message[]
  /** Moved as well, but nothing tells them apart there. */
  unnamed: readonly Message[]
}>

export class InterruptedMoves {
  /** By the id that the message had. */
  readonly #moves = new Map<string, Move>()

  /** Call it before the move, and `forget` once the server has answered. */
  note(messages: readonly Message[], rows: readonly FetchMessageObject[], target: string): void {
    const messageIds = new Map(rows.map(({ uid, envelope }) => [uid, envelope?.messageId]))
    for (const { ref, uid } of messages) {
      const messageId = messageIds.get(uid) ?? this.#moves.get(ref)?.messageId
      this.#moves.set(ref, { target, messageId })
    }
  }

  forget(messages: readonly Message[]): void {
    for (const { ref } of messages) this.#moves.delete(ref)
  }

  has(messages: readonly Message[]): boolean {
    return messages.every(({ ref }) => this.#moves.has(ref))
  }

  /** Opens each folder to which the messages were going. */
  async *follow(client: ImapFlow, messages: readonly Message[]): AsyncGenerator<Arrived> {
    for (const [folder, moved] of Map.groupBy(messages, ({ ref }) => this.#moves.get(ref)?.target ?? '')) {
      const validity = parseValidity((await client.mailboxOpen(folder)).uidValidity) ?? 0
      const arrived: Message[] = []
      for (const { ref } of moved) {
        const messageId = this.#moves.get(ref)?.messageId
        const uids = messageId ? await searchUids(client, { header: { 'message-id': messageId } }) : []
        // An older copy may have lain there before.
        const uid = uids.at(-1)
        if (uid !== undefined) arrived.push({ ref, uid })
      }
      const named = new Set(arrived.map(({ ref }) => ref))
      yield { folder, validity, messages: arrived, unnamed: moved.filter(({ ref }) => !named.has(ref)) }
    }
  }
}
