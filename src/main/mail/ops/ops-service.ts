// Brings the changes that wait in the operation queue to the servers. One instance serves one open mailbox; its
// operations lie in files by subject and share its context.

import { systemClock } from '#main/foundation/clock.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { MailTelemetry } from '#main/mail-api/mail-telemetry.ts'
import type { ActiveFolderRead, NetworkState, OpsQueueSummary } from '#shared/types/op-queue.ts'
import { disconnectAccount, ensureFiberFor, removeFiber } from './account-fibers.ts'
import { onOpSettled } from './actions/action-log.ts'
import type { RemovalReceipt } from './actions/action-steps.ts'
import * as batches from './actions/batch-actions.ts'
import * as folderReads from './actions/folder-read.ts'
import * as messages from './actions/message-actions.ts'
import * as threads from './actions/thread-actions.ts'
import { MovedIds } from './commit/moved-ids.ts'
import { flushHeldOps, startQueue, stopQueue } from './lifecycle.ts'
import type { NetworkSignal } from './network/network-gate.ts'
import type { OpSettledListener, OpsContext, OpsStartOptions } from './ops-context.ts'
import { _assertStarted, _wakeAccount } from './queue-access.ts'
import { withLogTag } from './queue-log.ts'
import { QueueSummary } from './queue-summary.ts'
import { recoverAfterRestart } from './recovery.ts'
import { createUndoState } from './undo/removal-ledger.ts'
import { RETRY_DELAYS } from './worker/retry-delays.ts'

type Surroundings = Partial<Pick<OpsContext, 'logger' | 'clock' | 'delays' | 'telemetry'>>

export class OpsService {
  readonly #context: OpsContext

  constructor({
    logger = getLogger('main'),
    clock = systemClock,
    delays = RETRY_DELAYS,
    telemetry = MailTelemetry,
  }: Surroundings = {}) {
    const log = withLogTag(logger, 'OpsService')
    this.#context = {
      logger,
      log,
      clock,
      delays,
      telemetry,
      summary: new QueueSummary(() => this.#context.run, log),
      opSettledListeners: new Set(),
      fibers: new Map(),
      pendingDisconnects: new Map(),
      deferredFiberStarts: new Map(),
      undo: createUndoState(),
      movedIds: new MovedIds(clock),
      resultGroups: new Map(),
      run: undefined,
      isStarted: false,
    }
  }

  start(options: OpsStartOptions): Promise<void> {
    return startQueue(this.#context, options)
  }

  stop(): Promise<void> {
    return stopQueue(this.#context)
  }

  flushHeldOps(): Promise<number> {
    return flushHeldOps(this.#context)
  }

  recoverAfterRestart(): Promise<void> {
    return recoverAfterRestart(this.#context)
  }

  ensureFiberFor(accountId: string, accountEmail: string): void {
    ensureFiberFor(this.#context, accountId, accountEmail)
  }

  removeFiber(accountId: string): Promise<void> {
    return removeFiber(this.#context, accountId)
  }

  disconnectAccount(accountId: string): Promise<void> {
    return disconnectAccount(this.#context, accountId)
  }

  resumeAfterReauth(accountId: string): void {
    this.#context.fibers.get(accountId)?.resumeAfterReauth()
  }

  /** As last read, without a call of the storage. */
  getQueueSummary(): OpsQueueSummary {
    return this.#context.summary.current
  }

  getNetworkState(): NetworkState {
    return this.#context.run?.monitor.state() ?? 'unknown'
  }

  isOffline(): boolean {
    return this.getNetworkState() === 'offline'
  }

  reportNetSignal(signal: NetworkSignal): void {
    this.#context.run?.monitor.report(signal)
  }

  reportNavigator(isOnline: boolean): void {
    this.#context.run?.monitor.reportNavigator(isOnline)
  }

  markRead(input: messages.MarkReadInput): Promise<void> {
    return messages.markRead(this.#context, input)
  }

  toggleStar(input: messages.StarInput): Promise<void> {
    return messages.toggleStar(this.#context, input)
  }

  archive(input: messages.ArchiveInput): Promise<RemovalReceipt> {
    return messages.archive(this.#context, input)
  }

  move(input: messages.MoveInput): Promise<void> {
    return messages.move(this.#context, input)
  }

  deleteEmail(input: messages.DeleteInput): Promise<RemovalReceipt> {
    return messages.deleteEmail(this.#context, input)
  }

  markSpam(input: messages.SpamInput): Promise<void> {
    return messages.markSpam(this.#context, input)
  }

  reportPhishing(input: messages.SpamInput): Promise<void> {
    return messages.reportPhishing(this.#context, input)
  }

  notSpam(input: messages.SpamInput): Promise<void> {
    return messages.notSpam(this.#context, input)
  }

  archiveBatch(input: batches.ArchiveBatchInput): Promise<RemovalReceipt> {
    return batches.archiveBatch(this.#context, input)
  }

  moveBatch(input: batches.MoveBatchInput): Promise<readonly batches.QueuedMove[]> {
    return batches.moveBatch(this.#context, input)
  }

  deleteBatch(input: batches.DeleteBatchInput): Promise<RemovalReceipt> {
    return batches.deleteBatch(this.#context, input)
  }

  markReadBatch(input: batches.MarkReadBatchInput): Promise<void> {
    return batches.markReadBatch(this.#context, input)
  }

  toggleStarBatch(input: batches.StarBatchInput): Promise<void> {
    return batches.toggleStarBatch(this.#context, input)
  }

  threadMove(input: threads.ThreadMoveInput): Promise<void> {
    return threads.threadMove(this.#context, input)
  }

  threadArchive(input: threads.ThreadInput): Promise<RemovalReceipt> {
    return threads.threadArchive(this.#context, input)
  }

  threadTrash(input: threads.ThreadInput): Promise<RemovalReceipt> {
    return threads.threadTrash(this.#context, input)
  }

  markFolderRead(input: folderReads.FolderReadInput): Promise<void> {
    return folderReads.markFolderRead(this.#context, input)
  }

  releaseFolderReadOps(accountId: string, folderId: string): Promise<number> {
    return folderReads.releaseFolderReadOps(this.#context, accountId, folderId)
  }

  listActiveFolderReadOps(accountId: string): Promise<readonly ActiveFolderRead[]> {
    return folderReads.listActiveFolderReadOps(this.#context, accountId)
  }

  /** Answers the function that removes the listener. */
  onOpSettled(listener: OpSettledListener): () => void {
    return onOpSettled(this.#context, listener)
  }

  _assertStarted(): void {
    _assertStarted(this.#context)
  }

  /** After each write into the account's queue. */
  _wakeAccount(accountId: string): void {
    _wakeAccount(this.#context, accountId)
  }
}
