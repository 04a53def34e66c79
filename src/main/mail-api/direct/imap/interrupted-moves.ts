// Finds messages whose move was interrupted: the connection broke before the server's answer, and the server may have
// moved them all the same. Their old ids are then gone, and only their Message-ID finds them in the target folder.
// Without the command MOVE they may also have been copied but not yet deleted.

import { isDeepStrictEqual } from 'node:util'
import type { FetchMessageObject, ImapFlow } from 'imapflow'
import type { CopyAttempt } from '#shared/types/op-queue.ts'
import type { MailCredentials } from '../runtime/mail-credentials.ts'
import { _fetchUids, isMarkedDeleted } from './fetch-messages.ts'
import { findByMessageId } from './find-by-message-id.ts'
import { _select, isMissingFolder, parseValidity } from './open-folder.ts'
import { isRefusal } from './refused-command.ts'
import { deleteForGood, storeFlag } from './uid-commands.ts'

type Message = Readonly<{ ref: string; uid: number }>

/** Mail that arrives in the folder from now on has this UID or a higher one. */
type FolderEnd = Readonly<{ validity: number; uidNext: number }>

type Move = Readonly<{
  target: string
  messageId: string | undefined
  /** End of the target folder before the message was copied. */
  end: FolderEnd | undefined
}>

/** Messages that have arrived in one folder, each with its old id and its new UID. */
type Arrived = Readonly<{
  folder: string
  validity: number
  messages: readonly Message[]
  /** Messages that have moved too, but whose new UID is unknown. */
  unnamed: readonly Message[]
}>

type Originals = Readonly<{
  credentials: MailCredentials
  folder: string
  validity: number
  messages: readonly Message[]
  rows: readonly FetchMessageObject[]
  /** The attempt before the last start of the application. */
  earlier: CopyAttempt | undefined
}>

type Attempt = Readonly<{ end: FolderEnd; original: FetchMessageObject }>

/** The fields by which a copy is recognised. */
export const COPY_QUERY = { envelope: true, size: true }

export class InterruptedMoves {
  /** Maps the id that a message had before its move to that move. */
  readonly #moves = new Map<string, Move>()

  /** Call this before the move, and `forget` once the server has answered. */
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
   * Deletes the copies of interrupted attempts, so that the next change finds each message once: since then
   * the user may have chosen another folder or marked the original. The folder of the originals is open
   * before and after.
   */
  async removeCopies(client: ImapFlow, originals: Originals): Promise<void> {
    const { credentials, folder, validity, messages, rows, earlier } = originals
    const attempts = messages.flatMap(({ ref, uid }) => {
      const move = this.#moves.get(ref) ?? (earlier && { target: earlier.folder, end: earlier })
      const original = rows.find(row => row.uid === uid)
      return move?.end && move.target !== folder && original
        ? [{ target: move.target, end: move.end, original }]
        : []
    })
    if (attempts.length === 0) return
    // The attempt may have marked the originals as deleted. Any program could then expunge them, and with
    // the copies deleted the mail would be lost.
    const uids = attempts.map(({ original }) => original.uid)
    const refusal = await storeFlag(client, uids, { flag: '\\Deleted', command: 'messageFlagsRemove' }).then(
      () => undefined,
      asRefusal,
    )
    const found = await _fetchUids(client, credentials, uids, { flags: true })
    if (refusal && found.some(isMarkedDeleted)) throw refusal
    // Where a program has already expunged the original, the copy is the only one left.
    const present = new Set(found.filter(row => !isMarkedDeleted(row)).map(({ uid }) => uid))
    const repeated = attempts.filter(({ original }) => present.has(original.uid))
    for (const [target, ofTarget] of Map.groupBy(repeated, attempt => attempt.target)) {
      const copies = await findCopies(client, credentials, target, ofTarget)
      if (copies.length > 0) await deleteForGood(client, copies)
    }
    await _select(client, folder, validity, { readOnly: false })
    this.forget(messages)
  }

  /** Finds the moved messages. Opens each of the target folders. */
  async *follow(
    client: ImapFlow,
    credentials: MailCredentials,
    messages: readonly Message[],
  ): AsyncGenerator<Arrived> {
    for (const [folder, moved] of Map.groupBy(messages, ({ ref }) => this.#moves.get(ref)?.target ?? '')) {
      const validity = parseValidity((await client.mailboxOpen(folder)).uidValidity) ?? 0
      const arrived: Message[] = []
      for (const { ref, uid: formerUid } of moved) {
        const messageId = this.#moves.get(ref)?.messageId
        const uids = messageId ? await findByMessageId(client, credentials, messageId) : []
        // A message that also came by a mailing list has moved twice, and its two copies keep their order.
        // An older copy may have been there before.
        const later = moved.filter(
          other => other.uid > formerUid && this.#moves.get(other.ref)?.messageId === messageId,
        )
        const uid = uids.at(-1 - later.length)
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

const asRefusal = (error: unknown): unknown => {
  if (!isRefusal(error)) throw error
  return error
}

/** Opens the folder. Ignores copies that were there before the attempt, since they are the user's own. */
const findCopies = async (
  client: ImapFlow,
  credentials: MailCredentials,
  folder: string,
  attempts: readonly Attempt[],
): Promise<readonly number[]> => {
  const mailbox = await client.mailboxOpen(folder).catch((error: unknown) => {
    // A deleted folder has no copies.
    if (isMissingFolder(error)) return null
    throw error
  })
  if (!mailbox) return []
  const from = Math.min(...attempts.map(({ end }) => end.uidNext))
  const arrived = new Set(await _fetchUids(client, credentials, { from }, COPY_QUERY))
  const validity = parseValidity(mailbox.uidValidity)
  return attempts.flatMap(({ end, original }) => {
    const copy = arrived.values().find(row => row.uid >= end.uidNext && isSameMail(row, original))
    if (!copy || end.validity !== validity) return []
    arrived.delete(copy)
    return copy.uid
  })
}

const isSameMail = (one: FetchMessageObject, other: FetchMessageObject): boolean =>
  one.size !== undefined && one.size === other.size && isDeepStrictEqual(one.envelope, other.envelope)
