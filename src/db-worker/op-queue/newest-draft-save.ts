// Ensures that only the newest save of a draft reaches the server. A new save replaces those that are
// "queued", but one that has just failed is still "running", and would be tried again later: over newer
// text, or after the draft was deleted.

import type { DraftSaveInput, EnqueueResult, OpStatus, QueuedOp } from '#shared/types/op-queue.ts'
import type { StoreContext } from '../mail-store/core/store-context.ts'
import { inTransaction } from '../transaction.ts'
import { showDraftOfSend } from './draft-of-send.ts'
import { enqueue } from './enqueue.ts'
import { QUEUED_OP_COLUMNS } from './queued-ops.ts'

/** `saved` is null when the draft has been saved since the send was queued, and that text stays. */
type ReplacedSend = Readonly<{ send: QueuedOp; saved: EnqueueResult | null }>

const IS_UNFINISHED_SAVE = `account_id = ? AND email_id = ? AND op_type = 'draft-upsert' AND status <> 'confirmed'`

export const newestDraftSave = (store: StoreContext) => {
  const enqueueDraftSave = (save: DraftSaveInput): EnqueueResult =>
    inTransaction(store.connection, () => {
      const result = enqueue(store, save)
      store.run(
        `DELETE FROM op_queue WHERE ${IS_UNFINISHED_SAVE} AND id <> ?`,
        save.accountId,
        save.emailId,
        result.opId,
      )
      return result
    })

  const wasSavedSince = ({ accountId, emailId, createdAt }: QueuedOp): boolean =>
    store.get(
      `SELECT 1 FROM op_queue WHERE account_id = ? AND email_id = ? AND op_type = 'draft-upsert' AND created_at > ?`,
      accountId,
      emailId,
      createdAt,
    ) !== undefined

  return {
    /** Queues a save, and removes all earlier saves of the draft that could be tried again. */
    enqueueDraftSave,

    /**
     * Writes newer text into the unfinished save of a draft, even while that is on its way. The save keeps its
     * attempts and its waiting time. Does nothing when there is none: the draft may have another id by now, or
     * have gone.
     */
    updateDraftSave({ accountId, emailId, apply }: DraftSaveInput): void {
      store.run(
        `UPDATE op_queue SET payload_json = json_set(payload_json, '$.apply', json(?))
        WHERE ${IS_UNFINISHED_SAVE} AND json_valid(payload_json)`,
        JSON.stringify(apply),
        accountId,
        emailId,
      )
    },

    /**
     * Replaces a send by a save of its draft, so that one of the two always has the text. Returns null when
     * there is no send of that status.
     */
    replaceSendWithSave: (opId: string, status: OpStatus, save: DraftSaveInput): ReplacedSend | null =>
      inTransaction(store.connection, () => {
        const send = store.get<QueuedOp>(
          `DELETE FROM op_queue WHERE id = ? AND status = ? AND op_type = 'send' RETURNING ${QUEUED_OP_COLUMNS}`,
          opId,
          status,
        )
        if (!send) return null
        showDraftOfSend(store, send)
        return { send, saved: wasSavedSince(send) ? null : enqueueDraftSave(save) }
      }),

    /** Returns the removed saves. */
    removeUnfinishedDraftSaves: (emailId: string, accountId: string): readonly QueuedOp[] =>
      store.all<QueuedOp>(
        `DELETE FROM op_queue WHERE ${IS_UNFINISHED_SAVE} RETURNING ${QUEUED_OP_COLUMNS}`,
        accountId,
        emailId,
      ),

    /**
     * Removes failed sends of a draft: tried again, they would deliver an earlier text and then delete the
     * draft. Returns them.
     */
    removeFailedSends: (emailId: string, accountId: string): readonly QueuedOp[] =>
      store.all<QueuedOp>(
        `DELETE FROM op_queue WHERE account_id = ? AND email_id = ? AND op_type = 'send' AND status = 'dead'
          RETURNING ${QUEUED_OP_COLUMNS}`,
        accountId,
        emailId,
      ),
  }
}
