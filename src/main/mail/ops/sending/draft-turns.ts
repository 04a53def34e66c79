// The upload of a draft may change its id. So it takes turns with every save, send and discard of that draft: each of
// them works with one id from its first write to its last.

import type { Log } from '#shared/types/log.ts'
import type { EmailIdAliases } from './email-id-aliases.ts'

type Turn = Readonly<{ emailId: string; ended: Promise<void> }>

export class DraftTurns {
  readonly #aliases: EmailIdAliases
  readonly #log: Log
  readonly #turns = new Set<Turn>()

  constructor(aliases: EmailIdAliases, log: Log) {
    this.#aliases = aliases
    this.#log = log
  }

  /**
   * Runs `work` with the draft's present id once the earlier turns have ended, failed or not. Work that asks for another
   * turn of the same draft waits for ever.
   */
  async take<Result>(emailId: string, work: (presentId: string) => Promise<Result>): Promise<Result> {
    const earlierTurns = this._waitForInflightDraft(emailId)
    const { promise: ended, resolve: end } = Promise.withResolvers<void>()
    const turn = { emailId, ended }
    this.#turns.add(turn)
    try {
      await earlierTurns
      return await work(this.#aliases.resolve(emailId))
    } finally {
      this.#turns.delete(turn)
      end()
    }
  }

  async _waitForInflightDraft(emailId: string): Promise<void> {
    const presentId = this.#aliases.resolve(emailId)
    const turns = [...this.#turns].filter(turn => this.#aliases.resolve(turn.emailId) === presentId)
    if (turns.length > 0) this.#log.debug(`waiting on in-flight draft-upsert email_id:${emailId}`)
    await Promise.all(turns.map(({ ended }) => ended))
  }
}
