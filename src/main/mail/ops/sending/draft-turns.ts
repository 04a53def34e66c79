// Lets whatever changes one draft take turns, in the order in which it was asked for: its saves, its sends and its
// discard, and the uploads, each of which can give it another id. Otherwise a save that is still under way would bring
// back a draft that has just been sent. Different drafts do not wait for each other.

import type { ComposeEmailData } from '#shared/types/compose.ts'
import type { Log } from '#shared/types/log.ts'
import type { EmailIdAliases } from './email-id-aliases.ts'

/** What a turn would do to the draft's text. A quit that cannot wait for the turn decides by this. */
export type DraftIntent = Readonly<{ kind: 'write'; data: ComposeEmailData }> | Readonly<{ kind: 'discard' }>

export type DraftTurn = {
  /** The id by which the caller knows the draft. */
  readonly emailId: string
  /** True for a request to the server, for which no quit waits. */
  readonly isUpload: boolean
  readonly intent: DraftIntent | undefined
  readonly ended: Promise<void>
  /** Settles when no upload has to wait for this turn any more. */
  readonly letsUploadsPass: Promise<void>
  /**
   * Called by a turn that has dropped the draft's saves and takes long. Uploads then need not wait for it, and neither
   * do the other changes of the account behind them.
   */
  letUploadsPass(): void
  hasBegun: boolean
  /** True when newer text has been stored ahead of this turn. */
  isOvertaken: boolean
}

export class DraftTurns {
  readonly #aliases: EmailIdAliases
  readonly #log: Log
  readonly #turns = new Set<DraftTurn>()

  constructor(aliases: EmailIdAliases, log: Log) {
    this.#aliases = aliases
    this.#log = log
  }

  /**
   * Runs `work` once the earlier turns of the draft have ended, failed or not. Work that asks for another turn of the same
   * draft waits for ever: it hands its own on to `within`.
   */
  async take<Result>(
    emailId: string,
    work: (turn: DraftTurn) => Promise<Result>,
    { isUpload = false, intent }: Partial<Pick<DraftTurn, 'isUpload' | 'intent'>> = {},
  ): Promise<Result> {
    const earlierTurns = this.#turnsOf(emailId)
    const { promise: ended, resolve: end } = Promise.withResolvers<void>()
    const { promise: letsUploadsPass, resolve: letUploadsPass } = Promise.withResolvers<void>()
    const turn: DraftTurn = {
      emailId,
      isUpload,
      intent,
      ended,
      letsUploadsPass,
      letUploadsPass,
      hasBegun: false,
      isOvertaken: false,
    }
    this.#turns.add(turn)
    try {
      await Promise.all(earlierTurns.map(earlier => (isUpload ? earlier.letsUploadsPass : earlier.ended)))
      turn.hasBegun = true
      return await work(turn)
    } finally {
      this.#turns.delete(turn)
      letUploadsPass()
      end()
    }
  }

  /** Runs `work` with the draft's present id, in the turn that the caller holds or in one of its own. */
  within<Result>(
    held: DraftTurn | null | undefined,
    emailId: string,
    work: (presentId: string) => Promise<Result>,
  ): Promise<Result> {
    const run = () => work(this.#aliases.resolve(emailId))
    return held ? run() : this.take(emailId, run)
  }

  hasUpload(emailId: string): boolean {
    return this.#turnsOf(emailId).some(({ isUpload }) => isUpload)
  }

  /** Settles when no upload of the draft is on its way. */
  async _waitForInflightDraft(emailId: string): Promise<void> {
    const uploads = this.#turnsOf(emailId).filter(turn => turn.isUpload && turn.hasBegun)
    if (uploads.length > 0) this.#log.debug('waiting on in-flight draft-upsert', { emailId })
    await Promise.all(uploads.map(({ ended }) => ended))
  }

  /**
   * Lists the turns that have been asked for and have not ended, by the present id of their draft. Grouped again each
   * time: an upload can give a draft another id while others wait under the old one.
   */
  listRequests(): ReadonlyMap<string, readonly DraftTurn[]> {
    const requests = this.#turns.values().filter(({ isUpload }) => !isUpload)
    return Map.groupBy(requests, ({ emailId }) => this.#aliases.resolve(emailId))
  }

  #turnsOf(emailId: string): readonly DraftTurn[] {
    const presentId = this.#aliases.resolve(emailId)
    return [...this.#turns].filter(turn => this.#aliases.resolve(turn.emailId) === presentId)
  }
}
