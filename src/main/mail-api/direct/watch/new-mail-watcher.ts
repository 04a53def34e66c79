// Tells the backend about new mail in an IMAP account, which only a device can see. The backend chooses one of the
// user's devices for that, and this loop takes part for one account. The lists on this device are updated by the sync
// engine.

import { randomUUID } from 'node:crypto'
import { type CancelTimer, type Clock, systemClock } from '#main/foundation/clock.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { classifyImapFailure } from '../classify-failure.ts'
import type { WatcherWiring, WatchOutcome, WatchTransition } from '../runtime/watcher-wiring.ts'
import { InboxWatch, type TickResult } from './inbox-watch.ts'

type WatchState = 'connected' | 'standby' | 'idle_lost' | 'reconnecting' | 'paused' | 'credential_invalid'

type TickEnd = Readonly<{
  outcome: Omit<WatchOutcome, 'durationMs'>
  state: WatchState
  reason?: string
  nextTickMs: number
}>

const FIRST_TICK_MS = 1000
/** Shorter than the time for which a heartbeat confirms the login. */
const BASE_INTERVAL_MS = 60_000
const STANDBY_MAX_MS = 5 * 60_000
const FAILURE_MAX_MS = 15 * 60_000
const AUTH_BACKOFF_MS = 60 * 60_000

const log = getLogger('main')

export class NativeMailWatcher {
  readonly #wiring: WatcherWiring
  readonly #timers: Pick<Clock, 'startTimer'>
  readonly #watch: InboxWatch
  readonly #instanceId = randomUUID()
  #tickSequence = 0
  #lastTickStartedAtMs: number | undefined
  #cancelTimer: CancelTimer | undefined
  #isRunning = false
  #isClosed = false
  #failures = 0
  #standbyStreak = 0
  #reported: WatchTransition | undefined

  constructor(wiring: WatcherWiring, timers: Pick<Clock, 'startTimer'> = systemClock) {
    this.#wiring = wiring
    this.#timers = timers
    this.#watch = new InboxWatch(wiring.deviceId, wiring.request)
  }

  start(): void {
    if (!this.#isRunning && !this.#cancelTimer) this.#schedule(FIRST_TICK_MS)
  }

  /** Never rejects. Does nothing while another tick runs. */
  async tick(trigger?: string, tickOrigin: 'manual' | 'timer' = 'manual'): Promise<void> {
    if (this.#isClosed || this.#isRunning) return
    this.#cancelTimer?.()
    this.#isRunning = true
    const startedAtMs = performance.now()
    const details = {
      watcherInstanceId: this.#instanceId,
      tickOrigin,
      tickSequence: ++this.#tickSequence,
      ...(this.#lastTickStartedAtMs !== undefined && { intervalMs: startedAtMs - this.#lastTickStartedAtMs }),
      trigger: trigger ?? (this.#failures > 0 ? 'reconnect' : 'poll'),
      attempt: this.#failures + 1,
    }
    this.#lastTickStartedAtMs = startedAtMs

    const result: TickResult = { newMessageCount: 0 }
    const { outcome, state, reason, nextTickMs } = await this.#wiring
      .borrow(imap => this.#watch.run(imap, result))
      .then(
        () => this.#noteSuccess(result),
        (error: unknown) => this.#noteFailure(error, result),
      )
    this.#report(
      { ...details, ...outcome, durationMs: performance.now() - startedAtMs },
      { state, reason, attempt: details.attempt, backoffMs: nextTickMs },
    )
    this.#isRunning = false
    this.#schedule(nextTickMs)
  }

  /**
   * Call this when the network is back. Does nothing after a refused login, which would only be refused
   * again.
   */
  retry(): void {
    if (this.#failures === 0 || this.#reported?.state === 'credential_invalid') return
    void this.tick()
    // A tick that is already running may still fail because of the outage, and the next one should then
    // follow soon.
    this.#failures = 0
  }

  /** Closes for good. The lease is returned in the background. */
  close(): void {
    this.#isClosed = true
    this.#cancelTimer?.()
    this.#watch.close()
  }

  #schedule(delayMs: number): void {
    if (this.#isClosed) return
    this.#cancelTimer = this.#timers.startTimer(delayMs, () => void this.tick(undefined, 'timer'))
  }

  #noteSuccess({ folderCount, newMessageCount, standbyReason, leaseLostReason }: TickResult): TickEnd {
    this.#failures = 0
    this.#standbyStreak = standbyReason ? this.#standbyStreak + 1 : 0
    const counts = folderCount === undefined ? {} : { folderCount, newMessageCount }
    if (standbyReason)
      return {
        outcome: { ...counts, status: 'standby' },
        state: 'standby',
        reason: standbyReason,
        nextTickMs: backoffMs(this.#standbyStreak, STANDBY_MAX_MS),
      }
    if (leaseLostReason)
      return {
        outcome: { ...counts, status: 'lease_lost', errorCode: leaseLostReason },
        state: 'idle_lost',
        reason: leaseLostReason,
        nextTickMs: BASE_INTERVAL_MS,
      }
    return { outcome: { ...counts, status: 'ok' }, state: 'connected', nextTickMs: BASE_INTERVAL_MS }
  }

  async #noteFailure(error: unknown, { folderCount, newMessageCount }: TickResult): Promise<TickEnd> {
    await this.#watch.giveUp()
    this.#failures++
    this.#standbyStreak = 0
    const { status, code, classification } = classifyImapFailure(error)
    const counts = folderCount ? { folderCount, newMessageCount } : {}
    const failure = { outcome: { ...counts, status, errorCode: code, classification }, reason: code }
    if (status === 'auth_failed')
      return { ...failure, state: 'credential_invalid', nextTickMs: AUTH_BACKOFF_MS }
    const nextTickMs = backoffMs(this.#failures, FAILURE_MAX_MS)
    return { ...failure, state: nextTickMs === FAILURE_MAX_MS ? 'paused' : 'reconnecting', nextTickMs }
  }

  #report(outcome: WatchOutcome, transition: WatchTransition): void {
    const { observer } = this.#wiring
    const isChange = transition.state !== this.#reported?.state || transition.reason !== this.#reported.reason
    this.#reported = transition
    try {
      observer.onOutcome(outcome)
      if (isChange) observer.onState(transition)
    } catch (error) {
      log.warn('[NativeMail] Watch observer failed', { reason: error })
    }
  }
}

const backoffMs = (streak: number, maxMs: number): number =>
  Math.min(BASE_INTERVAL_MS * 2 ** (streak - 1), maxMs)
