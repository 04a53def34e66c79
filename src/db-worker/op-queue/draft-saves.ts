// Only the newest save of a draft may reach the server. Folding replaces the saves that are "queued", but one that has
// just failed is still "running", and would be tried again later: over newer text, or after the draft has gone.

import type { EnqueueInput, EnqueueResult, QueuedOp } from '#shared/types/op-queue.ts'
import type { StoreContext } from '../mail-store/core/store-context.ts'
import { inTransaction } from '../transaction.ts'
import { enqueue } from './enqueue.ts'
import { QUEUED_OP_COLUMNS } from './queued-ops.ts'

type DraftSave = Extract<EnqueueInput, { opType: 'draft-upsert' }> & Readonly<{ emailId: string }>

const IS_UNFINISHED_SAVE = `account_id = ? AND email_id = ? AND op_type = 'draft-upsert' AND status <> 'confirmed'`

export const draftSaves = (store: StoreContext) => ({
  /** As `enqueue`, but no earlier save of the draft is left to be tried again. */
  enqueueDraftSave: (save: DraftSave): EnqueueResult =>
    inTransaction(store.connection, () => {
      const result = enqueue(store, save)
      store.run(
        `DELETE FROM op_queue WHERE ${IS_UNFINISHED_SAVE} AND id <> ?`,
        save.accountId,
        save.emailId,
        result.opId,
      )
      return result
    }),

  /** Answers them as they were. */
  removeUnfinishedDraftSaves: (emailId: string, accountId: string): readonly QueuedOp[] =>
    store.all<QueuedOp>(
      `DELETE FROM op_queue WHERE ${IS_UNFINISHED_SAVE} RETURNING ${QUEUED_OP_COLUMNS}`,
      accountId,
      emailId,
    ),
})
