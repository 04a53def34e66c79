// Brings the changes that wait in the operation queue to the servers. One instance serves one open mailbox; its
// operations lie in files by subject and share its context.

import { systemClock } from '#main/foundation/clock.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import { MailTelemetry } from '#main/mail-api/mail-telemetry.ts'
import type { ParsedEmail } from '#main/mail-api/wire/message.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { RemovalReceipt } from '#shared/types/mail-changes.ts'
import type {
  ActiveFolderRead,
  EnqueueInput,
  NetworkState,
  OpsQueueSummary,
  OutboxEntry,
  SendAsRecoveryAction,
  UndoRemovalRequest,
  UndoRemovalResult,
} from '#shared/types/op-queue.ts'
import {
  disconnectAccount,
  ensureFiberFor,
  type KeepElsewhere,
  removeFiber,
  retryAwaitedServers,
} from './account-fibers.ts'
import { onOpSettled } from './actions/action-log.ts'
import * as batches from './actions/batch-actions.ts'
import * as folderReads from './actions/folder-read.ts'
import * as messages from './actions/message-actions.ts'
import * as threads from './actions/thread-actions.ts'
import { sweepExpiredConfirmed } from './commit/confirmed-sweep.ts'
import { MovedIds } from './commit/moved-ids.ts'
import { returnCaughtAnswers } from './dispatch/caught-answers.ts'
import {
  drainAccount,
  finishForQuit,
  finishForSignOut,
  flushHeldOps,
  startQueue,
  stopQueue,
} from './lifecycle.ts'
import type { NetworkSignal } from './network/network-gate.ts'
import type { OpSettledListener, OpsContext, OpsStartOptions, UnansweredDraft } from './ops-context.ts'
import { _assertStarted, _wakeAccount } from './queue-access.ts'
import { QueueSummary } from './queue-summary.ts'
import { recoverAfterRestart } from './recovery.ts'
import { type StoredDraft, uploadDraftAside } from './sending/draft-aside.ts'
import {
  cancelQueuedDraftUpserts,
  deleteDraft,
  type QueuedDraft,
  queueDraftUpsert,
  resolveEmailId,
  storeDraftSaveNow,
} from './sending/draft-saves.ts'
import { EmailIdAliases } from './sending/email-id-aliases.ts'
import { discardHeldSend, discardOp, listOutbox, retryDead } from './sending/outbox.ts'
import { noteFileIds, storedFilesOf } from './sending/present-ids.ts'
import { recoverSendAsFailure } from './sending/refused-sender.ts'
import {
  type DirectDispatch,
  prepareDirectDispatch,
  queueSend,
  removeFailedSends,
  type SendOptions,
} from './sending/send.ts'
import { uploadNewDraftAside } from './sending/unanswered-drafts.ts'
import { settleUncertainSends } from './sending/uncertain-sends.ts'
import { createUndoState } from './undo/removal-ledger.ts'
import { undoRemoval } from './undo/undo-removal.ts'
import { type FiledEmail, sendHeldMoves, takeBackUnsentMoves } from './undo/unsent-moves.ts'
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
    const log = taggedLog('[OpsService]', logger)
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
      movedIds: new MovedIds(),
      fileIds: new EmailIdAliases(clock),
      committedThreadMembers: new Map(),
      reportedOutsideInbox: new Set(),
      resultGroups: new Map(),
      run: undefined,
      isStarted: false,
    }
  }

  get movedIds(): Pick<MovedIds, 'resolve'> {
    return this.#context.movedIds
  }

  get fileIds(): Pick<EmailIdAliases, 'resolve'> {
    return this.#context.fileIds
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

  drainAccount(accountId: string): Promise<void> {
    return drainAccount(this.#context, accountId)
  }

  finishForQuit(): Promise<void> {
    return finishForQuit(this.#context)
  }

  finishForSignOut(mayLeaveUnsentMail: () => Promise<boolean>): Promise<boolean> {
    return finishForSignOut(this.#context, mayLeaveUnsentMail)
  }

  recoverAfterRestart(): Promise<void> {
    return recoverAfterRestart(this.#context)
  }

  /** Settles when no upload, save, send or discard of the draft is on its way. */
  async untilDraftRests(emailId: string): Promise<void> {
    await this.#context.run?.draftTurns._waitForInflightDraft(emailId)
  }

  /** Another device has saved the draft, which is another message with other files since then. */
  followSavedElsewhere(former: EmailRow, present: EmailRow): void {
    this.#context.run?.emailIdAliases.record(former.id, present.id)
    noteFileIds(this.#context.fileIds, former, storedFilesOf(present))
  }

  ensureFiberFor(accountId: string, accountEmail: string): void {
    ensureFiberFor(this.#context, accountId, accountEmail)
  }

  removeFiber(accountId: string): Promise<void> {
    return removeFiber(this.#context, accountId)
  }

  disconnectAccount(accountId: string, keepElsewhere?: KeepElsewhere): Promise<void> {
    return disconnectAccount(this.#context, accountId, keepElsewhere)
  }

  sendHeldMoves(accountId: string, targetFolderId: string): Promise<void> {
    return sendHeldMoves(this.#context, accountId, targetFolderId)
  }

  undoRemoval(request: UndoRemovalRequest): Promise<UndoRemovalResult> {
    return undoRemoval(this.#context, request)
  }

  takeBackUnsentMoves(places: readonly FiledEmail[], targetFolderId: string): Promise<ReadonlySet<string>> {
    return takeBackUnsentMoves(this.#context, places, targetFolderId)
  }

  returnCaughtAnswers(accountId: string, arrivals: readonly ParsedEmail[]): Promise<void> {
    return returnCaughtAnswers(this.#context, accountId, arrivals)
  }

  sweepExpiredConfirmed(accountId?: string): Promise<number> {
    return sweepExpiredConfirmed(this.#context, accountId)
  }

  resumeAfterReauth(accountId: string): void {
    this.#context.fibers.get(accountId)?.resumeAfterReauth()
  }

  retryAwaitedServers(accountId?: string): Promise<void> {
    return retryAwaitedServers(this.#context, accountId)
  }

  settleUncertainSends(accountId: string): Promise<void> {
    return settleUncertainSends(this.#context, accountId)
  }

  /** For a refusal that another request has met: the account's changes wait without trying. */
  pauseForReauth(accountId: string): void {
    this.#context.fibers.get(accountId)?.pauseForReauth()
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

  notSpam(input: messages.NotSpamInput): Promise<void> {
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

  queueDraftUpsert(data: ComposeEmailData, isOvertaken?: () => boolean): Promise<QueuedDraft> {
    return queueDraftUpsert(this.#context, data, isOvertaken)
  }

  uploadNewDraftAside<Saved>(
    data: ComposeEmailData & Readonly<{ emailId: string }>,
    upload: (draftId: string | null) => Promise<Saved>,
    earlier?: UnansweredDraft,
  ): Promise<Saved> {
    return uploadNewDraftAside(this.#context, data, upload, earlier)
  }

  uploadDraftAside<Saved extends object>(
    data: StoredDraft,
    upload: (data: ComposeEmailData) => Promise<Saved>,
  ): Promise<Saved> {
    return uploadDraftAside(this.#context, data, upload)
  }

  storeDraftSaveNow(data: ComposeEmailData): Promise<void> {
    return storeDraftSaveNow(this.#context, data)
  }

  deleteDraft(
    accountId: string,
    emailId: string | null,
    draftId: string | null,
    sourceFolder: string,
    options?: Pick<EnqueueInput, 'silentSuccess'>,
  ): Promise<void> {
    return deleteDraft(this.#context, accountId, emailId, draftId, sourceFolder, options)
  }

  cancelQueuedDraftUpserts(emailId: string | null, accountId: string): Promise<number> {
    return cancelQueuedDraftUpserts(this.#context, emailId, accountId)
  }

  resolveEmailId(emailId: string): string {
    return resolveEmailId(this.#context, emailId)
  }

  queueSend(data: ComposeEmailData, options?: SendOptions): Promise<string> {
    return queueSend(this.#context, data, options)
  }

  prepareDirectDispatch(emailId: string | null | undefined, accountId: string): Promise<DirectDispatch> {
    return prepareDirectDispatch(this.#context, emailId, accountId)
  }

  removeFailedSends(emailId: string, accountId: string): Promise<void> {
    return removeFailedSends(this.#context, emailId, accountId)
  }

  listOutbox(accountId?: string): Promise<readonly OutboxEntry[]> {
    return listOutbox(this.#context, accountId)
  }

  retryDead(opId: string): Promise<boolean> {
    return retryDead(this.#context, opId)
  }

  discardOp(opId: string): Promise<boolean> {
    return discardOp(this.#context, opId)
  }

  discardHeldSend(opId: string): Promise<boolean> {
    return discardHeldSend(this.#context, opId)
  }

  recoverSendAsFailure(opId: string, action: SendAsRecoveryAction): Promise<string | null> {
    return recoverSendAsFailure(this.#context, opId, action)
  }

  _assertStarted(): void {
    _assertStarted(this.#context)
  }

  /** After each write into the account's queue. */
  _wakeAccount(accountId: string): void {
    _wakeAccount(this.#context, accountId)
  }
}
