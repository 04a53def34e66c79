// Keeps the verifier of the pending bind, which connects an account. Its claim can arrive several times, by link and by
// poll: two short lists recognise the later arrivals. They contain fingerprints, never a claim.

import { createHash } from 'node:crypto'
import { type Clock, systemClock } from '#main/foundation/clock.ts'
import { ADD_ACCOUNT_TIMEOUT_MS, type BindProvider } from './add-mailbox-attempt.ts'

export { createPkce as mintBindPkce } from '../sign-in/pkce.ts'

export type PendingBindFlow = Readonly<{
  provider: BindProvider
  reconnectAccountId?: string | undefined
  /** Leaves this process only when the claim is redeemed. */
  verifier: string
  attemptId: number
  startedAt: number
  /** Empty if the server cannot be polled. */
  flowRef: string
  expiresAt: number
}>

/** Without a fingerprint when the poll has returned a decline. */
type PollSettlement = Readonly<{ codeHash: string | undefined }>

type Dated<Entry> = Entry & Readonly<{ at: number }>

const LEDGER_LENGTH = 8

export const bindCodeFingerprint = (bindCode: string): string =>
  createHash('sha256').update(bindCode).digest('hex')

export class OauthBindFlowTracker {
  readonly #clock: Pick<Clock, 'now'>
  #pending: PendingBindFlow | null = null
  #highestAttemptId = 0
  #pollSettlements: readonly Dated<PollSettlement & Readonly<{ attemptId: number }>>[] = []
  #postedClaims: readonly Dated<Readonly<{ codeHash: string }>>[] = []

  constructor(clock: Pick<Clock, 'now'> = systemClock) {
    this.#clock = clock
  }

  get pending(): PendingBindFlow | null {
    return this.#pending
  }

  /** Returns false when a later attempt has already begun: no browser may be opened for this one. */
  arm(flow: PendingBindFlow): boolean {
    if (flow.attemptId < this.#highestAttemptId) return false
    this.#highestAttemptId = flow.attemptId
    this.#pending = flow
    return true
  }

  /** Returns the pending flow and forgets it, because a verifier can be used once, successful or not. */
  take(): PendingBindFlow | null {
    const flow = this.#pending
    this.#pending = null
    return flow
  }

  /** With an id, forgets only that attempt. Without one, forgets any attempt and both lists. */
  clear(attemptId?: number): void {
    if (attemptId === undefined) {
      this.#pollSettlements = []
      this.#postedClaims = []
    }
    if (attemptId === undefined || this.#pending?.attemptId === attemptId) this.#pending = null
  }

  markSettledByPoll(attemptId: number, bindCode?: string): void {
    const codeHash = bindCode ? bindCodeFingerprint(bindCode) : undefined
    this.#pollSettlements = this.#append(this.#pollSettlements, { attemptId, codeHash })
  }

  pollSettlement(attemptId: number): PollSettlement | null {
    const settlement = this.#recent(this.#pollSettlements).find(entry => entry.attemptId === attemptId)
    return settlement ? { codeHash: settlement.codeHash } : null
  }

  markClaimPosted(bindCode: string): void {
    this.#postedClaims = this.#append(this.#postedClaims, { codeHash: bindCodeFingerprint(bindCode) })
  }

  wasClaimPosted(bindCode: string): boolean {
    const codeHash = bindCodeFingerprint(bindCode)
    return this.#recent(this.#postedClaims).some(entry => entry.codeHash === codeHash)
  }

  #append<Entry>(ledger: readonly Dated<Entry>[], entry: Entry): readonly Dated<Entry>[] {
    return [...ledger, { ...entry, at: this.#clock.now() }].slice(-LEDGER_LENGTH)
  }

  #recent<Entry>(ledger: readonly Dated<Entry>[]): readonly Dated<Entry>[] {
    return ledger.filter(({ at }) => this.#clock.now() - at <= ADD_ACCOUNT_TIMEOUT_MS)
  }
}
