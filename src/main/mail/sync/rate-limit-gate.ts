// Knows which accounts background work leaves alone for now, and whose mail provider is failing. The sync engine, the
// operation queue and the body prefetch share one gate. Nothing of it outlives the process.

import { type Clock, systemClock } from '#main/foundation/clock.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { providerSyncBackoffMs } from '#main/foundation/provider-outage.ts'
import { canonicalPlatform, type ProviderKind, providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import type { ProviderHealthSnapshot } from '#shared/types/mail-events.ts'

const DEFAULT_BACKOFF_MS = 30_000

type Cause = Readonly<{ provider: ProviderKind | 'unknown'; reason: string }>

/** `strikes` counts the reports that started a back-off. */
type Outage = Cause & Readonly<{ strikes: number; since: number }>

export type ProviderHealthChange = Cause &
  Readonly<{ accountId: string }> &
  Readonly<{ from: 'healthy'; to: 'degraded' } | { from: 'degraded'; to: 'healthy'; degradedMs: number }>

type OutageReport = Readonly<{
  provider?: string | null | undefined
  reason?: string | null | undefined
  retryAfterMs?: number | null | undefined
  /** False marks the account as degraded without holding anything back. */
  backoff?: boolean
}>

type HealthListener = (change: ProviderHealthChange) => void

type GateClock = Pick<Clock, 'now' | 'elapsedMs'>

/**
 * The end of a back-off by two clocks: the system's can be set back, and the other one stands still while the computer
 * sleeps.
 */
type Window = Readonly<{ endsAtMs: number; endsAtElapsedMs: number }>

export class RateLimitGate {
  readonly #clock: GateClock
  readonly #windows = new Map<string, Window>()
  readonly #outages = new Map<string, Outage>()
  readonly #lastOkAt = new Map<string, number>()
  readonly #listeners = new Set<HealthListener>()

  constructor(clock: GateClock = systemClock) {
    this.#clock = clock
  }

  /** Starts a back-off. Never shortens one that is running. */
  recordThrottle(accountId: string, retryAfterMs?: number | null): void {
    if (!accountId) return
    const waitMs = retryAfterMs && retryAfterMs > 0 ? retryAfterMs : DEFAULT_BACKOFF_MS
    if (waitMs <= this.#leftMs(accountId)) return
    const { now, elapsedMs } = this.#clock
    this.#windows.set(accountId, { endsAtMs: now() + waitMs, endsAtElapsedMs: elapsedMs() + waitMs })
  }

  /** Returns the end of the back-off in epoch milliseconds. */
  throttledUntil(accountId: string): number | null {
    const leftMs = this.#leftMs(accountId)
    if (leftMs > 0) return this.#clock.now() + leftMs
    this.#windows.delete(accountId)
    return null
  }

  isThrottled(accountId: string): boolean {
    return this.throttledUntil(accountId) !== null
  }

  throttledAccountIds(): readonly string[] {
    return [...this.#windows.keys()].filter(accountId => this.isThrottled(accountId))
  }

  /** Forgets an account. Announces nothing: the account is gone, not healthy. */
  clear(accountId: string): void {
    this.#windows.delete(accountId)
    this.#outages.delete(accountId)
    this.#lastOkAt.delete(accountId)
  }

  /** Notes an outage, and returns the back-off that it has started, in milliseconds. */
  recordProviderOutage(accountId: string, report: OutageReport = {}): number {
    if (!accountId) return 0
    const { backoff = true, retryAfterMs } = report
    const known = this.#outages.get(accountId)
    const outage = known ?? {
      strikes: 0,
      since: this.#clock.now(),
      provider: canonicalPlatform(report.provider) ?? providerKindFromAccountId(accountId),
      reason: report.reason || 'provider_outage',
    }
    const strikes = outage.strikes + Number(backoff)
    const delayMs = backoff ? providerSyncBackoffMs(strikes, retryAfterMs) : 0
    if (backoff) this.recordThrottle(accountId, delayMs)
    this.#outages.set(accountId, { ...outage, strikes })
    const { provider, reason } = outage
    if (!known) this.#announce({ accountId, from: 'healthy', to: 'degraded', provider, reason })
    return delayMs
  }

  /** Ends an outage. A running back-off stays in force. */
  recordProviderRecovered(accountId: string): void {
    if (!accountId) return
    this.#lastOkAt.set(accountId, this.#clock.now())
    const outage = this.#outages.get(accountId)
    if (!outage) return
    this.#outages.delete(accountId)
    const { provider, reason, since } = outage
    const degradedMs = this.#clock.now() - since
    this.#announce({ accountId, from: 'degraded', to: 'healthy', provider, reason, degradedMs })
  }

  isProviderDegraded(accountId: string): boolean {
    return this.#outages.has(accountId)
  }

  providerHealthSnapshot(): ProviderHealthSnapshot {
    return {
      degraded: [...this.#outages].map(([accountId, { provider, reason, since }]) => ({
        accountId,
        provider,
        state: 'degraded',
        reason,
        since,
        lastOkAt: this.#lastOkAt.get(accountId) ?? null,
      })),
    }
  }

  /** Returns the function that ends the subscription. */
  onProviderHealthChange(listener: HealthListener): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  #leftMs(accountId: string): number {
    const window = this.#windows.get(accountId)
    if (!window) return 0
    return Math.min(window.endsAtMs - this.#clock.now(), window.endsAtElapsedMs - this.#clock.elapsedMs())
  }

  #announce(change: ProviderHealthChange): void {
    for (const listener of [...this.#listeners]) {
      try {
        listener(change)
      } catch (error) {
        getLogger('main').debug('[RateLimitGate] health listener failed', { reason: error })
      }
    }
  }
}
