// Undoes removals. Whether one has reached the server is decided in the same transaction that writes its
// reverse, so that a removal is either cancelled or reversed, and the mail shows in its folder again at
// once.

import {
  isMaybeApplied,
  type QueuedOp,
  type UndoOutcome,
  type UndoRestoreRequest,
  type UndoTarget,
  type UnreadChange,
} from '#shared/types/op-queue.ts'
import { OP_TYPES } from '../mail-store/core/op-types-sql.ts'
import {
  bClassFolderOverlay,
  OVERLAY_ACTIVE_STATUSES,
  OVERLAY_PENDING_STATUSES,
  payloadValue,
} from '../mail-store/core/overlay-sql.ts'
import type { StoreContext } from '../mail-store/core/store-context.ts'
import { inCountedTransaction } from '../mail-store/folders/folder-counters.ts'
import { enqueue } from './enqueue.ts'
import { readQueueClock } from './queue-clock.ts'
import { IS_RETIRED_SQL, markPayload } from './queue-conditions.ts'
import { QUEUED_OP_COLUMNS, selectOps } from './queued-ops.ts'

/** Puts mail back into a folder of the cache. Synchronous: runs inside the transaction of the undo. */
export type UndoRestorer = (request: UndoRestoreRequest) => readonly UnreadChange[]

type Installed = { restorer?: UndoRestorer }

type FiledEmail = Readonly<{ emailId: string; accountId: string; folderId: string }>

type UnsentMoves = Readonly<{ removed: readonly QueuedOp[]; returnedIds: readonly string[] }>

const PLACES = `
  WITH place AS (
    SELECT value ->> 'emailId' AS email_id, value ->> 'accountId' AS account_id, value ->> 'folderId' AS folder_id
    FROM json_each(:places))`

/**
 * Condition: the message was moved there by itself or with its conversation, which at Gmail moves wherever
 * its messages are.
 */
const IS_MOVED_TO_PLACE = `live.op_type IN (${OP_TYPES.moves})
    AND place.account_id = live.account_id AND place.folder_id = ${payloadValue('apply.targetFolderId')}
    AND (place.email_id = live.email_id
      OR live.thread_id = (SELECT thread_id FROM emails WHERE id = place.email_id))`

/**
 * Deletes moves that were never sent. Leaves out one that has replaced an earlier move: the message is not
 * in the folder from which it takes it.
 */
const REMOVE_UNSENT_SQL = `${PLACES}
  DELETE FROM op_queue AS live
  WHERE live.status = 'queued' AND live.attempt_count = 0
    AND coalesce(${payloadValue('maybeApplied')}, ${payloadValue('firstSourceFolder')}, ${payloadValue('undoOf')}) IS NULL
    AND EXISTS (SELECT 1 FROM place WHERE ${IS_MOVED_TO_PLACE})
  RETURNING ${QUEUED_OP_COLUMNS}`

/**
 * Selects messages that are in the target folder again. The cache learns of a move only after the server has
 * made it.
 */
const HAVE_RETURNED_SQL = `${PLACES}
  SELECT place.email_id FROM place
  WHERE EXISTS (SELECT 1 FROM email_folders held
      WHERE held.account_id = place.account_id AND held.email_id = place.email_id AND held.folder_id = :target)
    AND NOT EXISTS (SELECT 1 FROM email_folders held
      WHERE held.account_id = place.account_id AND held.email_id = place.email_id AND held.folder_id = place.folder_id)
    AND NOT EXISTS (SELECT 1 FROM op_queue live
      WHERE live.status IN (${OVERLAY_ACTIVE_STATUSES}) AND ${IS_MOVED_TO_PLACE})
    AND ${bClassFolderOverlay('place.email_id', ':target', 'place.account_id', OVERLAY_PENDING_STATUSES)}`

const createInstalled = (): Installed => ({})

export const takeBack = (store: StoreContext) => ({
  /** Called once for each opened file. */
  setUndoRestorer(restorer: UndoRestorer): void {
    store.memory(createInstalled).restorer = restorer
  },

  /** Undoes all removals or none. */
  undoRemovals: (targets: readonly UndoTarget[]): readonly UndoOutcome[] =>
    inCountedTransaction(store, () => {
      const now = readQueueClock(store)
      return targets.map(target => undoOneRemoval(store, target, now))
    }),

  /** Removes the later steps of an undo whose first step has failed for good. Returns them. */
  removeLaterUndoSteps: (removalId: string): readonly QueuedOp[] =>
    store.all<QueuedOp>(
      `DELETE FROM op_queue AS live WHERE live.status IN ('queued', 'dead')
        AND ${payloadValue('undoOf')} = ? AND ${payloadValue('undoAfter')} IS NOT NULL
      RETURNING ${QUEUED_OP_COLUMNS}`,
      removalId,
    ),

  /**
   * Cancels moves into these folders that are still on the device: a second move, back, would take Gmail
   * mail out of its other labels. Also returns the messages that are back in the target folder already.
   */
  cancelUnsentMoves: (places: readonly FiledEmail[], targetFolderId: string): UnsentMoves =>
    inCountedTransaction(store, () => {
      const values = { places: JSON.stringify(places) }
      const removed = store.all<QueuedOp>(REMOVE_UNSENT_SQL, values)
      const returned = store.all<{ email_id: string }>(HAVE_RETURNED_SQL, {
        ...values,
        target: targetFolderId,
      })
      return { removed, returnedIds: returned.map(row => row.email_id) }
    }),
})

export const attachUndoRestorer = (
  queue: ReturnType<typeof takeBack>,
  mail: Readonly<{ restoreForUndo: UndoRestorer }>,
): void => queue.setUndoRestorer(request => mail.restoreForUndo(request))

const undoOneRemoval = (store: StoreContext, target: UndoTarget, now: number): UndoOutcome => {
  const { opId, reverses, reverseIfMissing, isUncertain } = target
  const row = selectOps(store, `live.id = ? AND NOT (${IS_RETIRED_SQL})`, opId)[0] ?? null
  if (!row && !(reverseIfMissing && reverses)) return { opId, outcome: 'missing', row }
  if (row && !hasReachedServer(row) && !(isUncertain && reverses)) {
    removeOp(store, opId)
    return { opId, outcome: 'discarded', row }
  }
  if (!reverses) return { opId, outcome: 'not_reversible', row }

  // The worker still waits for the answer of a running change, and sees by its mark that it was undone.
  if (row?.status === 'running') retireOp(store, opId)
  else if (row) removeOp(store, opId)
  const reverseOps = reverses
    .map(reverse => ({ opId: enqueue(store, reverse, now).opId, emailId: reverse.emailId }))
    .filter(written => written.opId !== '')
  return { opId, outcome: 'reversed', row, reverseOps, restoreDelta: restore(store, target.restore) }
}

const hasReachedServer = (row: QueuedOp): boolean =>
  row.status === 'running' || row.status === 'confirmed' || row.attemptCount > 0 || isMaybeApplied(row)

const removeOp = (store: StoreContext, opId: string): void => {
  store.run('DELETE FROM op_queue WHERE id = ?', opId)
}

/** Marks a running change as undone, so that it hides nothing any longer. */
const retireOp = (store: StoreContext, opId: string): void => {
  store.run(
    `UPDATE op_queue SET source_folder = NULL, payload_json = ${markPayload('retired')} WHERE id = ?`,
    opId,
  )
}

const restore = (store: StoreContext, request?: UndoRestoreRequest): readonly UnreadChange[] => {
  if (!request) return []
  const { restorer } = store.memory(createInstalled)
  if (!restorer) throw new Error('undo restorer not wired')
  return restorer(request)
}
