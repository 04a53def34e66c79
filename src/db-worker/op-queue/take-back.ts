// Takes removals back. Whether one has reached the server is decided in the same transaction that writes its reverse, so
// that a removal is either cancelled or reversed, and mail that was taken out of a folder shows there again at once.

import {
  isMaybeApplied,
  type QueuedOp,
  type UndoOutcome,
  type UndoRestoreRequest,
  type UndoTarget,
  type UnreadChange,
} from '#shared/types/op-queue.ts'
import type { StoreContext } from '../mail-store/core/store-context.ts'
import { inCountedTransaction } from '../mail-store/folders/folder-counters.ts'
import { enqueue } from './enqueue.ts'
import { readQueueClock } from './queue-clock.ts'
import { IS_RETIRED_SQL, payloadMarked } from './queue-conditions.ts'
import { selectOps } from './queued-ops.ts'

/** Puts mail back into a folder of the cache. Runs inside the transaction of the undo and may wait for nothing. */
export type UndoRestorer = (request: UndoRestoreRequest) => readonly UnreadChange[]

type Installed = { restorer?: UndoRestorer }

const createInstalled = (): Installed => ({})

export const takeBack = (store: StoreContext) => ({
  /** Once for each opened file. */
  setUndoRestorer(restorer: UndoRestorer): void {
    store.memory(createInstalled).restorer = restorer
  },

  /** All of them, or none. */
  undoRemovals: (targets: readonly UndoTarget[]): readonly UndoOutcome[] =>
    inCountedTransaction(store, () => {
      const now = readQueueClock(store)
      return targets.map(target => takeBackOne(store, target, now))
    }),
})

export const attachUndoRestorer = (
  queue: ReturnType<typeof takeBack>,
  mail: Readonly<{ restoreForUndo: UndoRestorer }>,
): void => queue.setUndoRestorer(request => mail.restoreForUndo(request))

const takeBackOne = (store: StoreContext, target: UndoTarget, now: number): UndoOutcome => {
  const { opId, reverses, reverseIfMissing } = target
  const row = selectOps(store, `live.id = ? AND NOT (${IS_RETIRED_SQL})`, opId)[0] ?? null
  if (!row && !(reverseIfMissing && reverses)) return { opId, outcome: 'missing', row }
  if (row && !hasReachedServer(row)) {
    removeOp(store, opId)
    return { opId, outcome: 'discarded', row }
  }
  if (!reverses) return { opId, outcome: 'not_reversible', row }

  // The worker still waits for the answer of what is running, and settles the row by its mark.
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

/** It hides nothing any longer. */
const retireOp = (store: StoreContext, opId: string): void => {
  store.run(
    `UPDATE op_queue SET source_folder = NULL, payload_json = ${payloadMarked('retired')} WHERE id = ?`,
    opId,
  )
}

const restore = (store: StoreContext, request?: UndoRestoreRequest): readonly UnreadChange[] => {
  if (!request) return []
  const { restorer } = store.memory(createInstalled)
  if (!restorer) throw new Error('undo restorer not wired')
  return restorer(request)
}
