// Does what follows from each result of a worker, once the row has its new state.

import { filledText, finiteNumber } from '#shared/read-fields.ts'
import type { QueuedOp } from '#shared/types/op-queue.ts'
import type { AccountLease } from '../../sync/cache/account-leases.ts'
import { _emitOpSettled } from '../actions/action-log.ts'
import type { DispatchResult } from '../dispatch/dispatch-result.ts'
import { MOVING_OP_TYPES, THREAD_OP_TYPES } from '../op-families.ts'
import { parsePayload } from '../op-payload.ts'
import type { OpsContext, OpsRun } from '../ops-context.ts'
import { tryOrWarn } from '../queue-log.ts'
import { _restoreFailedSendDraft } from '../sending/failed-send.ts'
import { recordResultForUndo } from '../undo/removal-ledger.ts'
import { errorToKeep } from '../worker/settle-result.ts'
import { type CacheWriter, leasedCache } from './cache-writer.ts'
import { _commitWithUnreadDebt } from './commit.ts'
import { listTouchedFolders } from './commit-targets.ts'
import { dropMovedImapMail } from './moved-imap-mail.ts'
import { _trackActionResult, leaveResultBatch, TELEMETRY_ERROR_TYPES } from './result-telemetry.ts'
import { rollBackNotSpam, rollBackUndoStep } from './rollbacks.ts'

/** The worker that a result comes from. */
export type ResultSource = Readonly<{ context: OpsContext; run: OpsRun; lease: AccountLease }>

export const _onFiberResult = async (source: ResultSource, op: QueuedOp, result: DispatchResult) => {
  try {
    await _handleSideEffects(source, op, result)
  } finally {
    // Stands in `finally` so that the op is released even when a side effect throws. The error
    // still reaches the caller.
    releaseResult(source, op)
  }
}

/** Handles an answer that arrives after its worker has stopped. */
export const dropFiberResult = (source: ResultSource, op: QueuedOp): void => {
  source.context.summary.noteChange()
  // Leaves without counting a result. Otherwise the batch would wait for this op and never be
  // reported.
  leaveResultBatch(source.context, op.id)
  releaseResult(source, op)
}

/** Makes the windows read again what the change touches: its source folder, or all folders of the account. */
export const refreshAfter = ({ cache, op, payload, lease }: CacheWriter): void => {
  const leavesFolder = MOVING_OP_TYPES.has(op.opType)
  // Once the lease has ended, no window is told to read again.
  if (!lease()) return
  const folderIds = listTouchedFolders(cache, op, leavesFolder ? payload.sourceFolder : null)
  // The set keeps a folder that is listed twice from being refreshed twice.
  for (const folderId of new Set(folderIds)) cache.emitFolderRefresh(op.accountId, folderId)
}

const releaseResult = ({ context, run }: ResultSource, op: QueuedOp): void => {
  context.undo.retiredResults.delete(op.id)
  run.cache?.unreadCorrections?.releaseCommit(op.id)
}

const _handleSideEffects = async (
  { context, run, lease }: ResultSource,
  op: QueuedOp,
  result: DispatchResult,
): Promise<void> => {
  const { cache } = run
  // Recorded before anything else, so whatever resolves an old id from here on already finds the
  // new one.
  const moves = result.kind === 'ok' ? context.movedIds.record(op.emailId, result) : []
  // Storing the moves is not awaited, because the map in memory already has them. A failure is
  // logged and does not hold up the commit.
  if (moves.length > 0)
    void tryOrWarn(
      error => context.log.warn('noteMovedIds failed', { opId: op.id, msg: error }),
      () => run.opQueueStorage.noteMovedIds(moves),
    )
  context.summary.noteChange()
  _emitOpSettled(context, op, result)
  _trackActionResult(context, op, result)
  recordResultForUndo(context.undo, cache?.unreadCorrections, { op, result, at: context.clock.now() })
  // The steps above need no cache and so happen for every result. Those below change or refresh
  // it.
  if (!cache) return

  const payload = parsePayload(op)
  const writer = { context, cache, op, payload: payload ?? { apply: {} }, lease }
  // Comes before the check for `retry`, because the folder is refreshed whatever the result was.
  // It also accepts the empty payload that stands in for a damaged one.
  if (op.opType === 'mark-folder-read') return finishFolderRead(writer, result)
  // The change has not ended yet, so the cache is neither committed nor rolled back.
  if (result.kind === 'retry' || result.kind === 'auth') return
  // The error is copied from the result onto the op, so the restored draft carries the reason of
  // this very attempt.
  if (op.opType === 'send' && result.kind === 'reject' && lease())
    return _restoreFailedSendDraft(context, {
      ...op,
      lastError: errorToKeep(result),
      lastErrorCode: result.code ?? null,
    })
  // A commit or rollback needs a readable payload and a target, which is either one message or a
  // conversation.
  if (!payload || !(op.emailId || THREAD_OP_TYPES.has(op.opType))) return
  if (result.kind === 'reject') return rollBack(writer)
  // Here nothing is committed. The windows only read the present state again.
  if (result.kind === 'ok' && result.isDraftKept) return refreshAfter(writer)

  const failureLine = THREAD_OP_TYPES.has(op.opType)
    ? `${op.opType} commit failed op_id:${op.id}`
    : `Success commit failed op_id:${op.id} op_type:${op.opType}`
  // A commit that fails is logged and does not stop the steps below, so the windows are refreshed
  // all the same.
  await tryOrWarn(
    error => context.log.warn(failureLine, { msg: error }),
    () => _commitWithUnreadDebt(writer, result),
  )
  // The server had moved the conversation before the last start, and no longer tells the new ids.
  if (result.kind === 'gone' && THREAD_OP_TYPES.has(op.opType)) await dropMovedImapMail(run, writer)
  refreshAfter(writer)
}

/** Takes back a change that its server refuses for good. */
export const rollBack = async (writer: CacheWriter): Promise<void> => {
  const { context, cache, op, payload, lease } = writer
  const { emailId, accountId } = op
  // A refused draft is kept and marked as failed, so the user's text is not lost. None of the
  // steps below apply to it.
  if (op.opType === 'draft-upsert' && emailId)
    return tryOrWarn(
      error => context.log.warn('draft-upsert reject side-effect failed', { opId: op.id, msg: error }),
      () => leasedCache(writer).markDraftSyncFailed(emailId, accountId),
    )
  // Both rollbacks check for themselves whether the op concerns them. They are awaited before the
  // refresh at the end, which would otherwise show the state before the rollback.
  await rollBackUndoStep(writer)
  await rollBackNotSpam(writer)
  const todoId = filledText(payload.todoId)
  if (todoId && lease()) cache.onTodoChangeRefused(todoId, op.createdAt)
  refreshAfter(writer)
}

const finishFolderRead = (
  { context, cache, op, payload, lease }: CacheWriter,
  result: DispatchResult,
): void => {
  const { telemetry, clock } = context
  const { accountId } = op
  const folder = filledText(payload.apply.folderId)
  const clickedAt = finiteNumber(payload.apply.clickedAt)
  // A click at 1,000 that is confirmed at 4,500 gives 3,500. A click time that is absent or lies
  // ahead of the clock gives 0.
  const durationMs = clickedAt === undefined ? 0 : Math.max(0, clock.now() - clickedAt)
  const report = { folder, accountId, durationMs, scope: filledText(payload.apply.scope) }
  const isConfirmed = result.kind === 'ok' || result.kind === 'gone'
  if (isConfirmed) telemetry.markAllReadSucceeded(report)
  // With `retry` or `auth` neither event is sent, because the outcome is still open.
  if (result.kind === 'reject')
    telemetry.markAllReadFailed({ ...report, errorType: TELEMETRY_ERROR_TYPES[result.errorClass] })
  // The events above are sent even after the lease has ended, but the cache may no longer be
  // touched.
  if (!lease()) return
  cache.emitFolderRefresh(accountId, folder ?? null)
  if (isConfirmed && folder) cache.onFolderReadConfirmed(accountId, folder)
}
