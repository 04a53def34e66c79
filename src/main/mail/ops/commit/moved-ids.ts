// An IMAP message has a new id after each move. Whoever takes a move back still names the old one.

import type { Clock } from '#main/foundation/clock.ts'
import type { OkResult } from '../dispatch/dispatch-result.ts'

const MOVED_ID_TTL_MS = 24 * 60 * 60_000
const MAX_MOVED_IDS = 5000

export class MovedIds {
  readonly #clock: Pick<Clock, 'now'>
  /** By the old id, oldest first. The id of an IMAP message names its account. */
  readonly #moves = new Map<string, Readonly<{ newId: string; movedAt: number }>>()

  constructor(clock: Pick<Clock, 'now'>) {
    this.#clock = clock
  }

  /** Keeps what the server has told about one message, or about the members of a conversation. */
  record(emailId: string | null, { movedEmail, movedThreadEmails }: OkResult): void {
    const moved = { ...movedThreadEmails, ...(emailId && movedEmail && { [emailId]: movedEmail }) }
    for (const [oldId, { id: newId, didMove }] of Object.entries(moved)) {
      if (!didMove || !newId || newId === oldId) continue
      this.#moves.delete(oldId)
      this.#moves.set(oldId, { newId, movedAt: this.#clock.now() })
    }
    for (const oldId of this.#moves.keys()) {
      if (this.#moves.size <= MAX_MOVED_IDS) break
      this.#moves.delete(oldId)
    }
  }

  /** The id after all moves that are still known; the given one when there is none. */
  resolve(emailId: string): string {
    const passed = new Set<string>()
    let id = emailId
    while (!passed.has(id)) {
      passed.add(id)
      const move = this.#moves.get(id)
      if (move && this.#clock.now() - move.movedAt <= MOVED_ID_TTL_MS) id = move.newId
    }
    return id
  }
}
