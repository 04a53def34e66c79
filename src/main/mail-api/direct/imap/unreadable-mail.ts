// Remembers which messages a server could not return. Each request for one of them can end the connection,
// so it is asked for alone, and after further failures left out for an hour.

import type { MailboxObject } from 'imapflow'

/**
 * A server may describe a message whose body it cannot read, or know the date of one whose headers are lost.
 * So an answer about one part says nothing about the others.
 */
export type MessagePart = 'date' | 'headers' | 'body'

export type FolderSuspects = Readonly<{
  /** Asked for together with others, it would make them fail too. */
  isSuspect(uid: number): boolean
  isLeftOut(uid: number): boolean
  suspect(uids: readonly number[]): void
  /**
   * Call this when the server has returned other mail, but not this message, although it was asked for
   * nothing else.
   */
  noteFailure(uid: number): void
  clear(uid: number): void
}>

type Failures = { count: number; restsUntilMs: number }

const REST_MS = 3_600_000
/** The first failure may be a temporary problem of the server. */
const FAILURES_BEFORE_REST = 2

export class UnreadableMail {
  readonly #failures = new Map<string, Failures>()

  get isEmpty(): boolean {
    return this.#failures.size === 0
  }

  get leftOutCount(): number {
    const nowMs = performance.now()
    return this.#failures
      .values()
      .filter(({ restsUntilMs }) => restsUntilMs > nowMs)
      .toArray().length
  }

  of({ path, uidValidity }: MailboxObject, part: MessagePart): FolderSuspects {
    const failures = this.#failures
    const keyOf = (uid: number) => `${part} ${uidValidity} ${uid} ${path}`
    const failuresOf = (uid: number) => failures.getOrInsert(keyOf(uid), { count: 0, restsUntilMs: 0 })
    return {
      isSuspect: uid => failures.has(keyOf(uid)),
      isLeftOut: uid => (failures.get(keyOf(uid))?.restsUntilMs ?? 0) > performance.now(),
      suspect(uids) {
        for (const uid of uids) failuresOf(uid)
      },
      noteFailure(uid) {
        const failed = failuresOf(uid)
        failed.count++
        if (failed.count >= FAILURES_BEFORE_REST) failed.restsUntilMs = performance.now() + REST_MS
      },
      clear: uid => void failures.delete(keyOf(uid)),
    }
  }
}
