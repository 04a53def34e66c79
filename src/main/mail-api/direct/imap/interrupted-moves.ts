// A server may have moved messages although the connection broke before its answer. Their old ids are then gone, and only
// their Message-ID finds them in the folder to which they were going. Without MOVE they may also have been copied, and
// not yet deleted.

import { isDeepStrictEqual } from 'node:util'
import type { FetchMessageObject, ImapFlow } from 'imapflow'
import type { CopyAttempt } from '#shared/types/op-queue.ts'
import { messageRef } from '../message-ref.ts'
import type { MailCredentials } from '../runtime/mail-credentials.ts'
import { _fetchUids } from './fetch-messages.ts'
import { examineFolder, parseValidity } from './open-folder.ts'
import { searchUids } from './search-uids.ts'

type Message = Readonly<{ ref: string; uid: number }>

/** What comes into the folder from now on has this UID or a higher one. */
type FolderEnd = Readonly<{ validity: number; uidNext: number }>

type Move = Readonly<{
  target: string
  messageId: string | undefined
  /** Of the target, before the message was copied. */
  end: FolderEnd | undefined
}>

/** What has arrived in one folder: each message with its old id and its new UID. */
type Arrived = Readonly<{
  folder: string
  validity: number
  messages: readonly Message[]
  /** Moved as well, but nothing tells them apart there. */
  unnamed: readonly Message[]
}>

type Originals = Readonly<{
  messages: readonly Message[]
  rows: readonly FetchMessageObject[]
  target: string
  /** From before the last start of the application. */
  earlier: CopyAttempt | undefined
}>

/** By this a copy is known. */
export const COPY_QUERY = { envelope: true, size: true }

export class InterruptedMoves {
  /** By the id that the message had. */
  readonly #moves = new Map<string, Move>()

  /** Call it before the move, and `forget` once the server has answered. */
  note(
    messages: readonly Message[],
    rows: readonly FetchMessageObject[],
    { target, end }: Pick<Move, 'target' | 'end'>,
  ): void {
    const messageIds = new Map(rows.map(({ uid, envelope }) => [uid, envelope?.messageId]))
    for (const { ref, uid } of messages) {
      const messageId = messageIds.get(uid) ?? this.#moves.get(ref)?.messageId
      this.#moves.set(ref, { target, messageId, end })
    }
  }

  forget(messages: readonly Message[]): void {
    for (const { ref } of messages) this.#moves.delete(ref)
  }

  has(messages: readonly Message[]): boolean {
    return messages.every(({ ref }) => this.#moves.has(ref))
  }

  /**
   * The ids of the copies that an interrupted attempt has left in the target, by that of the original. Opens the target,
   * unless there was no such attempt. A copy that lay there before is the user's own, and replaces no original.
   */
  async findCopies(
    client: ImapFlow,
    credentials: MailCredentials,
    { messages, rows, target, earlier }: Originals,
  ): Promise<ReadonlyMap<string, string> | undefined> {
    const attempts = messages.flatMap(({ ref, uid }) => {
      const move = this.#moves.get(ref) ?? (earlier && { target: earlier.folder, end: earlier })
      const original = rows.find(row => row.uid === uid)
      return move?.end && move.target === target && original ? [{ ref, end: move.end, original }] : []
    })
    if (attempts.length === 0) return undefined
    const { validity } = await examineFolder(client, target)
    const from = Math.min(...attempts.map(({ end }) => end.uidNext))
    const arrived = new Set(await _fetchUids(client, credentials, { from }, COPY_QUERY))
    const copies = new Map<string, string>()
    for (const { ref, end, original } of attempts) {
      const copy = arrived.values().find(row => row.uid >= end.uidNext && isSameMail(row, original))
      if (!copy || end.validity !== validity) continue
      arrived.delete(copy)
      copies.set(ref, messageRef(credentials.account_id, target, validity, copy.uid))
    }
    return copies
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

export const readFolderEnd = async (client: ImapFlow, path: string): Promise<FolderEnd | undefined> => {
  const status = await client.status(path, { uidNext: true, uidValidity: true }).catch(() => undefined)
  const validity = status ? parseValidity(status.uidValidity) : undefined
  const uidNext = status ? status.uidNext : undefined
  return validity === undefined || uidNext === undefined ? undefined : { validity, uidNext }
}

const isSameMail = (one: FetchMessageObject, other: FetchMessageObject): boolean =>
  one.size !== undefined && one.size === other.size && isDeepStrictEqual(one.envelope, other.envelope)
