// Finds the present id of an IMAP message by an earlier one. A message has a new id after each move, and an undo, or a
// part that has stored the id, still uses the old one.

import type { ImapMessageMove } from '#shared/types/op-queue.ts'
import type { OkResult } from '../dispatch/dispatch-result.ts'

const MAX_MOVED_IDS = 5000

export class MovedIds {
  /**
   * Maps an old id to the next one, oldest first. The id of an IMAP message names its account, and no server gives it
   * again.
   */
  readonly #newIds = new Map<string, string>()

  /**
   * Keeps the new ids that the server has told of one message, or of the members of a conversation. Returns those that
   * are new.
   */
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

  /** Returns the id after all moves that are still known, or the given id when there are none. */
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
