// The wait for the browser while a Gmail or Outlook mailbox is added or reconnected: one attempt at a time, with a
// deadline. Ids only rise, so a slow launch or an old browser tab never disturbs a later attempt.

import { type Clock, SingleTimer, systemClock } from '#main/foundation/clock.ts'

export type BindProvider = 'google' | 'outlook'

type Attempt = Readonly<{ id: number; provider: BindProvider; reconnectAccountId: string | undefined }>

type TrackerOptions = Readonly<{
  onPendingChanged(provider: BindProvider | null): void
  /** `lastAttemptId` tells which attempt it was. */
  onTimeout(provider: BindProvider, reconnectAccountId?: string): void
  timeoutMs?: number
  clock?: Clock
}>

type AttemptMatch = Readonly<{ attemptId?: number | undefined; provider?: BindProvider | undefined }>

/** Longer than the five minutes for which a claim lives. */
export const ADD_ACCOUNT_TIMEOUT_MS = 6 * 60_000

const LONGEST_ADDRESS = 254

export class AddAccountAttemptTracker {
  readonly #options: TrackerOptions
  readonly #deadline: SingleTimer
  #pending: Attempt | undefined
  #armedId = 0
  #mintedId: number

  constructor(options: TrackerOptions) {
    const { clock = systemClock } = options
    this.#options = options
    this.#deadline = new SingleTimer(clock)
    // A browser tab outlives the application: its id must not be that of an attempt after the next start.
    this.#mintedId = Math.floor(clock.now() / 1000)
  }

  get pendingProvider(): BindProvider | null {
    return this.#pending?.provider ?? null
  }

  get pendingAttemptId(): number | null {
    return this.#pending?.id ?? null
  }

  /** Also of an attempt that has ended. */
  get lastAttemptId(): number | null {
    return this.#armedId || null
  }

  /** Before the launch, which carries the id to the browser. */
  mintId(): number {
    return ++this.#mintedId
  }

  start(provider: BindProvider, attemptId: number, reconnectAccountId?: string): void {
    if (attemptId < this.#armedId) return
    this.#armedId = attemptId
    this.#pending = { id: attemptId, provider, reconnectAccountId }
    this.#armDeadline(this.#pending)
    this.#options.onPendingChanged(provider)
  }

  /** Gives the attempt its whole time again. False unless it is the pending one. */
  extend(attemptId: number): boolean {
    if (this.#pending?.id !== attemptId) return false
    this.#armDeadline(this.#pending)
    return true
  }

  /** Ends the pending attempt and answers its provider, unless `match` names another. */
  settle({ attemptId, provider }: AttemptMatch = {}): BindProvider | null {
    const pending = this.#pending
    if (!pending) return null
    if ((attemptId ?? pending.id) !== pending.id || (provider ?? pending.provider) !== pending.provider)
      return null
    this.dispose()
    this.#options.onPendingChanged(null)
    return pending.provider
  }

  /** Ends the attempt and tells nobody. */
  dispose(): void {
    this.#deadline.cancel()
    this.#pending = undefined
  }

  #armDeadline({ provider, reconnectAccountId }: Attempt): void {
    this.#deadline.arm(this.#options.timeoutMs ?? ADD_ACCOUNT_TIMEOUT_MS, () => {
      this.settle()
      this.#options.onTimeout(provider, reconnectAccountId)
    })
  }
}

/** The address that the consent page preselects, when it is one. */
export const normalizeLoginHint = (hint: unknown): string | undefined => {
  const address = typeof hint === 'string' ? hint.trim() : ''
  return address.length <= LONGEST_ADDRESS && /^[^\s@]+@[^\s@]+$/.test(address) ? address : undefined
}

/** The attempt that a link names, when it names one. */
export const parseAttemptId = (text: string | undefined): number | undefined =>
  /^[1-9]\d*$/.test(text ?? '') ? Number(text) : undefined
