// Settles changes that were on their way when the process, or the database thread, died. Most can be sent
// once more without harm. A message cannot: it may have been delivered, so the user decides.

import type { OpType } from '#shared/types/op-kinds.ts'
import type { QueuedOp } from '#shared/types/op-queue.ts'
import { OP_TYPES } from '../mail-store/core/op-types-sql.ts'
import { payloadValue, THREAD_LEFT_UP_TO } from '../mail-store/core/overlay-sql.ts'
import type { StoreContext } from '../mail-store/core/store-context.ts'
import { inTransaction } from '../transaction.ts'
import { deleteOverruled, IN_ORDER_OF_WRITING, IS_RETIRED_SQL } from './queue-conditions.ts'
import { selectOps } from './queued-ops.ts'

/** With "skip", messages that are being sent stay as they are. */
export type InterruptedSendMode = 'quarantine' | 'skip'

export type Recovery = Readonly<{
  total: number
  byOpType: Readonly<Partial<Record<OpType, number>>>
  /** Sends that are now among the failed changes. */
  interruptedSends: readonly QueuedOp[]
}>

/** Deletes removals that the user has undone. The change that reverses them is in the queue. */
const DROP_REVERSED_SQL = `
  DELETE FROM op_queue AS live
  WHERE live.status = 'running' AND ${IS_RETIRED_SQL}
    AND live.id IN (SELECT ${payloadValue('undoOf')} FROM op_queue live)`

/**
 * Restores removals whose reverse was replaced by a later action of the user. On Gmail an archive leaves
 * only the inbox.
 */
const RENEW_RETIRED_SQL = `
  UPDATE op_queue AS live
  SET payload_json = json_remove(payload_json, '$.retired'),
    source_folder = iif(account_id GLOB 'gmail-*' AND op_type IN (${OP_TYPES.archives}),
      'INBOX', json_extract(payload_json, '$.sourceFolder'))
  WHERE live.status = 'running' AND ${IS_RETIRED_SQL}`

const QUEUE_AGAIN_SQL = `
  UPDATE op_queue
  SET status = 'queued', attempt_count = attempt_count + 1, next_retry_at = NULL,
    last_error = ifnull(nullif(last_error, ''), 'recovered-from-crash')
  WHERE status = 'running' AND op_type <> 'send'`

/**
 * Keeps only the last of several confirmed changes. The process may have died before it was written into the
 * cache, which would have removed the others.
 */
const LET_LAST_CONFIRMED_STAND_SQL = deleteOverruled(`later.status = 'confirmed'`)

/**
 * Ends the time for which confirmed moves cover IMAP mail. No earlier answer can still arrive from an IMAP
 * server, so the first sweep may write what the process had no time for. Until then only mail that had come
 * by the confirmation counts as moved.
 */
const END_IMAP_COVERS_SQL = `
  UPDATE op_queue AS live
  SET payload_json = json_set(payload_json, '$.seenUpTo', ${THREAD_LEFT_UP_TO}), confirmed_at = NULL
  WHERE live.status = 'confirmed' AND live.confirmed_at IS NOT NULL AND live.account_id GLOB 'imap-*'
    AND live.source_folder IS NOT NULL AND json_valid(live.payload_json)`

const IS_GROUP_REPLY = `
  CASE WHEN json_valid(payload_json) THEN json_extract(payload_json, '$.apply.composeData.deliveryMode') END
    IS 'outlook_group_reply'`

const GIVE_SENDS_UP_SQL = `
  UPDATE op_queue
  SET status = 'dead', attempt_count = attempt_count + 1, next_retry_at = NULL,
    (last_error, last_error_code) = (SELECT
      iif(is_group_reply, 'Group reply outcome is unknown; check the conversation before retrying.',
        'Delivery may have completed. Check Sent before trying again.'),
      iif(is_group_reply, 'group_reply_outcome_unknown', 'send_outcome_unknown')
      FROM (SELECT ${IS_GROUP_REPLY} AS is_group_reply))
  WHERE status = 'running' AND op_type = 'send'`

export const crashRecovery = (store: StoreContext) => {
  const countRunning = (sendMode: InterruptedSendMode): ReadonlyMap<OpType, number> => {
    const rows = store.all<{ op_type: OpType; count: number }>(
      `SELECT op_type, count(*) AS count FROM op_queue
      WHERE status = 'running' AND (op_type <> 'send' OR ? = 'quarantine') GROUP BY op_type`,
      sendMode,
    )
    return new Map(rows.map(({ op_type, count }) => [op_type, count]))
  }

  const settleRunning = (sendMode: InterruptedSendMode): readonly QueuedOp[] => {
    for (const sql of [DROP_REVERSED_SQL, RENEW_RETIRED_SQL, QUEUE_AGAIN_SQL]) store.run(sql)
    if (sendMode === 'skip') return []
    const interrupted = selectOps(store, `live.status = 'running' ${IN_ORDER_OF_WRITING}`)
    store.run(GIVE_SENDS_UP_SQL)
    return interrupted
  }

  return {
    recoverRunning(sendMode: InterruptedSendMode = 'quarantine'): Recovery {
      const { counts, interruptedSends } = inTransaction(store.connection, () => {
        store.run(LET_LAST_CONFIRMED_STAND_SQL)
        store.run(END_IMAP_COVERS_SQL)
        const counts = countRunning(sendMode)
        return { counts, interruptedSends: counts.size > 0 ? settleRunning(sendMode) : [] }
      })
      const total = counts.values().reduce((sum, count) => sum + count, 0)
      if (total > 0) {
        const byType = [...counts].map(([opType, count]) => `${opType}=${count}`).join(',')
        store.log.info('[OpQueue] Crash recovery rehydrated rows', { count: total, byOpType: byType })
      }
      return { total, byOpType: Object.fromEntries(counts), interruptedSends }
    },
  }
}
