// Keeps the device's copy of the calendar up to date while somebody is signed in, one window at a time.

import { type Clock, SingleTimer, systemClock } from '#main/foundation/clock.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import type { Log } from '#shared/types/log.ts'
import type { CalendarService } from '../calendar-service.ts'
import {
  BG_TIMEOUT_MS,
  CONN_PROBE_INTERVAL_MS,
  DISCONNECTED_PROBE_INTERVAL_MS,
  isAbortError,
  MASTER_TICK_MS,
  PRUNE_INTERVAL_MS,
  RETRY_BASE_MS,
} from '../schedule-rules.ts'
import { BANDS, computeBandSegments, computeKeptSegment, type Segment } from './prefetch-bands.ts'

type PrefetchedCalendar = Pick<
  CalendarService,
  'isCalendarConnected' | 'refreshWindowBackground' | 'pruneCacheOutside'
>

export type CalendarSyncOptions = Readonly<{ service: PrefetchedCalendar; clock?: Clock; log?: Log }>

type Band = (typeof BANDS)[number] & { nextDueMs: number; failCount: number }
type FetchItem = Segment & Readonly<{ kind: 'fetch'; band: Band }>
type WorkItem = FetchItem | (Segment & Readonly<{ kind: 'prune' }>)

const LONGEST_BACKOFF_DOUBLINGS = 6

/** The state from one start to the next stop. Work that still runs afterwards is ignored. */
const createRun = () => ({
  bands: BANDS.map((band): Band => ({ ...band, nextDueMs: 0, failCount: 0 })),
  /** The waiting work by what it does, the oldest first, so that nothing is queued twice. */
  work: new Map<string, WorkItem>(),
  isConnected: false,
  /** Null when there was no check yet. */
  lastProbeAt: null as number | null,
  lastPruneAt: null as number | null,
  lastCycleAt: 0,
  isInCycle: false,
  isDraining: false,
})

type Run = ReturnType<typeof createRun>

export class CalendarSyncScheduler {
  readonly #service: PrefetchedCalendar
  readonly #clock: Clock
  readonly #log: Log
  readonly #tick: SingleTimer
  #run: Run | undefined

  constructor({ service, clock = systemClock, log }: CalendarSyncOptions) {
    this.#service = service
    this.#clock = clock
    this.#log = taggedLog('[CalendarSyncScheduler]', log)
    this.#tick = new SingleTimer(clock)
  }

  start(): void {
    if (this.#run) return
    this.#log.info('start')
    const run = createRun()
    this.#run = run
    this.#runCycles(run)
  }

  /** Does not abort a fetch that has begun. */
  stop(): void {
    if (!this.#run) return
    this.#run = undefined
    this.#tick.cancel()
    this.#log.info('stop')
  }

  /**
   * Checks at once whether a calendar is connected, and fetches everything: the device may have no events of the next
   * months yet.
   */
  notifyConnectionChanged(): void {
    if (!this.#run) return
    makeAllDue(this.#run)
    void this.#cycle(this.#run)
  }

  #runCycles(run: Run): void {
    this.#tick.arm(MASTER_TICK_MS, () => this.#runCycles(run))
    void this.#cycle(run)
  }

  async #cycle(run: Run): Promise<void> {
    if (run.isInCycle) return
    run.isInCycle = true
    const now = this.#clock.now()
    // The system's clock was set back, so all noted times lie in the future.
    if (now < run.lastCycleAt) makeAllDue(run)
    run.lastCycleAt = now
    const canGoOn = await this.#probe(run, now)
    run.isInCycle = false
    if (!canGoOn || !run.isConnected || run !== this.#run) return
    queueDueWork(run, now)
    void this.#drain(run)
  }

  /** Returns false after a failure. The next tick tries again. */
  async #probe(run: Run, now: number): Promise<boolean> {
    const intervalMs = run.isConnected ? CONN_PROBE_INTERVAL_MS : DISCONNECTED_PROBE_INTERVAL_MS
    if (run.lastProbeAt !== null && now - run.lastProbeAt < intervalMs) return true
    // Set before the wait, so that a change of the connection meanwhile causes another check.
    run.lastProbeAt = now
    try {
      run.isConnected = await this.#service.isCalendarConnected()
      return true
    } catch (error) {
      run.lastProbeAt = null
      this.#log.warn('connection_probe_failed', { reason: error })
      return false
    }
  }

  async #drain(run: Run): Promise<void> {
    if (run.isDraining) return
    run.isDraining = true
    while (run === this.#run) {
      const [next] = run.work
      if (!next) break
      const [key, item] = next
      run.work.delete(key)
      if (item.kind === 'prune') await this.#service.pruneCacheOutside(item.start, item.end)
      else await this.#fetch(run, item)
    }
    run.isDraining = false
  }

  async #fetch(run: Run, item: FetchItem): Promise<void> {
    const { band, start, end } = item
    try {
      await this.#service.refreshWindowBackground({ start, end }, { timeoutMs: BG_TIMEOUT_MS })
      band.failCount = 0
    } catch (error) {
      if (run !== this.#run) return
      if (isAbortError(error)) {
        queue(run, item)
        this.#log.info('band_fetch_preempted', { band: band.name, start })
        return
      }
      band.failCount++
      const doublings = Math.min(band.failCount, LONGEST_BACKOFF_DOUBLINGS)
      const backoffMs = Math.min(band.intervalMs, RETRY_BASE_MS * 2 ** doublings)
      band.nextDueMs = Math.min(band.nextDueMs, this.#clock.now() + backoffMs)
      this.#log.warn('band_fetch_failed', {
        band: band.name,
        fails: band.failCount,
        backoffMs,
        start,
        reason: error,
      })
    }
  }
}

const makeAllDue = (run: Run): void => {
  run.lastProbeAt = null
  for (const band of run.bands) band.nextDueMs = 0
}

const queueDueWork = (run: Run, now: number): void => {
  const segments = computeBandSegments(new Date(now))
  for (const band of run.bands.filter(({ nextDueMs }) => nextDueMs <= now)) {
    band.nextDueMs = now + band.intervalMs
    for (const segment of segments[band.name]) queue(run, { kind: 'fetch', band, ...segment })
  }
  if (run.lastPruneAt !== null && now - run.lastPruneAt < PRUNE_INTERVAL_MS) return
  run.lastPruneAt = now
  queue(run, { kind: 'prune', ...computeKeptSegment(new Date(now)) })
}

const queue = ({ work }: Run, item: WorkItem): void => {
  const key = `${item.kind}:${item.start}:${item.end}`
  if (!work.has(key)) work.set(key, item)
}
