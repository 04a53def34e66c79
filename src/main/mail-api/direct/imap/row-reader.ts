// The one way in which listings and conversations read messages, so that an unreadable message spoils only
// itself. For such a message the server may refuse the command, leave it out of the answer, or close the
// connection.

import type { FetchMessageObject, FetchQueryObject, ImapFlow } from 'imapflow'
import { recordOf } from '#shared/outside-values.ts'
import { NativeMailError } from '../native-mail-error.ts'
import type { MailCredentials } from '../runtime/mail-credentials.ts'
import { fetchUids, logAskedAlone, type ReadRows, ROWS_PER_TURN } from './fetch-messages.ts'
import { findPresent } from './search-uids.ts'
import type { RowReader, RunOperation, RunReading } from './session-context.ts'
import { type FolderSuspects, type MessagePart, UnreadableMail } from './unreadable-mail.ts'

const MAX_BREAKS = 10
/** A connection that ended after a long silence says nothing about a message. */
const MAX_RUN_MS = 30_000
/**
 * The client may lose some rows itself when the connection ends, so more rows may have been sent than were
 * read.
 */
const SUSPECTS_BEHIND_LAST = 20
/** Halving 500 messages down to one takes fewer. */
const MAX_VAIN_COMMANDS = 10

export const createRunReading = (credentials: MailCredentials, run: RunOperation): RunReading => {
  const unreadable = new UnreadableMail()
  return async (op, folder, priority, operation, signal) => {
    const startMs = performance.now()
    const leftOutBefore = unreadable.leftOutCount
    for (let breaks = 0; ; breaks++) {
      let hasBroken = false
      const noteBreak = () => {
        hasBroken = true
      }
      const restsBetween = breaks === 0 && unreadable.isEmpty
      const read = (client: ImapFlow) =>
        operation(client, createRowReader(client, credentials, unreadable, restsBetween, noteBreak))
      try {
        return await run(op, folder, priority, read, signal)
      } catch (error) {
        if (hasBroken && breaks < MAX_BREAKS && performance.now() - startMs <= MAX_RUN_MS) continue
        // As a lost connection it would delay the other folders. The next attempt continues from here.
        if (hasBroken && unreadable.leftOutCount > leftOutBefore)
          throw new NativeMailError('provider_unavailable', 'The server hangs up at many messages', {
            cause: error,
          })
        throw error
      }
    }
  }
}

/** Serves one operation on its connection. */
const createRowReader = (
  client: ImapFlow,
  credentials: MailCredentials,
  unreadable: UnreadableMail,
  restsBetween: boolean,
  onBreak: () => void,
): RowReader => {
  const failedOnce = new Set<number>()
  let refusesBodies = false

  const readRows: ReadRows = async (uids, query) => {
    const part = partNeededFor(query)
    if (uids.length === 0 || (part === 'body' && refusesBodies)) return []
    const mail = part && client.mailbox ? unreadable.of(client.mailbox, part) : undefined
    const reading = new Reading(client, query, mail, restsBetween)
    try {
      await reading.read(uids.filter(uid => !mail?.isLeftOut(uid)))
    } catch (error) {
      if (reading.hasBroken) onBreak()
      // The messages can be listed without their bodies.
      if (!client.usable || part !== 'body') throw error
      refusesBodies = true
      return [...reading.rows.values()]
    }
    const { rows, askedAlone, failed } = reading
    for (const uid of failed) {
      mail?.noteFailure(uid)
      if (part === 'headers' && !mail?.isLeftOut(uid)) failedOnce.add(uid)
    }
    const foundCount = askedAlone.filter(uid => rows.has(uid)).length
    if (askedAlone.length > 0) logAskedAlone(client, credentials, askedAlone.length, foundCount)
    return [...rows.values()]
  }
  return { readRows, mayComeLater: uid => failedOnce.has(uid) }
}

/** Reads the same fields of several messages. */
class Reading {
  readonly rows = new Map<number, FetchMessageObject>()
  /** Messages that exist, but that the server did not return even when asked for alone. */
  readonly failed: number[] = []
  readonly askedAlone: number[] = []
  /** Whether a message has ended the connection. */
  hasBroken = false
  readonly #client: ImapFlow
  readonly #query: FetchQueryObject
  readonly #mail: FolderSuspects | undefined
  readonly #restsBetween: boolean
  #vainCommands = 0

  constructor(
    client: ImapFlow,
    query: FetchQueryObject,
    mail: FolderSuspects | undefined,
    restsBetween: boolean,
  ) {
    this.#client = client
    this.#query = query
    this.#mail = mail
    this.#restsBetween = restsBetween
  }

  async read(uids: readonly number[]): Promise<void> {
    const { suspects = [], others = [] } = Object.groupBy(uids, uid =>
      this.#mail?.isSuspect(uid) ? 'suspects' : 'others',
    )
    if (suspects.length > 0) await this.#assertServes(uids)
    await this.#ask(others)
    for (const uid of suspects) await this.#ask([uid])
    if (this.failed.length > 0) await this.#assertServes(uids)
  }

  async #ask(uids: readonly number[]): Promise<void> {
    if (uids.length === 0) return
    const countBefore = this.rows.size
    const refusal = await this.#fetch(uids)
    const missing = uids.filter(uid => !this.rows.has(uid))
    for (const uid of uids) if (this.rows.has(uid)) this.#mail?.clear(uid)
    const left = refusal ? missing : await findPresent(this.#client, missing)
    this.#vainCommands = this.rows.size > countBefore ? 0 : this.#vainCommands + 1
    if (this.#vainCommands === MAX_VAIN_COMMANDS) {
      await this.#assertServes(uids, refusal)
      this.#vainCommands = 0
    }
    if (uids.length === 1) {
      this.failed.push(...left)
      return
    }
    // Newest first: servers answer from the oldest on, so the messages after an unreadable one are still to
    // come.
    const newestFirst = [...left].sort((a, b) => b - a)
    if (newestFirst.length === 1) this.askedAlone.push(...newestFirst)
    const middle = Math.ceil(newestFirst.length / 2)
    await this.#ask(newestFirst.slice(0, middle))
    await this.#ask(newestFirst.slice(middle))
  }

  /** Returns the refusal, if there is one. Rows that came before it count. */
  async #fetch(uids: readonly number[]): Promise<unknown> {
    try {
      await fetchUids(this.#client, uids, this.#query, {
        rows: this.rows,
        restsBetween: this.#restsBetween,
      })
      return undefined
    } catch (error) {
      const { responseStatus, code } = recordOf(error)
      if (responseStatus === 'NO' && code !== 'ETHROTTLE') return error
      if (!this.#client.usable) this.#noteBreak(uids)
      throw error
    }
  }

  /** Throws when the server fails altogether, since then no message is to blame. */
  async #assertServes(uids: readonly number[], refusal?: unknown): Promise<void> {
    const readable = this.rows.keys().next().value
    const answered =
      readable === undefined
        ? // Servers answer this without reading the messages.
          await fetchUids(this.#client, uids, { flags: true })
        : await fetchUids(this.#client, [readable], this.#query)
    if (answered.length > 0 || (await findPresent(this.#client, uids)).size === 0) return
    throw refusal ?? createNoAnswerError()
  }

  #noteBreak(uids: readonly number[]): void {
    const mail = this.#mail
    if (!mail) return
    this.hasBroken = true
    // Rows that have arrived during a pause are lost with the connection, so nothing tells which message
    // ended it.
    if (this.#restsBetween && this.rows.size >= ROWS_PER_TURN) return
    const [first = 0] = uids
    if (uids.length === 1 && mail.isSuspect(first)) {
      mail.noteFailure(first)
      return
    }
    const inOrder = uids.toSorted((a, b) => a - b)
    // The last row may be incomplete.
    const firstSuspect = Math.max(
      0,
      inOrder.findLastIndex(uid => this.rows.has(uid)),
    )
    mail.suspect(inOrder.slice(firstSuspect, firstSuspect + 1 + SUSPECTS_BEHIND_LAST))
  }
}

const partNeededFor = (query: FetchQueryObject): MessagePart | undefined => {
  if (query.source || query.bodyParts) return 'body'
  if (query.headers) return 'headers'
  return query.envelope ? 'date' : undefined
}

const createNoAnswerError = () =>
  new NativeMailError('provider_unavailable', 'IMAP FETCH answered none of the messages')
