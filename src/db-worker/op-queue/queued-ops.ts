import type { SQLInputValue } from 'node:sqlite'
import type { QueuedOp } from '#shared/types/op-queue.ts'
import type { StoreContext } from '../mail-store/core/store-context.ts'

export const QUEUED_OP_COLUMNS = `id, email_id AS emailId, account_id AS accountId, op_type AS opType,
  payload_json AS payloadJson, status, attempt_count AS attemptCount, last_error AS lastError,
  last_error_code AS lastErrorCode, created_at AS createdAt, next_retry_at AS nextRetryAt`

/** The condition knows the change as `live`; order and limit may follow it. */
export const selectOps = (
  store: StoreContext,
  condition: string,
  ...values: readonly SQLInputValue[]
): readonly QueuedOp[] =>
  store.all<QueuedOp>(`SELECT ${QUEUED_OP_COLUMNS} FROM op_queue live WHERE ${condition}`, ...values)
