// Buffers usage events, keeps them on the disk across restarts, and uploads them in batches until the server has
// accepted them. No caller ever waits for this or sees it fail.

import { randomUUID } from 'node:crypto'
import { arch, cpus, release, totalmem } from 'node:os'
import { join } from 'node:path'
import type { Log } from '#shared/types/log.ts'
import { isRecent } from '../clock.ts'
import { deviceConfigService } from '../device-identity.ts'
import { envProvider } from '../env-provider.ts'
import { VURaziClient } from '../http/client.ts'
import { setVURaziTrackingDelegate } from '../http/observers.ts'
import { getLogger } from '../logger.ts'
import { toMib } from '../to-mib.ts'
import { getUserConfig } from '../user-config/store.ts'
import { EventBuffer, type TrackingEvent } from './event-buffer.ts'
import { noteSpool, readSpool, writeSpool } from './spool.ts'
import {
  classifyAnswer,
  isAnonymousOk,
  readUploadCounts,
  type UploadAnswer,
  type UploadOutcome,
} from './upload.ts'

const FLUSH_INTERVAL_MS = 10_000
const FLUSH_THRESHOLD = 20
const MAX_BATCH_SIZE = 50
const RATE_LIMIT_BACKOFF_MS = 60_000
/**
 * An abrupt end of the process can lose about this much of the latest events.
 */
const SPOOL_THROTTLE_MS = 1_000
const SHUTDOWN_TIMEOUT_MS = 3_000
/**
 * Holds for each request of the last flush, which may need several; the limit above ends the wait
 * for all of them together.
 */
const SHUTDOWN_REQUEST_TIMEOUT_MS = 2_000
const ACTIVE_PING_COOLDOWN_MS = 3_600_000

export type SessionIdProvider = Readonly<{ getSessionId(): string | null | undefined }>

export type TrackingSurroundings = Readonly<{
  spoolPath: () => string
  /**
   * A rejection counts as a failed upload that is tried again. An HTTP error has to be returned as
   * its status, or the service cannot tell a refusal from an outage.
   */
  send: (
    events: readonly TrackingEvent[],
    options: Readonly<{ sessionId?: string | undefined; timeoutMs?: number | undefined }>,
  ) => Promise<UploadAnswer>
  /** Returns the properties of this device, which every event contains. Called until both of its ids are known. */
  deviceProperties: () => Readonly<Record<string, unknown>>
  /**
   * Null or text that is no date counts as never active. An error thrown by `set` is only logged.
   */
  lastActive: Readonly<{ get(): string | null; set(at: string): void }>
  log: Log
  now?: () => number
}>

/**
 * `track` puts events into the buffer, from which they go to the disk after a short delay and to
 * the server in batches. A batch stays in the buffer, and so in the file, until its outcome
 * settles it. If the process ends between the server's answer and the next write, the batch is
 * sent again with the same `event_id` values.
 */
export class TrackingService {
  readonly #surroundings: TrackingSurroundings
  readonly #buffer = new EventBuffer()
  readonly #log: Log
  readonly #now: () => number
  #tokenProvider: SessionIdProvider | undefined
  #deviceProperties: Readonly<Record<string, unknown>> | undefined
  #flushTimer: NodeJS.Timeout | undefined
  #spoolTimer: NodeJS.Timeout | undefined
  #runningFlush: Promise<void> | undefined
  /**
   * True after a failed upload: its events stay in the buffer, and otherwise each new one would start another upload at
   * once.
   */
  #waitsForTimer = false
  /**
   * No flush sends before this time. Status 429 sets it, and the shutdown clears it.
   */
  #retryNotBeforeMs = 0
  /**
   * Blocks only uploads without a session, so a sign-in takes effect at the next flush.
   */
  #anonymousRetryNotBeforeMs = 0
  #lastActiveAtMs: number | undefined

  constructor(surroundings: TrackingSurroundings) {
    this.#surroundings = surroundings
    this.#log = surroundings.log
    this.#now = surroundings.now ?? Date.now
  }

  /**
   * To be called once, since each call starts another interval and reads the file again. Events
   * tracked earlier are kept and come after the recovered ones.
   */
  initialize(tokenProvider: SessionIdProvider): void {
    this.#tokenProvider = tokenProvider
    const recovered = readSpool(this.#surroundings.spoolPath(), this.#log)
    if (recovered.length > 0) {
      this.#buffer.recover(recovered)
      // The recovered events and those already tracked can exceed the limit together.
      this.#enforceCapacity()
      this.#scheduleSpool()
      this.#log.info('[Tracking] Recovered spooled events', { count: recovered.length })
    }
    // This is also the way back after a failed upload, since it ignores `#waitsForTimer`. The
    // interval does not keep the process alive.
    this.#flushTimer = setInterval(() => {
      if (this.#buffer.size > 0 && !this.#runningFlush) void this.#flush()
    }, FLUSH_INTERVAL_MS).unref()
    setVURaziTrackingDelegate(this)
    this.#log.info('[Tracking] Initialized', {
      flushInterval: `${FLUSH_INTERVAL_MS}ms`,
      threshold: FLUSH_THRESHOLD,
    })
  }

  track(eventName: string, properties: Readonly<Record<string, unknown>> = {}): void {
    // Later spreads win: a caller can override a device property, but not `event_id`.
    const isNew = this.#buffer.add({
      product: 'vedovud_client',
      event_name: eventName,
      event_time: new Date(this.#now()).toISOString(),
      platform: 'desktop',
      properties: { ...this.#describeDevice(), ...properties, event_id: randomUUID() },
    })
    // A merged event does not make the buffer larger, but its new count still has to reach the
    // disk.
    if (isNew) this.#enforceCapacity()
    this.#scheduleSpool()
    const isDue = isNew && this.#buffer.size >= FLUSH_THRESHOLD && !this.#waitsForTimer
    if (isDue && !this.#runningFlush) void this.#flush()
  }

  /** Called for clicks and key presses. Sends an event at most once an hour, also across restarts. */
  markAppActive(reason: string): void {
    const { lastActive } = this.#surroundings
    const now = this.#now()
    // Reads the stored time once. `Date.parse` gives NaN for a missing or odd value, which becomes
    // 0 and so lies more than an hour back.
    this.#lastActiveAtMs ??= Date.parse(lastActive.get() ?? '') || 0
    if (isRecent(this.#lastActiveAtMs, now, ACTIVE_PING_COOLDOWN_MS)) return
    // Set before the time is stored, so that the hour also holds in this process when storing
    // fails.
    this.#lastActiveAtMs = now
    try {
      lastActive.set(new Date(now).toISOString())
    } catch (error) {
      this.#log.warn('[Tracking] Failed to persist last-active timestamp', error)
    }
    this.track('app_active_ping', { reason })
  }

  /** Writes the events to the disk, for callers that are about to store that an event was reported. */
  persistNow(): void {
    this.#persist(writeSpool)
  }

  /**
   * The order matters: first the interval stops, then a running upload gets the chance to finish,
   * then the rest is sent, and the final write stores whatever is still unsettled.
   */
  async shutdown(): Promise<void> {
    this.#log.info('[Tracking] Shutting down', { bufferSize: this.#buffer.size })
    clearInterval(this.#flushTimer)
    let budgetTimer: NodeJS.Timeout | undefined
    // Both waits share this one limit: if the running upload takes 1,200 ms, 1,800 ms remain for
    // the last one.
    const budget = new Promise<void>(resolve => {
      budgetTimer = setTimeout(resolve, SHUTDOWN_TIMEOUT_MS)
    })
    await Promise.race([this.#runningFlush, budget])
    if (this.#buffer.size > 0) {
      // Lifts a pause after status 429, because no later flush of this process could make up for
      // it.
      this.#retryNotBeforeMs = 0
      await Promise.race([this.#flush(SHUTDOWN_REQUEST_TIMEOUT_MS), budget])
    }
    // The timer would otherwise keep the process alive until the limit.
    clearTimeout(budgetTimer)
    this.persistNow()
    this.#log.info('[Tracking] Shutdown complete', { bufferRemaining: this.#buffer.size })
  }

  #describeDevice(): Readonly<Record<string, unknown>> {
    if (this.#deviceProperties) return this.#deviceProperties
    const properties = this.#surroundings.deviceProperties()
    // The ids may be missing at first, so the device is asked again for each event. Once both are
    // there, the values are fixed for the rest of the run.
    if (properties.cuid && properties.client_id) this.#deviceProperties = properties
    return properties
  }

  /** Runs one upload at a time. Other callers wait for the same one. */
  #flush(timeoutMs?: number): Promise<void> {
    // The promise does not reject, so callers may ignore it. A caller that joins a running flush
    // gets that flush's timeout, not its own.
    this.#runningFlush ??= this.#runFlush(timeoutMs)
      .catch(error => this.#log.error('[Tracking] Flush failed', error))
      .finally(() => {
        this.#runningFlush = undefined
      })
    return this.#runningFlush
  }

  async #runFlush(timeoutMs?: number): Promise<void> {
    if (this.#buffer.size === 0 || this.#now() < this.#retryNotBeforeMs) return
    // Comes after the check above, so that during a pause new events do not start a flush. A
    // failure below sets it again.
    this.#waitsForTimer = false
    // Read once for each flush, so all its batches use the same session. Null, undefined and an
    // empty id lead to the anonymous branch.
    const sessionId = this.#tokenProvider?.getSessionId() ?? undefined
    if (sessionId) await this.#drainBatches(sessionId, timeoutMs)
    else {
      this.#log.debug('[Tracking] Skipping flush no_session:true', { bufferSize: this.#buffer.size })
      await this.#drainAnonymous(timeoutMs)
    }
    // Without this write a restart would send the delivered events again.
    this.#scheduleSpool()
  }

  async #drainBatches(sessionId: string, timeoutMs?: number): Promise<void> {
    let batchSize = MAX_BATCH_SIZE
    // Also sends events that arrive during an upload. The first batch that has to be kept ends the
    // loop, which would otherwise repeat it at once.
    while (this.#buffer.size > 0) {
      const batch = this.#buffer.takeForUpload(batchSize)
      const outcome = await this.#upload(batch, sessionId, timeoutMs)
      if (outcome === 'delivered' || outcome === 'discarded') {
        this.#buffer.remove(batch)
        batchSize = MAX_BATCH_SIZE
      } else if (outcome === 'split') {
        batchSize = this.#split(batch)
      } else {
        this.#keep(batch, outcome)
        return
      }
    }
  }

  /** Returns the size of the next batch. */
  #split(batch: readonly TrackingEvent[]): number {
    // Half of 1 would be 0, and the caller would go on taking empty batches without end.
    if (batch.length === 1) {
      this.#buffer.remove(batch)
      this.#log.warn('[Tracking] Single event too large, dropped')
      return MAX_BATCH_SIZE
    }
    this.#buffer.keep(batch)
    // 25 becomes 12; the other 13 stay in the buffer for a later batch.
    const half = Math.floor(batch.length / 2)
    this.#log.warn('[Tracking] Batch too large, splitting', { batchSize: half })
    return half
  }

  #keep(batch: readonly TrackingEvent[], outcome: 'auth' | 'retry' | 'anon-partial'): void {
    this.#waitsForTimer = true
    // With this outcome the events that need no session are settled; the others wait for a later
    // upload.
    const settled = outcome === 'anon-partial' ? batch.filter(isAnonymousOk) : []
    const kept = batch.filter(event => !settled.includes(event))
    this.#buffer.remove(settled)
    this.#buffer.keep(kept)
    // Only a plain failure counts towards the move to the end, as a missing sign-in says nothing
    // about the batch itself.
    if (outcome === 'retry' && this.#buffer.rotateIfStuck(batch)) {
      this.#log.warn('[Tracking] Rotated stuck head batch to tail', { batchSize: batch.length })
    }
    this.#enforceCapacity()
    if (outcome === 'anon-partial') {
      this.#log.warn('[Tracking] Flush stale-session partial', { settled: settled.length, kept: kept.length })
    } else {
      this.#log.info('[Tracking] Flush deferred', {
        outcome,
        batchSize: batch.length,
        bufferSize: this.#buffer.size,
      })
    }
  }

  /** While nobody is signed in, sends only events that the server accepts without a session. */
  async #drainAnonymous(timeoutMs?: number): Promise<void> {
    if (this.#now() < this.#anonymousRetryNotBeforeMs) return
    // Picks suitable events from anywhere in the buffer, at most one batch for each flush. The
    // others stay and go on counting repetitions.
    const batch = this.#buffer.takeForUpload(MAX_BATCH_SIZE, isAnonymousOk)
    if (batch.length === 0) return
    const outcome = await this.#upload(batch, undefined, timeoutMs)
    // A single event that is too large cannot be split further, so it is dropped.
    const isSettled =
      outcome === 'delivered' || outcome === 'discarded' || (outcome === 'split' && batch.length === 1)
    if (isSettled) {
      this.#buffer.remove(batch)
      this.#log.info('[Tracking] Anonymous drain settled', { batchSize: batch.length, outcome })
      return
    }
    this.#buffer.keep(batch)
    this.#waitsForTimer = true
    // Only a refusal for lack of a session starts this pause; status 429 has already set its own
    // in `#upload`.
    if (outcome !== 'auth') return
    this.#anonymousRetryNotBeforeMs = this.#now() + RATE_LIMIT_BACKOFF_MS
    this.#log.warn('[Tracking] Anonymous drain deferred', {
      batchSize: batch.length,
      backoffMs: RATE_LIMIT_BACKOFF_MS,
    })
  }

  async #upload(
    batch: readonly TrackingEvent[],
    sessionId: string | undefined,
    timeoutMs: number | undefined,
  ): Promise<UploadOutcome> {
    let answer: UploadAnswer
    try {
      answer = await this.#surroundings.send(batch, { sessionId, timeoutMs })
    } catch (error) {
      this.#log.error('[Tracking] Flush request failed', { error, batchSize: batch.length })
      // It is unknown whether the server received the batch. Sending it again keeps the ids, by
      // which a repeated event can be recognised.
      return 'retry'
    }
    if (answer.status === 429) {
      this.#retryNotBeforeMs = this.#now() + RATE_LIMIT_BACKOFF_MS
      this.#log.warn('[Tracking] Flush rate limited status:429', { backoffMs: RATE_LIMIT_BACKOFF_MS })
    }
    const outcome = classifyAnswer(answer, batch, this.#log)
    if (outcome === 'delivered') {
      const { accepted, dropped } = readUploadCounts(answer.body, batch)
      // The caller removes the batch only after this method returns, so its length is subtracted
      // here: 60 waiting events and a batch of 50 give 10.
      this.#log.debug('[Tracking] Flushed', {
        accepted,
        dropped,
        bufferRemaining: this.#buffer.size - batch.length,
      })
    }
    return outcome
  }

  #enforceCapacity(): void {
    const dropped = this.#buffer.shedOverflow()
    if (dropped > 0) {
      this.#log.warn('[Tracking] Buffer overflow', { dropped, bufferSize: this.#buffer.size })
    }
  }

  #scheduleSpool(): void {
    // The first change starts the timer and later ones do not postpone it, so a steady stream of
    // events is still written.
    this.#spoolTimer ??= setTimeout(() => this.#persist(noteSpool), SPOOL_THROTTLE_MS).unref()
  }

  #persist(write: typeof writeSpool): void {
    clearTimeout(this.#spoolTimer)
    // Cleared before the write, because a leftover timer would keep `#scheduleSpool` from ever
    // starting a new one, even after an error.
    this.#spoolTimer = undefined
    try {
      write(this.#surroundings.spoolPath(), this.#buffer.events)
    } catch (error) {
      this.#log.warn('[TrackingSpool] Spool write failed', error)
    }
  }
}

/**
 * An empty CUID becomes undefined, which JSON leaves out and which makes the service ask again at
 * the next event.
 */
const describeDevice = (): Readonly<Record<string, unknown>> => ({
  app_env: envProvider.environmentName,
  app_version: envProvider.appVersion,
  app_platform: envProvider.platform,
  os_version: release(),
  arch: arch(),
  total_mem_mb: toMib(totalmem()),
  cpu_count: cpus().length,
  cuid: deviceConfigService.getCUID() || undefined,
  client_id: getUserConfig().clientId,
})

/** Sends without retries, because events that were not accepted stay in the buffer. */
const sendToBackend: TrackingSurroundings['send'] = async (events, { sessionId, timeoutMs }) => {
  const headers: Record<string, string> = sessionId ? { Cookie: `session_id=${sessionId}` } : {}
  // The timeout is left out entirely when none is given, as in all flushes but the last.
  const client = new VURaziClient({ headers, ...(timeoutMs ? { timeout: timeoutMs } : {}) })
  await client.post(envProvider.getTrackingURL(), { events }, 'application/json')
  return { status: client.status, body: client.data }
}

/**
 * Importing this starts no timer and reads no file: the path and the user's configuration are
 * behind functions, and `initialize` begins the work.
 */
export const trackingService = new TrackingService({
  spoolPath: () => join(envProvider.userDataPath, 'tracking-spool.json'),
  send: sendToBackend,
  deviceProperties: describeDevice,
  lastActive: {
    get: () => getUserConfig().getLastAppActiveReportedAt(),
    set: at => void getUserConfig().setLastAppActiveReportedAt(at),
  },
  log: getLogger('main'),
})
