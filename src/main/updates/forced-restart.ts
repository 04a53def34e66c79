// Installs a ready update unasked for users who never restart: once the running build is old and its user is away, and
// only a few times for each version, in case it does not help.

import { type Clock, SingleTimer } from '#main/foundation/clock.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { Tracker } from '#main/foundation/tracking/facade.ts'
import { isRecord, parseJson } from '#shared/outside-values.ts'
import { ageInDays, DAY_MS, restartFile } from './restart-files.ts'

/** Reasons against a restart that come from the state of the update. */
export type ForcedRestartBlocker =
  'restaging' | 'not_staged' | 'install_in_progress' | 'auth_required' | 'read_only_volume'

export type HoldReason =
  | 'no_staged_update'
  | ForcedRestartBlocker
  | 'unknown_build_time'
  | 'build_not_stale'
  | 'attempts_exhausted'
  | 'uptime_too_short'
  | 'user_active'

export type ForcedRestartSituation = Readonly<{
  /** 0 when the build does not contain its time. */
  buildTimeMs: number
  nowMs: number
  uptimeMs: number
  idleMs: number
  targetVersion: string | undefined
  blocked: ForcedRestartBlocker | undefined
  attemptsSpent: number
}>

export type ForcedRestartDecision = Readonly<
  ({ restart: true } | { restart: false; reason: HoldReason }) & {
    /** True when this version may be installed by force at some time, whatever the user does at the moment. */
    qualifies: boolean
    buildAgeDays: number
    /** The number that this attempt would have. */
    attempt: number
  }
>

/** Remembers the last version that was installed by force, and how often that was tried. */
export type ForcedRestartLedger = Readonly<{ version: string; attempts: number; lastAt: number }>

export type ForcedRestartNeeds = Readonly<{
  clock: Clock
  /** Returns the time since the user last touched the machine. Undefined where the system does not tell. */
  readIdleMs(): Promise<number | undefined>
  getUptimeMs(): number
  buildTimeMs: number
  getBlocker(): ForcedRestartBlocker | undefined
  /** Returns whether the application now ends for the installation. */
  install(): boolean
  track: Tracker['track']
}>

const STALE_BUILD_MS = 14 * DAY_MS
const MIN_UPTIME_MS = 4 * 60 * 60_000
const IDLE_REQUIRED_MS = 30 * 60_000
const MAX_FORCED_ATTEMPTS = 3
const POLL_INTERVAL_MS = 60_000

const log = getLogger('main')
const ledgerFile = restartFile('forced-restart.json')

export const decideForcedRestart = (situation: ForcedRestartSituation): ForcedRestartDecision => {
  const { buildTimeMs, nowMs, targetVersion, blocked, attemptsSpent } = situation
  const knowsBuildTime = buildTimeMs > 0
  const isStale = knowsBuildTime && nowMs - buildTimeMs >= STALE_BUILD_MS
  const reason = findHoldReason(situation)
  return {
    ...(reason === undefined ? { restart: true } : { restart: false, reason }),
    qualifies:
      targetVersion !== undefined &&
      blocked !== 'not_staged' &&
      isStale &&
      attemptsSpent < MAX_FORCED_ATTEMPTS,
    buildAgeDays: knowsBuildTime ? ageInDays(buildTimeMs, nowMs) : 0,
    attempt: attemptsSpent + 1,
  }
}

const findHoldReason = (situation: ForcedRestartSituation): HoldReason | undefined => {
  const { buildTimeMs, nowMs, uptimeMs, idleMs, targetVersion, blocked, attemptsSpent } = situation
  if (targetVersion === undefined) return 'no_staged_update'
  if (blocked) return blocked
  if (buildTimeMs <= 0) return 'unknown_build_time'
  if (nowMs - buildTimeMs < STALE_BUILD_MS) return 'build_not_stale'
  if (attemptsSpent >= MAX_FORCED_ATTEMPTS) return 'attempts_exhausted'
  if (uptimeMs < MIN_UPTIME_MS) return 'uptime_too_short'
  if (idleMs < IDLE_REQUIRED_MS) return 'user_active'
  return undefined
}

export class ForcedRestartScheduler {
  readonly #needs: ForcedRestartNeeds
  readonly #poll: SingleTimer
  #version: string | undefined
  /** Counts here as well, so that the attempts end even when the ledger cannot be written. */
  #attemptsOfThisProcess = 0
  /** The ledger as it was last read or written, so that a poll does not read the disk. */
  #ledger: ForcedRestartLedger | undefined
  #isEligibilityTracked = false
  #isAbandoned = false
  #lastReason: HoldReason | undefined

  constructor(needs: ForcedRestartNeeds) {
    this.#needs = needs
    this.#poll = new SingleTimer(needs.clock)
  }

  /** Starts to wait for an opportunity. Called each time a version is staged, and after an installation that failed. */
  arm(version: string): void {
    if (version !== this.#version) {
      this.#version = version
      this.#attemptsOfThisProcess = 0
      this.#isEligibilityTracked = false
      this.#isAbandoned = false
      this.#lastReason = undefined
    } else if (this.#isAbandoned || this.isArmed()) return
    this.#ledger = readForcedRestartLedger()
    this.#startPoll()
    log.info('[ForcedRestart] Armed', { targetVersion: version, attemptsSpent: this.#attemptsSpent() })
  }

  disarm(): void {
    this.#poll.cancel()
  }

  isArmed(): boolean {
    return this.#poll.isArmed
  }

  /** Decides once whether to restart now. */
  evaluate(idleMs: number): void {
    const version = this.#version
    if (version === undefined) return
    const { clock, buildTimeMs, getUptimeMs, getBlocker, track } = this.#needs
    const nowMs = clock.now()
    const decision = decideForcedRestart({
      buildTimeMs,
      nowMs,
      uptimeMs: getUptimeMs(),
      idleMs,
      targetVersion: version,
      blocked: getBlocker(),
      attemptsSpent: this.#attemptsSpent(),
    })
    if (decision.qualifies && !this.#isEligibilityTracked) {
      this.#isEligibilityTracked = true
      track('update_forced_restart_eligible', {
        version,
        build_age_days: decision.buildAgeDays,
        attempt: decision.attempt,
        hold_reason: decision.restart ? 'none' : decision.reason,
      })
    }
    if (decision.restart) this.#restart(version, decision, nowMs, idleMs)
    else this.#hold(version, decision.reason)
  }

  #startPoll(): void {
    this.#poll.arm(POLL_INTERVAL_MS, () => {
      this.#startPoll()
      void this.#evaluateWithIdleTime()
    })
  }

  async #evaluateWithIdleTime(): Promise<void> {
    const idleMs = await this.#needs.readIdleMs().catch(() => undefined)
    // An unknown idle time counts as 0, because the user may be at work.
    if (this.isArmed()) this.evaluate(idleMs || 0)
  }

  #restart(
    version: string,
    { buildAgeDays, attempt }: ForcedRestartDecision,
    nowMs: number,
    idleMs: number,
  ): void {
    this.#lastReason = undefined
    log.info('[ForcedRestart] Forcing restart', { targetVersion: version, buildAgeDays, idleMs, attempt })
    this.disarm()
    if (!this.#needs.install()) {
      log.warn(
        `[ForcedRestart] Install declined the forced restart target_version:${version} — not spending an attempt`,
      )
      return
    }
    this.#attemptsOfThisProcess = attempt
    recordForcedRestartAttemptSync(version, attempt, nowMs)
    this.#ledger = { version, attempts: attempt, lastAt: nowMs }
    this.#needs.track('update_forced_restart', {
      version,
      build_age_days: buildAgeDays,
      idle_ms: idleMs,
      attempt,
      max_attempts: MAX_FORCED_ATTEMPTS,
    })
  }

  #hold(version: string, reason: HoldReason): void {
    if (reason === 'attempts_exhausted') {
      this.disarm()
      if (!this.#isAbandoned) this.#abandon(version, reason)
      return
    }
    // The build time does not change while the process runs.
    const isFinal = reason === 'unknown_build_time'
    if (reason !== this.#lastReason)
      log.info(
        `[ForcedRestart] Holding target_version:${version} reason:${reason}${isFinal ? ' — disarming' : ''}`,
      )
    this.#lastReason = reason
    if (isFinal) this.disarm()
  }

  #abandon(version: string, reason: HoldReason): void {
    this.#isAbandoned = true
    const attempts = this.#attemptsSpent()
    log.warn('[ForcedRestart] Giving up on forced restart', { targetVersion: version, attempts })
    this.#needs.track('update_forced_restart_abandoned', { version, reason, attempts })
  }

  #attemptsSpent(): number {
    const recorded = this.#ledger?.version === this.#version ? (this.#ledger?.attempts ?? 0) : 0
    return Math.max(recorded, this.#attemptsOfThisProcess)
  }
}

/** Undefined when the ledger is missing or damaged. */
export const readForcedRestartLedger = (): ForcedRestartLedger | undefined => {
  try {
    const ledger = parseJson(ledgerFile.read() ?? '')
    if (!isRecord(ledger)) return undefined
    const { version, attempts, lastAt } = ledger
    if (typeof version !== 'string' || typeof attempts !== 'number' || typeof lastAt !== 'number')
      return undefined
    return { version, attempts, lastAt }
  } catch (error) {
    log.warn('[ForcedRestart] Ledger read failed', { reason: error })
    return undefined
  }
}

export const recordForcedRestartAttemptSync = (version: string, attempts: number, lastAt: number): void => {
  try {
    ledgerFile.write({ version, attempts, lastAt })
  } catch (error) {
    log.warn('[ForcedRestart] Ledger write failed', { targetVersion: version, reason: error })
  }
}

/** Removes the ledger once its version runs. Called at the start. */
export const settleForcedRestartLedger = (runningVersion: string): void => {
  const ledger = readForcedRestartLedger()
  if (ledger?.version !== runningVersion) return
  log.info('[ForcedRestart] Forced restart landed', { version: runningVersion, attempts: ledger.attempts })
  try {
    ledgerFile.remove()
  } catch (error) {
    log.warn('[ForcedRestart] Ledger removal failed', { reason: error })
  }
}
