// Keeps the live debts of the unread ledger, and the fuse that ends those which no snapshot ever retires.

import type { WriteTiming } from '#main/mail-api/actions/write-timing.ts'
import type { Log } from '#shared/types/log.ts'
import type { AccountFolder } from './raw-unread.ts'

export type OpStatuses = ReadonlyMap<string, 'queued' | 'running' | 'absent'>

/** What one change has changed in the unread count of one folder. */
export type NewDebt = AccountFolder &
  Readonly<{
    delta: number
    opId: string
    /** Links the halves of a removal and its undo. */
    pairId?: number
  }> &
  Readonly<
    | { kind: 'confirmed'; timing: WriteTiming }
    /** The cache has the change, but the server does not have it yet. */
    | { kind: 'unconfirmed' }
    /** A removal that was undone while the server may have been carrying it out. */
    | { kind: 'pending-settle' }
  >

export type Debt = NewDebt & Readonly<{ createdMono: number; fuseDeadlineMono: number }>

export type Coverage = 'included' | 'excluded' | 'ambiguous'

type DebtsOptions = Readonly<{
  logger: Log
  nowMono: () => number
  fuseMs: number
  onChange: () => void
  onFused: () => void
}>

/** Whether counts that the server computed at this time contain a write. */
export const coverageOfWrite = (timing: WriteTiming, computedAt: number): Coverage => {
  if (computedAt >= timing.acceptedAt) return 'included'
  return computedAt < timing.providerRequestStartedAt ? 'excluded' : 'ambiguous'
}

export const coverageOfDebt = (debt: Debt, computedAt: number, opStatuses: OpStatuses): Coverage => {
  if (debt.kind === 'confirmed') return coverageOfWrite(debt.timing, computedAt)
  return debt.kind === 'unconfirmed' && opStatuses.get(debt.opId) === 'queued' ? 'excluded' : 'ambiguous'
}

export class Debts {
  readonly #options: DebtsOptions
  #live: readonly Debt[] = []
  #fuseTimer: NodeJS.Timeout | undefined

  constructor(options: DebtsOptions) {
    this.#options = options
  }

  /** The debts in the order of their booking. */
  get live(): readonly Debt[] {
    return this.#live
  }

  book(debts: readonly NewDebt[]): void {
    if (debts.length === 0) return
    const createdMono = this.#options.nowMono()
    const fuseDeadlineMono = createdMono + this.#options.fuseMs
    this.#replace([...this.#live, ...debts.map(debt => ({ ...debt, createdMono, fuseDeadlineMono }))])
  }

  /** Confirms debts. They keep their fuse. */
  confirm(matches: (debt: Debt) => boolean, timing: WriteTiming): void {
    if (!this.#live.some(matches)) return
    this.#replace(this.#live.map(debt => (matches(debt) ? { ...debt, kind: 'confirmed', timing } : debt)))
  }

  /** Returns how many debts were dropped. */
  drop(matches: (debt: Debt) => boolean): number {
    const kept = this.#live.filter(debt => !matches(debt))
    const count = this.#live.length - kept.length
    if (count > 0) this.#replace(kept)
    return count
  }

  clear(): void {
    this.#replace([])
  }

  #replace(debts: readonly Debt[]): void {
    this.#live = debts
    this.#options.onChange()
    this.#armFuse()
  }

  #armFuse(): void {
    clearTimeout(this.#fuseTimer)
    // All fuses are equally long, so the oldest debt has the earliest deadline.
    const [oldest] = this.#live
    if (!oldest) return
    const delayMs = Math.max(0, oldest.fuseDeadlineMono - this.#options.nowMono())
    this.#fuseTimer = setTimeout(() => this.#dropExpired(), delayMs).unref()
  }

  #dropExpired(): void {
    const { logger, nowMono, onFused } = this.#options
    const now = nowMono()
    const isExpired = (debt: Debt) => debt.fuseDeadlineMono <= now
    for (const { accountId, folderId, opId, kind, delta, createdMono } of this.#live.filter(isExpired)) {
      logger.warn('[UnreadLedger] Debt fused', {
        accountId,
        folderId,
        opId,
        kind,
        delta,
        ageMs: Math.round(now - createdMono),
        reason: 'fuse',
      })
    }
    if (this.drop(isExpired) > 0) onFused()
    else this.#armFuse()
  }
}
