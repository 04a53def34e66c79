// Waits for the browser while a Gmail or Outlook account is added or reconnected: one attempt at a time, with a
// deadline. The ids of attempts only increase, so a slow start or an old browser tab never disturbs a later attempt.

import { type Clock, SingleTimer, systemClock } from '#main/foundation/clock.ts'

export type BindProvider = 'google' | 'outlook'

type Attempt = Readonly<{ id: number; provider: BindProvider; reconnectAccountId: string | undefined }>

type TrackerOptions = Readonly<{
  onPendingChanged(provider: BindProvider | null): void
  /** `lastAttemptId` is the attempt that has timed out. */
  onTimeout(provider: BindProvider, reconnectAccountId?: string): void
  timeoutMs?: number
  clock?: Clock
}>

type AttemptMatch = Readonly<{ attemptId?: number | undefined; provider?: BindProvider | undefined }>

/** Longer than the five minutes for which a claim is valid. */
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
    // A browser tab can be open longer than the application runs, so its id must not be used again after the next
    // start.
    this.#mintedId = Math.floor(clock.now() / 1000)
  }

  get pendingProvider(): BindProvider | null {
    return this.#pending?.provider ?? null
  }

  get pendingAttemptId(): number | null {
    return this.#pending?.id ?? null
  }

  /** The id of the newest attempt, also after its end. */
  get lastAttemptId(): number | null {
    return this.#armedId || null
  }

  /** Creates the id before the browser opens, because the address contains it. */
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

  /** Starts the deadline of the attempt again. Returns false unless the attempt is pending. */
  extend(attemptId: number): boolean {
    if (this.#pending?.id !== attemptId) return false
    this.#armDeadline(this.#pending)
    return true
  }

  /** Ends the pending attempt and returns its provider. Does nothing if `match` names another attempt. */
  settle({ attemptId, provider }: AttemptMatch = {}): BindProvider | null {
    const pending = this.#pending
    if (!pending) return null
    if ((attemptId ?? pending.id) !== pending.id || (provider ?? pending.provider) !== pending.provider)
      return null
    this.dispose()
    this.#options.onPendingChanged(null)
    return pending.provider
  }

  /** Ends the attempt without calling a listener. */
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

/** Returns the address that the consent page preselects, if it is a valid one. */
export const normalizeLoginHint = (hint: unknown): string | undefined => {
  const address = typeof hint === 'string' ? hint.trim() : ''
  return address.length <= LONGEST_ADDRESS && /^[^\s@]+@[^\s@]+$/.test(address) ? address : undefined
}

/** Reads the id of the attempt from a link, if it contains one. */
export const parseAttemptId = (text: string | undefined): number | undefined =>
  /^[1-9]\d*$/.test(text ?? '') ? Number(text) : undefined
