// Tells the workers whether changes may leave: none without a network, one at a time while that is in doubt, and with
// longer pauses while the backend is failing. It learns from real traffic, from the windows, and from probes of its own.

import { type Clock, SingleTimer, systemClock } from '#main/foundation/clock.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import type { Log } from '#shared/types/log.ts'
import type { NetworkState } from '#shared/types/op-queue.ts'
import { callListener } from '../queue-log.ts'

export type NetworkSignal =
  /**
   * `responseComplete` is false for a stream of which only the headers have arrived, `isRecord` for a page in place of
   * what the backend would answer.
   */
  | Readonly<{ kind: 'ok'; responseComplete?: boolean; isRecord?: boolean | undefined }>
  | Readonly<{ kind: 'http4xx' | 'provider5xx'; status: number }>
  | Readonly<{ kind: 'http5xx' | 'timeout' | 'network' | 'read_failed' }>

export type NetworkProbe = (signal: AbortSignal) => Promise<Pick<NetworkSignal, 'kind'>>

type Options = Readonly<{ logger?: Log; clock?: Clock; onBootTransportStall?: (stallMs: number) => void }>

/**
 * Within this time after the start, failures before the first success mean that the device's network is still coming
 * up.
 */
const BOOT_GRACE_MS = 60_000
const BOOT_RETRY_INTERVAL_MS = 5_000
const PROBE_TIMEOUT_MS = 8_000
const FAILURE_PROBE_DEBOUNCE_MS = 5_000
const OFFLINE_REPROBE_INTERVAL_MS = 30_000
const DEGRADED_FAILURE_WINDOW_MS = 60_000
const DEGRADED_FAILURE_THRESHOLD = 3
const ONLINE_FROM_DEGRADED_THRESHOLD = 2

/**
 * After this many pages in a row the network counts as closed: it shows its own page to everyone who has not signed in
 * to it.
 */
const CLOSED_NETWORK_PAGES = 3

const DISPATCH_BUDGETS = {
  unknown: 'one',
  recovering: 'one',
  online: 'all',
  degraded: 'all',
  offline: 'none',
} as const

export class NetworkStateMonitor {
  readonly #log: Log
  readonly #clock: Clock
  readonly #onBootTransportStall: Options['onBootTransportStall']
  readonly #bootAt: number
  readonly #listeners = new Set<(state: NetworkState) => void>()
  /** Armed while a probe is in flight. */
  readonly #watchdog: SingleTimer
  readonly #offlineReprobe: SingleTimer
  readonly #bootRetry: SingleTimer
  #state: NetworkState = 'unknown'
  #successRun = 0
  #serverFailureTimes: readonly number[] = []
  #probe: NetworkProbe | undefined
  #probeAbort: AbortController | undefined
  #firstProbeAt: number | undefined
  #lastFailureProbeAt = Number.NEGATIVE_INFINITY
  #isNavigatorOffline = false
  #pageRun = 0
  #hasEverSucceeded = false
  #hasAbsorbedFailure = false
  #isDisposed = false

  constructor({ logger, clock = systemClock, onBootTransportStall }: Options = {}) {
    this.#log = taggedLog('[NetworkGate]', logger)
    this.#clock = clock
    this.#onBootTransportStall = onBootTransportStall
    this.#bootAt = clock.elapsedMs()
    this.#watchdog = new SingleTimer(clock)
    this.#offlineReprobe = new SingleTimer(clock)
    this.#bootRetry = new SingleTimer(clock)
  }

  state(): NetworkState {
    return this.#state
  }

  shouldDispatch(): boolean {
    return this.#state !== 'offline'
  }

  dispatchBudget(): 'none' | 'one' | 'all' {
    return DISPATCH_BUDGETS[this.#state]
  }

  backoffMultiplier(): number {
    return this.#state === 'degraded' ? 2 : 1
  }

  navigatorAssertedOffline(): boolean {
    return this.#isNavigatorOffline
  }

  /** Returns the function that ends the subscription. */
  onChange(listener: (state: NetworkState) => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  /** Probes the network for the first time. The probe of the first call serves for all later ones. */
  async startProbe(probe: NetworkProbe): Promise<void> {
    if (this.#probe) return
    this.#probe = probe
    await this.kickReprobe(probe)
  }

  /** Probes the network, unless a probe is in flight. Never fails. */
  async kickReprobe(probe: NetworkProbe): Promise<void> {
    if (this.#isDisposed || this.#watchdog.isArmed) return
    this.#firstProbeAt ??= this.#clock.elapsedMs()
    const abort = new AbortController()
    this.#probeAbort = abort
    this.#watchdog.arm(PROBE_TIMEOUT_MS, () => this.#abandonProbe())
    let kind: NetworkSignal['kind'] = 'network'
    try {
      kind = (await probe(abort.signal)).kind
    } catch (error) {
      if (abort.signal.aborted) return
      this.#log.warn('Probe threw — treating as offline', { msg: error })
    }
    if (abort.signal.aborted)
      return this.#log.info(`Probe outcome arrived after watchdog — discarding late ${kind}`)
    this.#watchdog.cancel()
    this.#applyProbeResult(kind)
  }

  report(signal: NetworkSignal): void {
    switch (signal.kind) {
      case 'ok':
        if (this.#opensClosedNetwork(signal.isRecord)) this.#transition('recovering', 'network_opened')
        else if (signal.responseComplete === false) this.#noteReachable('http_ok')
        else this.#noteSuccess('http_ok')
        return
      case 'http4xx':
        this.#noteSuccess(`http_4xx_${signal.status}`)
        return
      case 'provider5xx':
        this.#noteSuccess(`provider_5xx_${signal.status}`)
        return
      case 'http5xx':
        this.#noteServerFailure('http_5xx')
        return
      case 'timeout':
        if (this.dispatchBudget() === 'all') this.#noteServerFailure('timeout')
        this.#noteTransportFailure('timeout')
        return
      case 'network':
        this.#noteTransportFailure('network')
        return
      case 'read_failed':
        this.#successRun = 0
    }
  }

  reportNavigator(isOnline: boolean): void {
    // A backend on this device answers without a network too, so whatever has proved the network since counts for
    // nothing.
    const isUnproved = this.#isNavigatorOffline && this.#state === 'online'
    this.#isNavigatorOffline = !isOnline
    if (!isOnline) this.#transition('offline', 'navigator_offline')
    else if (this.#state === 'offline' || this.#state === 'unknown' || isUnproved)
      this.#transition('recovering', 'navigator_online')
  }

  dispose(): void {
    this.#isDisposed = true
    for (const timer of [this.#watchdog, this.#offlineReprobe, this.#bootRetry]) timer.cancel()
    this.#probeAbort?.abort()
    this.#listeners.clear()
  }

  /**
   * Whether the backend answers again after the pages of a closed network. Such a network counts as online all the
   * time, so no listener would be told that the backend is back.
   */
  #opensClosedNetwork(isRecord: boolean | undefined): boolean {
    const wasClosed = this.#pageRun >= CLOSED_NETWORK_PAGES
    if (isRecord !== undefined) this.#pageRun = isRecord ? 0 : this.#pageRun + 1
    return wasClosed && isRecord === true && this.#state === 'online'
  }

  /** Notes an answer that proves the network, but not that the backend is well again. */
  #noteReachable(cause: string): void {
    this.#endBootGrace()
    if (this.#state !== 'degraded') this.#transition('online', cause)
  }

  #noteSuccess(cause: string): void {
    this.#successRun += 1
    this.#noteReachable(cause)
    if (this.#successRun >= ONLINE_FROM_DEGRADED_THRESHOLD) this.#transition('online', cause)
  }

  #noteServerFailure(cause: string): void {
    const now = this.#clock.elapsedMs()
    this.#successRun = 0
    this.#serverFailureTimes = [...this.#serverFailureTimes, now].filter(
      time => now - time <= DEGRADED_FAILURE_WINDOW_MS,
    )
    if (this.#state === 'recovering') this.#transition('offline', cause)
    else if (this.#state !== 'offline' && this.#serverFailureTimes.length >= DEGRADED_FAILURE_THRESHOLD)
      this.#transition('degraded', cause)
  }

  #noteTransportFailure(cause: string): void {
    this.#successRun = 0
    if (this.#state === 'offline') return
    if (this.dispatchBudget() === 'all') this.#probeAfterFailure(cause)
    else if (!this.#absorbInBootGrace('business_failure')) this.#transition('offline', cause)
  }

  /** Lets a probe decide: one failed request does not mean that a working network is lost. */
  #probeAfterFailure(cause: string): void {
    if (this.#isDisposed) return
    if (!this.#probe) {
      this.#log.warn('Failure but no probe configured — falling to offline')
      this.#transition('offline', cause)
      return
    }
    const now = this.#clock.elapsedMs()
    if (now - this.#lastFailureProbeAt < FAILURE_PROBE_DEBOUNCE_MS || this.#watchdog.isArmed) return
    this.#lastFailureProbeAt = now
    this.#log.info('Kicking probe to arbitrate failure', { state: this.#state })
    void this.kickReprobe(this.#probe)
  }

  #applyProbeResult(kind: NetworkSignal['kind']): void {
    if (kind === 'ok') this.#noteReachable('probe_ok')
    else if (kind !== 'timeout' && kind !== 'network')
      this.#log.info(`Probe returned ${kind} — leaving state ${this.#state} unchanged (server-side, not net)`)
    else if (!this.#absorbInBootGrace(`probe_${kind}`)) this.#transition('offline', `probe_${kind}`)
  }

  #abandonProbe(): void {
    this.#probeAbort?.abort()
    if (this.#absorbInBootGrace('probe_watchdog')) return
    this.#log.warn(`Probe watchdog tripped state:${this.#state} — falling to offline`)
    if (this.#state === 'offline') this.#scheduleOfflineReprobe()
    else this.#transition('offline', 'probe_timeout')
  }

  /**
   * Probes again and again while offline. This finds a backend that is back although the system never reported the
   * network as lost.
   */
  #scheduleOfflineReprobe(): void {
    this.#offlineReprobe.cancel()
    const probe = this.#probe
    if (this.#isDisposed || !probe || this.#isNavigatorOffline || this.#state !== 'offline') return
    this.#offlineReprobe.arm(
      OFFLINE_REPROBE_INTERVAL_MS,
      () => void this.kickReprobe(probe).then(() => this.#scheduleOfflineReprobe()),
    )
  }

  #absorbInBootGrace(cause: string): boolean {
    const elapsedMs = this.#clock.elapsedMs() - this.#bootAt
    if (this.#hasEverSucceeded || elapsedMs >= BOOT_GRACE_MS) return false
    this.#hasAbsorbedFailure = true
    this.#log.warn('Failure during boot grace — offline suppressed', { cause, state: this.#state, elapsedMs })
    this.#scheduleBootRetry()
    return true
  }

  #scheduleBootRetry(): void {
    if (this.#isDisposed || this.#hasEverSucceeded || this.#bootRetry.isArmed) return
    this.#bootRetry.arm(BOOT_RETRY_INTERVAL_MS, () => void this.#retryInBootGrace())
  }

  async #retryInBootGrace(): Promise<void> {
    if (this.#clock.elapsedMs() - this.#bootAt >= BOOT_GRACE_MS) {
      this.#log.warn('Boot grace expired with zero ok — falling to offline')
      return this.#transition('offline', 'boot_grace_expired')
    }
    if (this.#probe) await this.kickReprobe(this.#probe)
    if (!this.#probe || this.#state !== 'offline') this.#scheduleBootRetry()
  }

  #endBootGrace(): void {
    if (this.#hasEverSucceeded) return
    this.#hasEverSucceeded = true
    this.#bootRetry.cancel()
    if (!this.#hasAbsorbedFailure) return
    const stallMs = this.#clock.elapsedMs() - (this.#firstProbeAt ?? this.#bootAt)
    this.#log.info('Boot transport stall recovered', { stallMs })
    callListener(this.#log, 'onBootTransportStall listener', () => this.#onBootTransportStall?.(stallMs))
  }

  #transition(next: NetworkState, cause: string): void {
    const previous = this.#state
    if (next === previous) return
    this.#state = next
    if (next === 'online' || next === 'recovering') this.#serverFailureTimes = []
    if (next !== 'degraded') this.#successRun = 0
    this.#scheduleOfflineReprobe()
    this.#log.info('Transition', { from: previous, to: next, cause })
    for (const listener of [...this.#listeners]) callListener(this.#log, 'Listener', () => listener(next))
  }
}
