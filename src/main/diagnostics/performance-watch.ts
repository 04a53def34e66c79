// Measures how well the main loop keeps up and how loaded the machine is. The hang watchers ask here whether the
// machine slept or stood still. Functions that run at every tick are listed in `OBSERVER_FRAME_FUNCTIONS`, so that a
// stack that was taken at an idle moment blames nobody.

import { freemem } from 'node:os'
import { type ELDHistogram, monitorEventLoopDelay } from 'node:perf_hooks'
import { drainBoundaryStats, setBoundaryRecurrenceSink } from '#main/foundation/boundary-stats.ts'
import type { SystemInfo } from '#main/foundation/device-identity.ts'
import { getLogger } from '#main/foundation/logger.ts'
import {
  assessPressure,
  notePressureCpuSample,
  notePressureRusageSample,
  pressureClassification,
} from '#main/foundation/pressure-monitor.ts'
import { toMib } from '#main/foundation/to-mib.ts'
import type { Tracker } from '#main/foundation/tracking/facade.ts'
import type { Power } from '#platform/system/power.ts'
import type { PagePerformanceStats } from '#shared/types/page-performance.ts'
import { ActiveClock, type ActiveReading } from './active-clock.ts'
import { followGarbageCollection } from './garbage-watch.ts'
import { MachineState } from './machine-state.ts'
import { hourlyBudget } from './rate-limiter.ts'
import { SessionSummary } from './session-summary.ts'
import {
  classifyStall,
  DRIFT_CHECK_INTERVAL_MS,
  FREEZE_CLASSIFY_MS,
  RECENT_STALL_RING_SIZE,
  SUMMARY_INTERVAL_MS,
  SYMPTOM_STALL_MS,
  stallOverlapsWindow,
} from './watch-rules.ts'

export type PerfGauges = Readonly<{
  /** -1 when it cannot be read. */
  dbSizeMb: number
  opQueueDepth: number
}>

export type PerfWatchNeeds = Readonly<{
  power: Pick<Power, 'on' | 'isOnBattery'>
  getSystemInfo: () => SystemInfo
  track: Tracker['track']
}>

/** `atMs` is the end of the stall, when it is noticed. */
type StallRecord = Readonly<{ atMs: number; durationMs: number }>

const LOOP_DELAY_RESOLUTION_MS = 20
const NEVER = Number.MAX_SAFE_INTEGER
const STALL_FIGURES = ['stalls_short', 'stalls_medium', 'stalls_long'] as const

const log = getLogger('main')
const toMs = (nanoseconds: number): number => Math.round(nanoseconds / 1e6)

export class PerfWatch {
  readonly #needs: PerfWatchNeeds
  readonly #machine = new MachineState()
  readonly #activeClock = new ActiveClock(Date.now(), DRIFT_CHECK_INTERVAL_MS)
  // Separate budgets, so that many slow database calls leave room for the stalls.
  readonly #symptomLimiter = hourlyBudget()
  readonly #boundarySymptomLimiter = hourlyBudget()
  #timers: readonly NodeJS.Timeout[] = []
  #hasListeners = false
  #loopDelay: ELDHistogram | undefined
  #lastUsage: NodeJS.ResourceUsage | undefined
  #recentStalls: readonly StallRecord[] = []
  #latestPage: PagePerformanceStats | undefined
  #readGauges: () => PerfGauges | undefined = () => undefined
  #summary = new SessionSummary()

  constructor(needs: PerfWatchNeeds) {
    this.#needs = needs
  }

  start(): void {
    if (this.#timers.length > 0) return
    const { totalMemoryMB, cpuCount, osArch, osType, osVersion } = this.#needs.getSystemInfo()
    log.info('[PerfWatch] Host info', {
      totalMemMb: totalMemoryMB,
      cpuCount,
      arch: osArch,
      os: `${osType}_${osVersion}`,
    })
    this.#loopDelay = monitorEventLoopDelay({ resolution: LOOP_DELAY_RESOLUTION_MS })
    this.#loopDelay.enable()
    this.#activeClock.skipTo(Date.now())
    const perfDriftTick = () => this._onClockTick()
    const perfSummaryTick = () => this._emitSummary()
    this.#timers = [
      setInterval(perfDriftTick, DRIFT_CHECK_INTERVAL_MS).unref(),
      setInterval(perfSummaryTick, SUMMARY_INTERVAL_MS).unref(),
    ]
    if (this.#hasListeners) return
    this.#hasListeners = true
    this.#machine.follow(this.#needs.power, now => this.#activeClock.skipTo(now))
    followGarbageCollection()
    this.#reportRecurringBoundaries()
  }

  /** Sends what was measured since the last summary, so it must run before the usage events end. */
  stop(): void {
    if (this.#timers.length === 0) return
    for (const timer of this.#timers) clearInterval(timer)
    this.#timers = []
    this.#summary.foldBoundaryStats(drainBoundaryStats())
    this._emitSummary()
    this.#loopDelay?.disable()
    this.#loopDelay = undefined
  }

  setGaugeProvider(read: () => PerfGauges | undefined): void {
    this.#readGauges = read
  }

  onRendererStats(stats: PagePerformanceStats): void {
    this.#latestPage = stats
    this.#summary.add({
      renderer_long_frames: stats.longFrames,
      renderer_long_frame_total_ms: Math.round(stats.longFrameTotalMs),
    })
    this.#summary.raise({
      renderer_long_frame_max_ms: Math.round(stats.longFrameMaxMs),
      renderer_heap_max_mb: stats.heapUsedMb,
      renderer_list_rows_max: stats.listRows,
      renderer_thread_cache_max: stats.threadCacheEntries,
    })
  }

  /**
   * Returns the figures of one heartbeat line. They cover the time since the last call, so there can be only one
   * caller.
   */
  readHeartbeatStats(): Readonly<Record<string, number>> {
    const freeMb = toMib(freemem())
    this.#summary.noteFreeMemory(freeMb)
    this.#summary.raise({ main_heap_max_mb: toMib(process.memoryUsage().heapUsed) })
    const boundaries = drainBoundaryStats()
    this.#summary.foldBoundaryStats(boundaries)
    return { ...this.#readLoopDelay(), sys_free_mb: freeMb, ...describePage(this.#latestPage), ...boundaries }
  }

  isSuspendedOrInResumeGrace(nowMs: number): boolean {
    return this.#machine.isSuspended || this.#machine.isInResumeGrace(nowMs)
  }

  isScreenLocked(): boolean {
    return this.#machine.isScreenLocked
  }

  /** Returns -1 when the machine has not slept in this run. */
  sinceResumeS(nowMs: number): number {
    return this.#machine.sinceResumeS(nowMs)
  }

  msSinceLastStall(nowMs: number): number {
    const last = this.#recentStalls.at(-1)
    return last ? nowMs - last.atMs : NEVER
  }

  recentStallOverlaps(startMs: number, endMs: number, slackMs: number): boolean {
    return this.#recentStalls.some(stall => stallOverlapsWindow(stall, startMs, endMs, slackMs))
  }

  activeNowMs(): number {
    return this.#activeClock.now(Date.now())
  }

  activeRead(): ActiveReading {
    return this.#activeClock.read(Date.now())
  }

  private _onClockTick(): void {
    const now = Date.now()
    const elapsedMs = this.#activeClock.tick(now)
    const driftMs = elapsedMs - DRIFT_CHECK_INTERVAL_MS
    // Read at every tick, also when the figures are not used, so that a difference never spans more than one tick.
    const last = this.#lastUsage
    const usage = process.resourceUsage()
    this.#lastUsage = usage
    if (this.#machine.isSuspended) return
    if (driftMs >= FREEZE_CLASSIFY_MS) {
      this.#machine.noteResume(now)
      log.info('[PerfWatch] freeze ctx:main', {
        durationMs: driftMs,
        classified: 'sleep',
        action: 'resume_grace',
      })
      return
    }
    if (last) {
      const cpuUs = usage.userCPUTime - last.userCPUTime + (usage.systemCPUTime - last.systemCPUTime)
      notePressureCpuSample(cpuUs / 1000, elapsedMs, now)
      notePressureRusageSample(
        usage.majorPageFault - last.majorPageFault,
        usage.involuntaryContextSwitches - last.involuntaryContextSwitches,
        elapsedMs,
        now,
      )
    }
    const size = STALL_FIGURES[classifyStall(driftMs)]
    if (!size) return
    this.#summary.add({ [size]: 1 })
    this.#reportStall({ atMs: now, durationMs: driftMs })
  }

  #reportStall(stall: StallRecord): void {
    const { atMs: now, durationMs } = stall
    this.#recentStalls = [...this.#recentStalls, stall].slice(-RECENT_STALL_RING_SIZE)
    const { heapUsed, rss } = process.memoryUsage()
    const assessment = assessPressure(now)
    const memory = { heap_mb: toMib(heapUsed), sys_free_mb: toMib(freemem()) }
    const load = {
      classification: pressureClassification(assessment),
      cpu_duty_pct: assessment.cpuDutyPct,
      slow_domains: assessment.slowDomains,
      local_evidence: assessment.localEvidence,
      majflt_per_s: assessment.majfltPerS,
      invol_cs_per_s: assessment.involCsPerS,
      rss_below_heap: rss < heapUsed ? 1 : 0,
    }
    const words = { duration_ms: durationMs, ...memory, since_resume_s: this.sinceResumeS(now), ...load }
    log.warn('[PerfWatch] stall ctx:main', words)

    if (durationMs < SYMPTOM_STALL_MS || this.#machine.isInResumeGrace(now)) return
    if (!this.#symptomLimiter.tryAcquire(now)) return
    this.#needs.track('perf_symptom', {
      kind: 'stall',
      ctx: 'main',
      duration_ms: durationMs,
      ...memory,
      on_battery: this.#needs.power.isOnBattery(),
      uptime_s: Math.round(process.uptime()),
      ...load,
      slow_domains: assessment.slowDomains.join(','),
    })
  }

  private _emitSummary(): void {
    const { dbSizeMb, opQueueDepth } = this.#askGauges()
    const { totalMemoryMB, cpuCount } = this.#needs.getSystemInfo()
    this.#needs.track('perf_session_summary', {
      ...this.#summary.read(),
      db_size_mb: dbSizeMb,
      op_queue_depth: opQueueDepth,
      total_mem_mb: totalMemoryMB,
      cpu_count: cpuCount,
      uptime_s: Math.round(process.uptime()),
    })
    this.#summary = new SessionSummary()
  }

  #askGauges(): PerfGauges {
    const unknown = { dbSizeMb: -1, opQueueDepth: -1 }
    try {
      return this.#readGauges() ?? unknown
    } catch (error) {
      log.warn('[PerfWatch] gauges unavailable', { reason: error })
      return unknown
    }
  }

  #readLoopDelay(): Readonly<Record<string, number>> {
    const delay = this.#loopDelay
    if (!delay) return {}
    const [p50, p99, max] = [toMs(delay.percentile(50)), toMs(delay.percentile(99)), toMs(delay.max)]
    delay.reset()
    this.#summary.raise({ loop_p99_max_ms: p99, loop_max_ms: max })
    return { loop_p50_ms: p50, loop_p99_ms: p99, loop_max_ms: max }
  }

  #reportRecurringBoundaries(): void {
    setBoundaryRecurrenceSink(({ boundary, op, count, windowMs, lastDurationMs }) => {
      if (!this.#boundarySymptomLimiter.tryAcquire(Date.now())) return
      this.#needs.track('perf_symptom', {
        kind: 'boundary_recurring',
        ctx: 'main',
        boundary,
        op,
        count,
        window_ms: windowMs,
        last_duration_ms: lastDurationMs,
      })
    })
  }
}

const describePage = (latest: PagePerformanceStats | undefined): Readonly<Record<string, number>> =>
  latest
    ? {
        renderer_heap_mb: latest.heapUsedMb,
        renderer_long_frames: latest.longFrames,
        renderer_long_frame_max_ms: latest.longFrameMaxMs,
        renderer_list_rows: latest.listRows,
        renderer_thread_cache: latest.threadCacheEntries,
      }
    : {}
