// Keeps one request open on the backend's stream of changes, which covers all Gmail and Outlook accounts of the
// user and brings the backend's notifications. An answer with events is a wake: the owner pulls the changes, and its
// verdict moves the cursor.

import { VURaziError } from '#main/foundation/http/errors.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { Tracker } from '#main/foundation/tracking/facade.ts'
import type { LongPollParams } from '#main/mail-api/changes/long-poll.ts'
import type { LongPollResult } from '#main/mail-api/changes/long-poll-answer.ts'
import { MailApiError } from '#main/mail-api/mail-api-error.ts'
import type { ChangeEvent } from '#main/mail-api/wire/change-event.ts'
import type { Log } from '#shared/types/log.ts'
import type { NotificationSnapshot } from '#shared/types/notifications.ts'
import { sleepUnlessAborted } from './abortable-sleep.ts'
import { type CursorStorage, StreamCursor, type WakeReason, type WakeVerdict } from './stream-cursor.ts'
import { StreamHealth } from './stream-health.ts'

const DEFAULT_BLOCK_MS = 25_000
const DEFAULT_BACKOFF_BASE_MS = 1000
const DEFAULT_BACKOFF_CAP_MS = 60_000
const POLL_MIN_START_INTERVAL_MS = 1000
const UNCONSUMED_FORCE_ADVANCE_AT = 5
const SUCCESS_REARM_DELAY_MS = 250
const HEALTH_WATCHDOG_MS = 30_000

export type PollResult = Readonly<
  { kind: 'ok' | 'timeout' | 'network' | 'read_failed' } | { kind: 'http5xx'; status: number }
>

export type LongPollCollaborators = Readonly<{
  api: Readonly<{ longPoll(params: LongPollParams): Promise<LongPollResult> }>
  storage: CursorStorage
  logger?: Log
  /** Called for each wake. No verdict counts as "consumed", a failure as "not_consumed". */
  onSignal: (
    events: readonly ChangeEvent[],
    meta: Readonly<{ reason: WakeReason }>,
  ) => Promise<WakeVerdict | undefined>
  onPollResult?: (result: PollResult) => void
  onHealthEdge?: (isHealthy: boolean) => void
  onTrack?: Tracker['track']
  /** The requests ask for notifications only when this is given. */
  onNotifications?: (snapshot: NotificationSnapshot) => void
}>

export type LongPollOptions = Readonly<{
  enabled?: boolean
  /** How long the server may hold a request. */
  blockMs?: number
  backoffBaseMs?: number
  backoffCapMs?: number
  /**
   * Shortest time between the starts of two requests. It keeps a server that answers at once from driving a tight loop.
   */
  minStartIntervalMs?: number
  /** After this many unconsumed wakes in a row the cursor moves anyway. */
  forceAdvanceAt?: number
}>

/** One loop of requests. Once its controller has fired, it is retired for good and touches nothing more. */
type Fiber = {
  readonly controller: AbortController
  readonly cursor: StreamCursor
  readonly health: StreamHealth
  isRunning: boolean
  /** True when the server has no such stream. */
  isDisabled: boolean
  announcedHealthy: boolean
  /** Earliest start of the next request, on the monotonic clock: setting the time back must not stall the stream. */
  nextStartAt: number
}

type Answer = Exclude<LongPollResult, { kind: 'disabled' }>

export class LongPollService {
  readonly #owner: LongPollCollaborators
  readonly #options: Required<LongPollOptions>
  readonly #log: Log
  /** All loops that still run, those of retired fibers too: they may be inside the owner's wake handler. */
  readonly #loops = new Set<Promise<void>>()
  #fiber: Fiber | undefined
  #watchdog: NodeJS.Timeout | undefined
  #isActive = false
  #isStopped = false
  #notificationCursor = ''
  #notificationGeneration = 0

  constructor(collaborators: LongPollCollaborators, options: LongPollOptions = {}) {
    this.#owner = collaborators
    this.#log = collaborators.logger ?? getLogger('main')
    this.#options = {
      enabled: true,
      blockMs: DEFAULT_BLOCK_MS,
      backoffBaseMs: DEFAULT_BACKOFF_BASE_MS,
      backoffCapMs: DEFAULT_BACKOFF_CAP_MS,
      minStartIntervalMs: POLL_MIN_START_INTERVAL_MS,
      forceAdvanceAt: UNCONSUMED_FORCE_ADVANCE_AT,
      ...options,
    }
  }

  isEnabled(): boolean {
    return this.#options.enabled
  }

  /** Says whether the stream is worth a request. */
  setActive(isActive: boolean): void {
    this.#isActive = isActive
    if (this.#isStopped || !this.isEnabled()) return
    if (!isActive) this.#retireFiber('inactive')
    else if (!this.#fiber) this.#startLoop()
  }

  start(): void {
    if (this.#isStopped) {
      this.#log.warn('[LongPoll] start ignored — service already stopped')
      return
    }
    if (!this.isEnabled()) {
      this.#log.info('[LongPoll] disabled by flag — skipping long-poll start')
      return
    }
    if (this.#isActive) this.#startLoop()
    this.#watchdog ??= setInterval(() => this.#announceHealth(), HEALTH_WATCHDOG_MS).unref()
  }

  /**
   * Begins a new request at once, without waiting for the end of a back-off or for an answer that the network has lost.
   */
  restart(): void {
    this.#retireFiber('restart')
    if (this.#isActive && !this.#isStopped && this.isEnabled()) this.#startLoop()
  }

  /**
   * Ends the stream for good. Waits for every wake handler that has begun, so the database can be closed right after.
   */
  async stop(): Promise<void> {
    if (this.#isStopped) return
    this.#isStopped = true
    clearInterval(this.#watchdog)
    this.#retireFiber('service_stopped')
    await Promise.all(this.#loops)
    this.#log.info('[LongPoll] stopped')
  }

  isHealthy(now: number = Date.now()): boolean {
    return this.#fiber !== undefined && !this.#fiber.isDisabled && this.#fiber.health.isHealthy(now)
  }

  isBackingOff(): boolean {
    return (this.#fiber?.health.failures ?? 0) > 0
  }

  /** Makes the stream ignore the notifications of a request that has already begun. */
  resetNotifications(): void {
    this.#notificationGeneration++
  }

  #createFiber(): Fiber {
    const { storage, onTrack } = this.#owner
    const cursor = new StreamCursor({
      storage,
      logger: this.#log,
      track: (name, properties) => this.#notify('onTrack', () => onTrack?.(name, properties)),
      forceAdvanceAt: this.#options.forceAdvanceAt,
    })
    return {
      controller: new AbortController(),
      cursor,
      health: new StreamHealth(),
      isRunning: false,
      isDisabled: false,
      announcedHealthy: false,
      nextStartAt: 0,
    }
  }

  #retireFiber(reason: string): void {
    if (!this.#fiber) return
    this.#fiber.controller.abort()
    this.#fiber = undefined
    this.#log.debug('[LongPoll] fiber aborted', { reason })
  }

  #startLoop(): void {
    this.#fiber ??= this.#createFiber()
    if (this.#fiber.isRunning || this.#fiber.isDisabled) return
    this.#fiber.isRunning = true
    const loop = this.#runLoop(this.#fiber).finally(() => this.#loops.delete(loop))
    this.#loops.add(loop)
  }

  async #runLoop(fiber: Fiber): Promise<void> {
    const { signal } = fiber.controller
    while (!signal.aborted) {
      const lastStreamId = await fiber.cursor.read()
      await sleepUnlessAborted(fiber.nextStartAt - performance.now(), signal)
      if (signal.aborted) break
      const pauseMs = await this.#poll(fiber, lastStreamId)
      if (pauseMs === null) break
      await sleepUnlessAborted(pauseMs, signal)
    }
    fiber.isRunning = false
  }

  /** Sends one request. Returns the pause before the next one, or null when none follows. */
  async #poll(fiber: Fiber, lastStreamId: string | undefined): Promise<number | null> {
    const { signal } = fiber.controller
    const { blockMs, minStartIntervalMs } = this.#options
    const notificationCursor = this.#owner.onNotifications && this.#notificationCursor
    const notificationGeneration = this.#notificationGeneration
    fiber.nextStartAt = performance.now() + minStartIntervalMs
    let answer: LongPollResult
    try {
      answer = await this.#owner.api.longPoll({ lastStreamId, blockMs, signal, notificationCursor })
    } catch (error) {
      return signal.aborted ? null : this.#handleFailure(fiber, error)
    }
    if (signal.aborted) return null
    if (answer.kind === 'disabled') {
      this.#report({ kind: 'read_failed' })
      fiber.isDisabled = true
      this.#announceHealth()
      this.#log.info('[LongPoll] fiber disabled', { httpStatus: answer.httpStatus })
      return null
    }
    if (notificationGeneration === this.#notificationGeneration) this.#passNotificationsOn(answer)
    this.#report({ kind: 'ok' })
    fiber.health.recordAnswer(Date.now())
    await this.#settle(fiber, answer)
    this.#announceHealth()
    return SUCCESS_REARM_DELAY_MS
  }

  #handleFailure({ health }: Fiber, error: unknown): number | null {
    if (error instanceof Error && error.name === 'AbortError') {
      this.#log.debug('[LongPoll] fiber aborted_during_request')
      return null
    }
    this.#report(toPollResult(error))
    health.recordFailure()
    this.#announceHealth()
    const { backoffBaseMs, backoffCapMs } = this.#options
    const longestMs = Math.min(backoffCapMs, backoffBaseMs * 2 ** Math.min(health.failures - 1, 16))
    const delayMs = Math.floor(Math.random() * longestMs)
    this.#log.warn('[LongPoll] fiber error', {
      failures: health.failures,
      status: httpStatusOf(error),
      delayMs,
      message: error,
    })
    return delayMs
  }

  /**
   * The cursor of the notifications moves even when the callback fails: asked again, the server would give the same
   * answer at once.
   */
  #passNotificationsOn(answer: Answer): void {
    const snapshot = answer.kind === 'reset' ? undefined : answer.notifications
    if (!snapshot) return
    this.#notify('onNotifications', () => this.#owner.onNotifications?.(snapshot))
    this.#notificationCursor = snapshot.version
  }

  async #settle({ controller, cursor, health }: Fiber, answer: Answer): Promise<void> {
    if (answer.kind === 'heartbeat') {
      health.recordHeartbeat()
      return cursor.settleHeartbeat(answer.nextStreamId)
    }
    const reason = answer.kind
    const { events, nextStreamId } = answer.kind === 'events' ? answer : { events: [], nextStreamId: null }
    const verdict = await this.#wakeOwner(events, reason)
    health.recordWake({ isConsumed: verdict === 'consumed' })
    if (!controller.signal.aborted) await cursor.settleWake({ reason, nextStreamId }, verdict)
  }

  async #wakeOwner(events: readonly ChangeEvent[], reason: WakeReason): Promise<WakeVerdict> {
    try {
      return (await this.#owner.onSignal(events, { reason })) ?? 'consumed'
    } catch (error) {
      this.#log.warn('[LongPoll] onSignal threw', { reason, message: error })
      return 'not_consumed'
    }
  }

  #announceHealth(): void {
    const isHealthy = this.isHealthy()
    if (!this.#fiber || this.#fiber.announcedHealthy === isHealthy) return
    this.#fiber.announcedHealthy = isHealthy
    this.#log.info('[LongPoll] health_changed', { healthy: isHealthy })
    this.#notify('onHealthEdge', () => this.#owner.onHealthEdge?.(isHealthy))
  }

  #report(result: PollResult): void {
    this.#notify('onPollResult', () => this.#owner.onPollResult?.(result))
  }

  #notify(name: string, callback: () => void): void {
    try {
      callback()
    } catch (error) {
      this.#log.warn(`[LongPoll] ${name} threw`, { message: error })
    }
  }
}

const httpStatusOf = (error: unknown): number | undefined => {
  if (error instanceof MailApiError) return error.httpStatus
  return error instanceof VURaziError ? error.status : undefined
}

const toPollResult = (error: unknown): PollResult => {
  const errorCode = error instanceof VURaziError ? error.errorCode : undefined
  if (errorCode === 'ConnectionTimeout') return { kind: 'timeout' }
  if (errorCode === 'NetworkError') return { kind: 'network' }
  const status = httpStatusOf(error) ?? 0
  return status >= 500 ? { kind: 'http5xx', status } : { kind: 'read_failed' }
}
