// Brings the changes that wait in the operation queue to the servers. One instance serves one open mailbox; its
// operations lie in files by subject and share its context.

import { systemClock } from '#main/foundation/clock.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import { MailTelemetry } from '#main/mail-api/mail-telemetry.ts'
import { bindContext } from '#shared/bind-context.ts'
import type { ComposeEmailData, UnansweredDraft } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { NetworkState, OpsQueueSummary } from '#shared/types/op-queue.ts'
import { disconnectAccount, ensureFiberFor, removeFiber, retryAwaitedServers } from './account-fibers.ts'
import { onOpSettled } from './actions/action-log.ts'
import * as batchActions from './actions/batch-actions.ts'
import { listActiveFolderReadOps, markFolderRead, releaseFolderReadOps } from './actions/folder-read.ts'
import * as messageActions from './actions/message-actions.ts'
import * as threadActions from './actions/thread-actions.ts'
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
import type { OpsContext } from './ops-context.ts'
import { _assertStarted, _wakeAccount } from './queue-access.ts'
import { QueueSummary } from './queue-summary.ts'
import { recoverAfterRestart } from './recovery.ts'
import { type StoredDraft, uploadDraftAside } from './sending/draft-aside.ts'
import type { DraftIntent, DraftTurn } from './sending/draft-turns.ts'
import { EmailIdAliases } from './sending/email-id-aliases.ts'
import { discardHeldSend, discardOp, listOutbox, retryDead } from './sending/outbox.ts'
import { noteFileIds, storedFilesOf } from './sending/present-ids.ts'
import {
  cancelQueuedDraftUpserts,
  deleteDraft,
  keepWaitingText,
  queueDraftUpsert,
  resolveEmailId,
  storeDraftSaveNow,
} from './sending/queued-drafts.ts'
import { recoverSendAsFailure } from './sending/refused-sender.ts'
import { prepareDirectDispatch, queueSend, removeFailedSends } from './sending/send.ts'
import { uploadNewDraftAside } from './sending/unanswered-drafts.ts'
import { settleUncertainSends } from './sending/uncertain-sends.ts'
import { createUndoState } from './undo/removal-ledger.ts'
import { undoRemoval } from './undo/undo-removal.ts'
import { cancelUnsentMoves, sendHeldMoves } from './undo/unsent-moves.ts'
import { RETRY_DELAYS } from './worker/retry-delays.ts'

/**
 * The parts of the context that a caller may replace, for instance with its own clock or retry
 * delays. All the maps, sets and id tables are built anew on each call of the factory, so two
 * services share none of them.
 */
type Surroundings = Partial<Pick<OpsContext, 'logger' | 'clock' | 'delays' | 'telemetry'>>

/**
 * Derived from the factory, so a method added to the returned object is part of the type without a
 * second declaration.
 */
export type OpsService = ReturnType<typeof createOpsService>

/**
 * Builds one context and hands it to every operation, so they all see the same fibers, undo state
 * and id tables. `run` is undefined until the queue is started, and the methods here read it from
 * the context at each call instead of keeping a copy. The summary gets a function for the same
 * reason: a value taken at this point would stay undefined for good.
 */
export const createOpsService = ({
  logger = getLogger('main'),
  clock = systemClock,
  delays = RETRY_DELAYS,
  telemetry = MailTelemetry,
}: Surroundings = {}) => {
  const log = taggedLog('[OpsService]', logger)
  const context: OpsContext = {
    logger,
    log,
    clock,
    delays,
    telemetry,
    summary: new QueueSummary(() => context.run, log),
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
  // Without a run there is no monitor to ask, and the answer is "unknown" rather than "offline".
  const getNetworkState = (): NetworkState => context.run?.monitor.state() ?? 'unknown'

  return {
    ...bindContext(context, {
      start: startQueue,
      stop: stopQueue,
      flushHeldOps,
      drainAccount,
      finishForQuit,
      finishForSignOut,
      recoverAfterRestart,
      ensureFiberFor,
      removeFiber,
      disconnectAccount,
      retryAwaitedServers,
      returnCaughtAnswers,
      settleUncertainSends,
      sweepExpiredConfirmed,
      onOpSettled,

      ...messageActions,
      ...batchActions,
      ...threadActions,
      markFolderRead,
      releaseFolderReadOps,
      listActiveFolderReadOps,
      undoRemoval,
      sendHeldMoves,
      cancelUnsentMoves,

      queueDraftUpsert,
      storeDraftSaveNow,
      deleteDraft,
      cancelQueuedDraftUpserts,
      resolveEmailId,
      queueSend,
      prepareDirectDispatch,
      removeFailedSends,
      listOutbox,
      retryDead,
      discardOp,
      discardHeldSend,
      recoverSendAsFailure,

      _assertStarted,
      _wakeAccount,
    }),

    movedIds: context.movedIds as Pick<MovedIds, 'resolve'>,
    fileIds: context.fileIds as Pick<EmailIdAliases, 'resolve'>,

    // `data` must already name its draft by `emailId`. `upload` receives the draft id to save
    // under, or null when there is none. The type parameter lets the caller get back exactly what
    // its own `upload` returns.
    uploadNewDraftAside: <Saved>(
      data: ComposeEmailData & Readonly<{ emailId: string }>,
      upload: (draftId: string | null) => Promise<Saved>,
      earlier?: UnansweredDraft,
    ): Promise<Saved> => uploadNewDraftAside(context, data, upload, earlier),

    // Here `upload` receives the message data as an argument, so it should send what it is given
    // and not the `data` its caller still holds.
    uploadDraftAside: <Saved extends object>(
      data: StoredDraft,
      upload: (data: ComposeEmailData) => Promise<Saved>,
    ): Promise<Saved> => uploadDraftAside(context, data, upload),

    /** Runs `work` in turn with the other requests of the draft. Without an open queue there is nothing to wait for. */
    takeDraftTurn: <Result>(
      emailId: string,
      work: (turn: DraftTurn | null) => Promise<Result>,
      { intent }: Readonly<{ intent?: DraftIntent | undefined }>,
    ): Promise<Result> => {
      // Comes before the request for a turn, because `work` may wait a long time behind other
      // requests and the new text would exist only in memory until then. It is not awaited, so the
      // turn is asked for within the same call and two writes keep the order in which they were
      // made.
      if (intent?.kind === 'write') void keepWaitingText(context, intent.data)
      // `take` returns a promise, so the right side runs only when there is no run. `work` then
      // starts at once and must cope with a null turn.
      return context.run?.draftTurns.take(emailId, work, { intent }) ?? work(null)
    },
    // Gives an empty map while no queue is open, so callers can look up a draft without checking
    // first.
    listDraftRequests: (): ReadonlyMap<string, readonly DraftTurn[]> =>
      context.run?.draftTurns.listRequests() ?? new Map(),

    /** Settles when no upload of the draft is on its way. */
    async waitForDraftUploads(emailId: string): Promise<void> {
      // Without a run this resolves immediately.
      await context.run?.draftTurns._waitForInflightDraft(emailId)
    },

    /**
     * Lets earlier ids lead to a draft that another device has saved: it is another message with other files since
     * then.
     */
    followSavedElsewhere(former: EmailRow, present: EmailRow): void {
      // Leads from the old id to the new one: after a draft "a" was saved elsewhere as "b",
      // resolving "a" gives "b". Swapped arguments would send later requests to the message that
      // is gone.
      context.run?.emailIdAliases.record(former.id, present.id)
      // File ids lie in the context and not in the run, so they are noted even when the line above
      // had no run to write to.
      noteFileIds(context.fileIds, former, storedFilesOf(present))
    },

    // Counterpart of `pauseForReauth`, for use once the account is signed in again. An account
    // without a fiber is ignored.
    resumeAfterReauth(accountId: string): void {
      context.fibers.get(accountId)?.resumeAfterReauth()
    },

    /** Stops sending the account's changes after another request was refused. They wait without further attempts. */
    pauseForReauth(accountId: string): void {
      // With no fiber nothing is remembered here, so a fiber created later is not paused by this
      // call.
      context.fibers.get(accountId)?.pauseForReauth()
    },

    /** The counts as they were last read, without a call of the database. */
    getQueueSummary: (): OpsQueueSummary => context.summary.current,

    getNetworkState,
    // An "unknown" state counts as not offline, so this is false before the queue starts.
    isOffline: (): boolean => getNetworkState() === 'offline',

    // A signal that arrives while no queue is open is dropped and not delivered later.
    reportNetSignal(signal: NetworkSignal): void {
      context.run?.monitor.report(signal)
    },

    // Kept apart from `reportNetSignal`, since the monitor takes this flag through a method of its
    // own. It too is lost without a run.
    reportNavigator(isOnline: boolean): void {
      context.run?.monitor.reportNavigator(isOnline)
    },
  }
}
