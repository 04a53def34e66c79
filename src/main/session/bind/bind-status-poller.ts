// Asks the server for the state of a bind, so that it also completes when the browser's link is lost. Only reads: the
// caller redeems the claim.

import { type Clock, SingleTimer, systemClock } from '#main/foundation/clock.ts'
import type { LogFacts } from '#shared/types/log.ts'
import { type BindStatus, OauthBindRefusedError, OauthBindUnsupportedError } from './bind-errors.ts'

type StopReason = 'unsupported' | 'rejected'

type PollerOptions = Readonly<{
  fetchStatus(flowRef: string): Promise<BindStatus>
  onAuthorized(attemptId: number, bindCode: string, provider: string | undefined): void
  onDeclined(attemptId: number, error: string | undefined, provider: string | undefined): void
  /** Called only when the server ends the poll, not when the claim expires. */
  onStopped?(attemptId: number, reason: StopReason): void
  log?: (line: string, facts: LogFacts) => void
  clock?: Clock
}>

type Run = {
  readonly flowRef: string
  readonly attemptId: number
  readonly expiresAt: number
  intervalMs: number
  /** The shortest time between two reads. It stays longer once the server was overloaded. */
  floorMs: number
  isReading: boolean
  lastReadAt: number
}

export const BIND_POLL_INTERVAL_MS = 5_000
const BIND_POLL_MIN_INTERVAL_MS = 2_000
const BIND_POLL_MAX_INTERVAL_MS = 30_000
/** A claim that is read later than this could not be redeemed in time. */
const BIND_POLL_FINAL_READ_LEAD_MS = 5_000
const BIND_POLL_MIN_TAIL_GAP_MS = 1_000
const BIND_POLL_TRANSIENT_HTTP_STATUSES: ReadonlySet<number> = new Set([408, 425, 429])

export class OauthBindStatusPoller {
  readonly #options: PollerOptions
  readonly #clock: Clock
  readonly #timer: SingleTimer
  #run: Run | undefined

  constructor(options: PollerOptions) {
    this.#options = options
    this.#clock = options.clock ?? systemClock
    this.#timer = new SingleTimer(this.#clock)
  }

  get activeAttemptId(): number | null {
    return this.#run?.attemptId ?? null
  }

  /** Replaces any running poll. Returns false when there is no time for a read before the claim expires. */
  start(flowRef: string, attemptId: number, expiresAt: number): boolean {
    const run: Run = {
      flowRef,
      attemptId,
      expiresAt,
      intervalMs: BIND_POLL_INTERVAL_MS,
      floorMs: BIND_POLL_MIN_INTERVAL_MS,
      isReading: false,
      lastReadAt: 0,
    }
    this.#run = run
    this.#schedule(run)
    return this.#run === run
  }

  /** Reads at once, because the user has come back from the browser. */
  poke(): void {
    const run = this.#run
    if (run && this.#clock.now() - run.lastReadAt >= run.floorMs) void this.#tick(run)
  }

  /** With an id, stops only the poll of that attempt. */
  stop(attemptId?: number): void {
    if (attemptId !== undefined && this.#run?.attemptId !== attemptId) return
    this.#timer.cancel()
    this.#run = undefined
  }

  #schedule(run: Run): void {
    const now = this.#clock.now()
    const lastUsefulAt = run.expiresAt - BIND_POLL_FINAL_READ_LEAD_MS
    const regularAt = now + Math.max(run.floorMs, run.intervalMs)
    const fitsFinalRead = lastUsefulAt >= now && lastUsefulAt - run.lastReadAt >= BIND_POLL_MIN_TAIL_GAP_MS
    if (regularAt <= lastUsefulAt || fitsFinalRead)
      this.#timer.arm(Math.min(regularAt, lastUsefulAt) - now, () => void this.#tick(run))
    else this.stop()
  }

  async #tick(run: Run): Promise<void> {
    // The read that is running schedules the next one.
    if (run.isReading) return
    if (this.#clock.now() >= run.expiresAt) return this.stop()
    run.isReading = true
    run.lastReadAt = this.#clock.now()
    const reading = await this.#read(run)
    run.isReading = false
    if (this.#run !== run) return
    if (typeof reading === 'string') this.#giveUp(run, reading)
    else this.#follow(run, reading)
  }

  /** Returns "pending" after a temporary failure. */
  async #read(run: Run): Promise<BindStatus | StopReason> {
    try {
      return await this.#options.fetchStatus(run.flowRef)
    } catch (error) {
      if (error instanceof OauthBindUnsupportedError) return 'unsupported'
      const httpStatus = error instanceof OauthBindRefusedError ? error.httpStatus : 0
      if (BIND_POLL_TRANSIENT_HTTP_STATUSES.has(httpStatus)) this.#backOff(run, httpStatus)
      else if (httpStatus >= 400 && httpStatus < 500) return 'rejected'
      return { stage: 'pending' }
    }
  }

  #backOff(run: Run, httpStatus: number): void {
    run.floorMs = BIND_POLL_MAX_INTERVAL_MS
    this.#options.log?.('bind_poll backoff', {
      attempt: run.attemptId,
      status: httpStatus,
      intervalMs: run.floorMs,
    })
  }

  #giveUp({ attemptId }: Run, reason: StopReason): void {
    this.stop()
    this.#options.log?.('bind_poll stopped', { attempt: attemptId, reason })
    this.#options.onStopped?.(attemptId, reason)
  }

  #follow(run: Run, { stage, bindCode, provider, error, intervalMs }: BindStatus): void {
    if (intervalMs !== undefined)
      run.intervalMs = Math.min(Math.max(intervalMs, BIND_POLL_MIN_INTERVAL_MS), BIND_POLL_MAX_INTERVAL_MS)
    if (stage === 'authorized' && bindCode) {
      this.stop()
      this.#options.onAuthorized(run.attemptId, bindCode, provider)
    } else if (stage === 'declined') {
      this.stop()
      this.#options.onDeclined(run.attemptId, error, provider)
    } else this.#schedule(run)
  }
}
