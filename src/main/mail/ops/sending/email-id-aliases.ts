// Finds the present id of a draft by an earlier one. The id changes at its first upload, and at Gmail with every
// upload, and a composer may still use an earlier id.

import type { Clock } from '#main/foundation/clock.ts'

type Alias = Readonly<{ realId: string; recordedAt: number }>

const EMAIL_ID_ALIAS_TTL_MS = 24 * 60 * 60_000
const EMAIL_ID_ALIAS_MAX = 500

export class EmailIdAliases {
  readonly #clock: Pick<Clock, 'now'>
  /** Maps an earlier id to a later one, oldest first. */
  readonly #aliases = new Map<string, Alias>()

  constructor(clock: Pick<Clock, 'now'>) {
    this.#clock = clock
  }

  /** Returns the id that the draft has now, however often it has changed. */
  resolve(emailId: string): string {
    const alias = this.#aliases.get(emailId)
    return alias ? this.resolve(alias.realId) : emailId
  }

  /** Whether a draft that this device has written has, or had, this id. */
  isTaken(emailId: string): boolean {
    return this.#aliases.values().some(({ realId }) => realId === emailId)
  }

  record(oldId: string, realId: string): void {
    if (oldId === realId) return
    // Both ids are removed first: an id that is in use again leads to no other, so no chain of ids becomes a circle.
    for (const id of [oldId, realId]) this.#aliases.delete(id)
    this.#aliases.set(oldId, { realId, recordedAt: this.#clock.now() })
    this._pruneEmailIdAliases()
  }

  _pruneEmailIdAliases(): void {
    const keptSince = this.#clock.now() - EMAIL_ID_ALIAS_TTL_MS
    for (const [id, { recordedAt }] of this.#aliases)
      if (recordedAt < keptSince || this.#aliases.size > EMAIL_ID_ALIAS_MAX) this.#aliases.delete(id)
  }
}
