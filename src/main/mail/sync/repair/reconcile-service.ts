// Repairs what the change feeds have missed, one segment (an age band of a folder) at a time: on the scheduler's tick,
// when the mailbox opens, after a cursor has expired, and on demand. One instance serves one open mailbox.

import { taggedLog } from '#main/foundation/tagged-log.ts'
import { isGroupFolderId } from '#shared/mail/folder-ids.ts'
import type { Log, LogFacts } from '#shared/types/log.ts'
import type { FolderRef, SyncEvents } from '../sync-types.ts'
import {
  GHOST_RETRY_BACKOFF_MS,
  isNewestBand,
  pickSegments,
  type SegmentRef,
  selectDue,
  weightedIntervalMs,
} from './pick-segments.ts'
import { captureRepairLease, describeFolder } from './repair-run.ts'
import { seedLadders } from './seed-ladders.ts'
import {
  LOG_TAG,
  type SegmentCollaborators,
  SegmentReconciler,
  type SegmentRunResult,
} from './segment-pass.ts'

const DEFAULT_MAX_CONCURRENT_SEGMENTS = 3

export type SegmentReconcileSummary = FolderRef & Pick<SegmentRunResult, 'added' | 'patched' | 'deleted'>

export type ReconcileCollaborators = SegmentCollaborators &
  Readonly<{
    nowProvider?: () => number
    maxConcurrentSegments?: number
    /** Called after a run that has changed what the folder's lists show. */
    onSegmentReconciled?: (summary: SegmentReconcileSummary) => void
    track?: (name: string, properties: Readonly<Record<string, unknown>>) => void
  }>

export class ReconcileService {
  /** Settles when the ladders are seeded and the overdue newest bands have run. Never fails. */
  readonly started: Promise<void>
  readonly #collaborators: ReconcileCollaborators
  readonly #reconciler: SegmentReconciler
  readonly #log: Log
  readonly #now: () => number
  readonly #concurrency: number
  readonly #disposal = new AbortController()
  /** Folders that could not be resolved and have been reported. */
  readonly #ghosts = new Set<string>()
  /** Maps an account to its running burst. */
  readonly #bursts = new Map<string, Promise<void>>()
  readonly #scheduledRuns = new Map<string, Promise<boolean>>()

  constructor(collaborators: ReconcileCollaborators) {
    this.#collaborators = collaborators
    this.#log = taggedLog(LOG_TAG, collaborators.logger)
    this.#reconciler = new SegmentReconciler(collaborators)
    this.#now = collaborators.nowProvider ?? Date.now
    this.#concurrency = collaborators.maxConcurrentSegments ?? DEFAULT_MAX_CONCURRENT_SEGMENTS
    collaborators.syncManager.on('reconcileRequested', this.#onReconcileRequested)
    collaborators.syncManager.on('cleanup', this.#onCleanup)
    this.started = seedLadders(collaborators, this.#now, this.#disposal.signal)
      .then(() => this.#runBootBurst())
      .catch(error => this.#log.warn('seed from cache failed', { reason: error }))
  }

  /** Runs the most overdue segments. It yields to any other phase of the sync engine. */
  async tick(): Promise<void> {
    const { syncManager, segmentStore } = this.#collaborators
    const { phase } = syncManager.state
    if (phase !== 'idle') return this.#log.info('tick skipped — sync', { phase })
    const nowMs = this.#now()
    const segments = (await segmentStore.listAll()).filter(({ accountId }) => !this.#bursts.has(accountId))
    const due = selectDue(segments, syncManager.mailboxAccounts, nowMs)
    if (due.length === 0) return

    const picked = pickSegments(due, this.#concurrency)
    this.#log.info('tick', {
      eligible: due.length,
      picked: picked.length,
      seg0Eligible: due.filter(isNewestBand).length,
    })
    await Promise.all(picked.map(segment => this.#runAndNotify(segment, nowMs)))
  }

  /** Compares every segment of the account, one after the other. Calls during a run share it. */
  runImmediate(accountId: string, reason: string): Promise<void> {
    if (this.#bursts.has(accountId)) this.#log.info('immediate dedup', { accountId, reason })
    return this.#bursts.getOrInsertComputed(accountId, () =>
      this.#runBurst(accountId, reason).finally(() => this.#bursts.delete(accountId)),
    )
  }

  /** Compares one segment at once, due or not. Returns whether the pass completed, and never fails. */
  async scheduleSegmentReconcile(accountId: string, folderId: string, segmentIdx: number): Promise<boolean> {
    if (this.#isDisposed) return false
    const segment = { accountId, folderId, segmentIdx }
    const key = [accountId, folderId, segmentIdx].join('\0')
    if (this.#scheduledRuns.has(key)) this.#log.info('scheduled reconcile dedup', describeSegment(segment))
    return this.#scheduledRuns.getOrInsertComputed(key, () =>
      this.#runAndNotify(segment, this.#now()).finally(() => this.#scheduledRuns.delete(key)),
    )
  }

  onBootstrapComplete(accountId: string, folderId: string, oldestDateMs: number | null): Promise<void> {
    this.#reconciler.forgetFolder(accountId, folderId)
    return this.#extendLadder(accountId, folderId, oldestDateMs)
  }

  onLoadmoreComplete(accountId: string, folderId: string, oldestDateMs: number | null): Promise<void> {
    return this.#extendLadder(accountId, folderId, oldestDateMs)
  }

  /**
   * Forgets the segments of an account. Its leases must have ended before, or a pass that is on its way stamps its
   * segment again.
   */
  dropForAccount(accountId: string): Promise<void> {
    this.#reconciler.forgetAccount(accountId)
    return this.#collaborators.segmentStore.deleteForAccount(accountId)
  }

  dispose(): void {
    this.#disposal.abort()
    this.#collaborators.syncManager.off('reconcileRequested', this.#onReconcileRequested)
    this.#collaborators.syncManager.off('cleanup', this.#onCleanup)
  }

  get #isDisposed(): boolean {
    return this.#disposal.signal.aborted
  }

  readonly #onReconcileRequested = ({ accountId, reason }: SyncEvents['reconcileRequested']): void => {
    if (this.#isDisposed || !accountId) return
    this.runImmediate(accountId, reason).catch(error =>
      this.#log.warn('immediate from event failed', { accountId }, { reason: error }),
    )
  }

  readonly #onCleanup = ({ deleted }: SyncEvents['cleanup']): void => {
    if (deleted > 0) this.#reconciler.forgetAll()
  }

  /**
   * Adds the bands down to the oldest cached mail. New ones are due at once, because a page of a list has compared no
   * whole band.
   */
  async #extendLadder(accountId: string, folderId: string, oldestDateMs: number | null): Promise<void> {
    const { syncManager, segmentStore } = this.#collaborators
    const isCurrent = captureRepairLease(syncManager, accountId)
    if (isGroupFolderId(folderId, accountId) || !isCurrent()) return
    await segmentStore.ensureSegmentsCovering(accountId, folderId, oldestDateMs, this.#now(), null)
  }

  async #runBootBurst(): Promise<void> {
    if (this.#isDisposed) return
    const { syncManager, segmentStore } = this.#collaborators
    const nowMs = this.#now()
    const newest = (await segmentStore.listAll()).filter(isNewestBand)
    if (newest.length === 0) return
    const due = selectDue(newest, syncManager.mailboxAccounts, nowMs)
    if (due.length === 0)
      return this.#log.info('boot seg0 burst skipped — none overdue', { total: newest.length })

    this.#log.info('boot seg0 burst start', {
      eligible: due.length,
      total: newest.length,
      concurrency: this.#concurrency,
    })
    const outcomes: boolean[] = []
    while (outcomes.length < due.length && !this.#isDisposed) {
      const chunk = due.slice(outcomes.length, outcomes.length + this.#concurrency)
      outcomes.push(...(await Promise.all(chunk.map(segment => this.#runAtBoot(segment)))))
    }
    const succeeded = outcomes.filter(Boolean).length
    this.#log.info('boot seg0 burst done', { succeeded, failed: outcomes.length - succeeded })
  }

  async #runBurst(accountId: string, reason: string): Promise<void> {
    const { syncManager, segmentStore } = this.#collaborators
    const isCurrent = captureRepairLease(syncManager, accountId)
    // All segments become due, so that the next tick takes whatever the burst does not finish.
    await segmentStore.resetForAccount(accountId)
    const segments = (await segmentStore.listAll())
      .filter(segment => segment.accountId === accountId)
      .sort((one, other) => one.folderId.localeCompare(other.folderId) || one.segmentIdx - other.segmentIdx)
    if (segments.length === 0) return this.#log.info('immediate no segments', { accountId })

    this.#log.info('immediate start', { accountId, reason, count: segments.length })
    const summaries = new Map<string, SegmentReconcileSummary>()
    let failed = 0
    for (const [done, segment] of segments.entries()) {
      if (this.#isDisposed || !isCurrent()) {
        const cause = this.#isDisposed ? 'disposed' : 'account removed'
        return this.#log.info(`immediate aborted (${cause})`, {
          succeeded: done - failed,
          failed,
          remaining: segments.length - done,
        })
      }
      try {
        const result = await this.#runPass(segment, this.#now())
        if (hasChanged(result))
          summaries.set(segment.folderId, summarise(segment, result, summaries.get(segment.folderId)))
      } catch (error) {
        failed++
        this.#log.warn('immediate segment failed', { ...describeSegment(segment), reason: error })
      }
    }
    if (isCurrent()) for (const summary of summaries.values()) this.#notify(summary)
    this.#log.info('immediate done', {
      succeeded: segments.length - failed,
      failed,
      foldersAffected: summaries.size,
    })
  }

  /**
   * Compares a segment at the start. One that fails stays due for the next tick: the network may still be coming up.
   */
  async #runAtBoot(segment: SegmentRef): Promise<boolean> {
    try {
      return await this.#runPassAndNotify(segment, this.#now())
    } catch (error) {
      this.#log.warn('boot segment failed', { ...describeSegment(segment), reason: error })
      return false
    }
  }

  /** Compares a segment. One that fails waits a whole interval, like one that has run. */
  async #runAndNotify(segment: SegmentRef, nowMs: number): Promise<boolean> {
    const { syncManager, segmentStore } = this.#collaborators
    const { accountId, folderId, segmentIdx } = segment
    const isCurrent = captureRepairLease(syncManager, accountId)
    try {
      return await this.#runPassAndNotify(segment, nowMs)
    } catch (error) {
      if (!isCurrent()) return false
      this.#log.warn('tick segment failed', { ...describeSegment(segment), reason: error })
      await segmentStore
        .upsert(accountId, folderId, segmentIdx, new Date(nowMs).toISOString())
        .catch(failure =>
          this.#log.warn('failed-advance write failed', { ...describeSegment(segment), reason: failure }),
        )
      return false
    }
  }

  /** Returns whether the pass completed. */
  async #runPassAndNotify(segment: SegmentRef, nowMs: number): Promise<boolean> {
    const isCurrent = captureRepairLease(this.#collaborators.syncManager, segment.accountId)
    const result = await this.#runPass(segment, nowMs)
    if (hasChanged(result) && isCurrent()) this.#notify(summarise(segment, result))
    return result.completed
  }

  async #runPass(segment: SegmentRef, nowMs: number): Promise<SegmentRunResult> {
    const { accountId, folderId, segmentIdx } = segment
    const result = await this.#reconciler.runSegment(accountId, folderId, segmentIdx, nowMs)
    if (result.unresolvedFolder) {
      this.#reportGhost(segment)
      await this.#backOffGhost(segment, nowMs)
    }
    return result
  }

  #reportGhost({ accountId, folderId, segmentIdx }: SegmentRef): void {
    const key = `${accountId}\0${folderId}`
    if (this.#ghosts.has(key)) return
    this.#ghosts.add(key)
    const family = isGroupFolderId(folderId) ? 'group' : 'unknown'
    try {
      this.#collaborators.track?.('mail_ghost_folder_detected', { family, segment_idx: segmentIdx })
    } catch (error) {
      this.#log.warn('ghost tracking emit failed', { reason: error })
    }
  }

  /** Dates a segment so that it falls due again just barely, and cannot take the places of healthy segments. */
  async #backOffGhost(segment: SegmentRef, nowMs: number): Promise<void> {
    const { syncManager, segmentStore } = this.#collaborators
    const stampMs = nowMs - weightedIntervalMs(segment, syncManager.mailboxAccounts) + GHOST_RETRY_BACKOFF_MS
    await segmentStore
      .advanceIfExists(
        segment.accountId,
        segment.folderId,
        segment.segmentIdx,
        new Date(stampMs).toISOString(),
      )
      .catch(error =>
        this.#log.warn('ghost backoff write failed', { ...describeSegment(segment), reason: error }),
      )
  }

  #notify(summary: SegmentReconcileSummary): void {
    try {
      this.#collaborators.onSegmentReconciled?.(summary)
    } catch (error) {
      this.#log.warn('onSegmentReconciled threw', { ...describeFolder(summary), reason: error })
    }
  }
}

const describeSegment = (segment: SegmentRef): LogFacts => ({
  ...describeFolder(segment),
  idx: segment.segmentIdx,
})

const hasChanged = ({ added, patched, deleted, floorLowered }: SegmentRunResult): boolean =>
  added + patched + deleted > 0 || floorLowered

const summarise = (
  { accountId, folderId }: FolderRef,
  { added, patched, deleted }: SegmentRunResult,
  earlier = { added: 0, patched: 0, deleted: 0 },
): SegmentReconcileSummary => ({
  accountId,
  folderId,
  added: earlier.added + added,
  patched: earlier.patched + patched,
  deleted: earlier.deleted + deleted,
})
