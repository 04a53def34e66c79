// An IMAP message has a new id after each move. Whoever takes a move back, or has noted the message, still names the old
// one.

import type { ImapMessageMove } from '#shared/types/op-queue.ts'
import type { OkResult } from '../dispatch/dispatch-result.ts'

const MAX_MOVED_IDS = 5000

export class MovedIds {
  /** By the old id, oldest first. The id of an IMAP message names its account, and no server gives it again. */
  readonly #newIds = new Map<string, string>()

  /** Keeps what the server has told about one message, or about the members of a conversation. Answers what is new. */
  record(emailId: string | null, { movedEmail, movedThreadEmails }: OkResult): readonly ImapMessageMove[] {
    const moved = { ...movedThreadEmails, ...(emailId && movedEmail && { [emailId]: movedEmail }) }
    const moves = Object.entries(moved).flatMap(([oldId, { id: newId, didMove }]) =>
      didMove && newId && newId !== oldId ? { oldId, newId } : [],
    )
    this.add(moves)
    return moves
  }

  add(moves: readonly ImapMessageMove[]): void {
    for (const { oldId, newId } of moves) {
      this.#newIds.delete(oldId)
      this.#newIds.set(oldId, newId)
    }
    for (const oldId of this.#newIds.keys()) {
      if (this.#newIds.size <= MAX_MOVED_IDS) break
      this.#newIds.delete(oldId)
    }
  }

  /** The id after all moves that are still known; the given one when there is none. */
  resolve(emailId: string): string {
    const passed = new Set<string>()
    let id = emailId
    while (!passed.has(id)) {
      passed.add(id)
      id = this.#newIds.get(id) ?? id
    }
    return id
  }
}
