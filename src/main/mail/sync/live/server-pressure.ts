// Judges from the outcomes of requests whether the backend is in trouble, and how long to leave it alone.

import { isRecent } from '#main/foundation/clock.ts'
import type { NetworkSignal } from '#main/foundation/http/observers.ts'
import type { Log } from '#shared/types/log.ts'

const PRESSURE_FAILURE_THRESHOLD = 3
const PRESSURE_FAILURE_WINDOW_MS = 60_000
const PRESSURE_INITIAL_BACKOFF_MS = 60_000
const PRESSURE_MAX_BACKOFF_MS = 10 * 60_000
const SUCCESSES_TO_RECOVER = 2

export type PressureSignal = Omit<NetworkSignal, 'kind'> &
  Readonly<{
    kind: NetworkSignal['kind'] | 'read_failed'
    /** False for a request without the user's session. */
    authenticated?: boolean
  }>

type PressureOptions = Readonly<{
  logger: Log
  now: () => number
  /** Called when the degraded state or the back-off has changed. */
  onChange: () => void
}>

export class ServerPressure {
  readonly #options: PressureOptions
  #isDegraded = false
  #backoffMs = PRESSURE_INITIAL_BACKOFF_MS
  #successRun = 0
  #failureRun = 0
  #lastFailureAt = 0
  #lastBackoffIncreaseAt = 0
  #nextSweepAt = 0

  constructor(options: PressureOptions) {
    this.#options = options
  }

  get isDegraded(): boolean {
    return this.#isDegraded
  }

  get backoffMs(): number {
    return this.#backoffMs
  }

  report(signal: PressureSignal): void {
    if (signal.kind !== 'read_failed' && !concernsBackend(signal)) return
    if (signal.kind === 'ok') {
      this.#recordSuccess()
      return
    }
    this.#successRun = 0
    if (signal.kind !== 'read_failed' && signal.kind !== 'http4xx') this.#recordFailure()
  }

  setDegraded(isDegraded: boolean): void {
    if (isDegraded === this.#isDegraded) return
    this.#isDegraded = isDegraded
    this.#successRun = 0
    if (isDegraded) {
      this.recordSweep()
    } else {
      this.#failureRun = 0
      this.#backoffMs = PRESSURE_INITIAL_BACKOFF_MS
      this.#nextSweepAt = 0
    }
    this.#options.logger.info('[MailScheduler]', { serverDegraded: isDegraded })
    this.#options.onChange()
  }

  /** Whether the accounts behind the backend may be swept: while it is degraded, only once per back-off. */
  isSweepDue(): boolean {
    const leftMs = this.#nextSweepAt - this.#options.now()
    // A rest that is longer than any back-off means that the system's clock was set back.
    return leftMs <= 0 || leftMs > PRESSURE_MAX_BACKOFF_MS
  }

  recordSweep(): void {
    if (this.#isDegraded) this.#nextSweepAt = this.#options.now() + this.#backoffMs
  }

  #recordSuccess(): void {
    if (!this.#isDegraded) this.#failureRun = 0
    else if (++this.#successRun >= SUCCESSES_TO_RECOVER) this.setDegraded(false)
  }

  #recordFailure(): void {
    const now = this.#options.now()
    this.#failureRun = now - this.#lastFailureAt > PRESSURE_FAILURE_WINDOW_MS ? 1 : this.#failureRun + 1
    this.#lastFailureAt = now
    if (this.#failureRun < PRESSURE_FAILURE_THRESHOLD) return
    if (!this.#isDegraded) {
      this.#lastBackoffIncreaseAt = now
      this.setDegraded(true)
    } else if (!isRecent(this.#lastBackoffIncreaseAt, now, this.#backoffMs)) {
      this.#lastBackoffIncreaseAt = now
      this.#backoffMs = Math.min(this.#backoffMs * 2, PRESSURE_MAX_BACKOFF_MS)
      this.#options.onChange()
    }
  }
}

const concernsBackend = ({
  kind,
  authenticated,
  responseComplete,
  providerAttributed,
}: PressureSignal): boolean =>
  authenticated !== false && responseComplete !== false && !(kind === 'http5xx' && providerAttributed)
