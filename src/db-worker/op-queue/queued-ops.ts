import type { SQLInputValue } from 'node:sqlite'
import type { QueuedOp } from '#shared/types/op-queue.ts'
import { OP_TYPES } from '../mail-store/core/op-types-sql.ts'
import type { StoreContext } from '../mail-store/core/store-context.ts'

/**
 * Excludes kinds of changes that a later version has queued and this one does not know. They wait for that
 * version, and block nothing.
 */
export const IS_KNOWN_KIND = `+op_type IN (${OP_TYPES.all})`

export const QUEUED_OP_COLUMNS = `id, email_id AS emailId, account_id AS accountId, op_type AS opType,
  payload_json AS payloadJson, status, attempt_count AS attemptCount, last_error AS lastError,
  last_error_code AS lastErrorCode, created_at AS createdAt, next_retry_at AS nextRetryAt`

/** Selects changes. The condition refers to the change as `live`; order and limit may follow it. */
export const selectOps = (
  store: StoreContext,
  condition: string,
  ...values: readonly SQLInputValue[]
): readonly QueuedOp[] =>
  store.all<QueuedOp>(
    `SELECT ${QUEUED_OP_COLUMNS} FROM op_queue live WHERE ${IS_KNOWN_KIND} AND ${condition}`,
    ...values,
  )
