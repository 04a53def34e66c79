// Selects the next changes for an account's worker, and returns when more are due.

import type { OpStatus, QueuedOp } from '#shared/types/op-queue.ts'
import type { StoreContext } from '../mail-store/core/store-context.ts'
import { readQueueClock } from './queue-clock.ts'
import {
  CONFIRMED_TTL_SQL,
  FOLDER_READ_PRECEDENCE_MS,
  FOLDER_READ_RETENTION_SQL,
  IN_ORDER_OF_WRITING,
  isInTurn,
  UNDO_STEP_READY_SQL,
} from './queue-conditions.ts'
import { IS_KNOWN_KIND, QUEUED_OP_COLUMNS, selectOps } from './queued-ops.ts'

export type ConfirmedOp = QueuedOp & Readonly<{ confirmedAt: number }>

/** As many changes as the strictest provider accepts in one call. */
const WINDOW_SIZE = 20

const IS_READY = `live.account_id = ?1 AND live.status = 'queued'
  AND (live.next_retry_at IS NULL OR live.next_retry_at <= ?2) AND ${UNDO_STEP_READY_SQL} AND ${isInTurn('?2')}`

const NEXT_DEADLINE_SQL = `
  SELECT min(due) AS due FROM (
    SELECT ${CONFIRMED_TTL_SQL} AS due FROM op_queue live
    WHERE live.account_id = :account AND live.status = 'confirmed' AND ${FOLDER_READ_RETENTION_SQL}
    UNION ALL
    SELECT live.next_retry_at FROM op_queue live
    WHERE live.account_id = :account AND live.status = 'queued' AND live.next_retry_at IS NOT NULL
      AND (live.next_retry_at > :now OR ${isInTurn(':now')})
    UNION ALL
    SELECT live.created_at + ${FOLDER_READ_PRECEDENCE_MS} FROM op_queue live
    WHERE live.account_id = :account AND live.status = 'queued' AND live.op_type = 'mark-folder-read'
      AND live.next_retry_at > :now AND live.created_at + ${FOLDER_READ_PRECEDENCE_MS} > :now)`

const IS_OVER = `live.status = 'confirmed' AND ${CONFIRMED_TTL_SQL} <= ? AND ${FOLDER_READ_RETENTION_SQL}`
const IN_ORDER_OF_CONFIRMATION = 'ORDER BY live.confirmed_at, live.created_at, live.rowid'

export const picking = (store: StoreContext) => {
  const pickReadyWindow = (
    accountId: string,
    limit = WINDOW_SIZE,
    now = readQueueClock(store),
  ): readonly QueuedOp[] =>
    selectOps(store, `${IS_READY} ${IN_ORDER_OF_WRITING} LIMIT ?3`, accountId, now, limit)

  return {
    pickReadyWindow,

    /** Returns all sends that are ready, however much waits before them. */
    pickReadySends: (accountId: string, now = readQueueClock(store)): readonly QueuedOp[] =>
      selectOps(store, `${IS_READY} AND live.op_type = 'send' ${IN_ORDER_OF_WRITING}`, accountId, now),

    pickNext: (accountId: string, now?: number): QueuedOp | null =>
      pickReadyWindow(accountId, 1, now)[0] ?? null,

    /**
     * Returns when the worker has to look again, which may be in the past. Changes that are ready have no
     * deadline.
     */
    nextDeadlineAt(accountId: string): number | null {
      const now = readQueueClock(store)
      const due = store.get<{ due: number | null }>(NEXT_DEADLINE_SQL, { account: accountId, now })?.due
      return typeof due === 'number' ? due : null
    },

    /**
     * Returns confirmed changes that need not cover the cached mail any longer, in the order in which the
     * server accepted them.
     */
    findExpiredConfirmed(now = readQueueClock(store), accountId?: string): readonly ConfirmedOp[] {
      const select = `SELECT ${QUEUED_OP_COLUMNS}, confirmed_at AS confirmedAt FROM op_queue live WHERE ${IS_KNOWN_KIND} AND`
      return accountId === undefined
        ? store.all(`${select} ${IS_OVER} ${IN_ORDER_OF_CONFIRMATION}`, now)
        : store.all(
            `${select} live.account_id = ? AND ${IS_OVER} ${IN_ORDER_OF_CONFIRMATION}`,
            accountId,
            now,
          )
    },

    getById: (opId: string): QueuedOp | null => selectOps(store, 'live.id = ?', opId)[0] ?? null,

    /** Returns changes in no particular order. */
    getByIds: (ids: readonly string[]): readonly QueuedOp[] =>
      selectOps(store, 'live.id IN (SELECT value FROM json_each(?))', JSON.stringify(ids)),

    listOutbox: (accountId?: string): readonly QueuedOp[] =>
      accountId === undefined
        ? selectOps(store, `true ${IN_ORDER_OF_WRITING}`)
        : selectOps(store, `live.account_id = ? ${IN_ORDER_OF_WRITING}`, accountId),

    /** Lists the accounts for which a change is waiting or covers the cached mail. */
    listAccountIds: (): readonly string[] =>
      store
        .all<{ id: string }>(
          `SELECT DISTINCT account_id AS id FROM op_queue WHERE status IN ('queued', 'confirmed')`,
        )
        .map(({ id }) => id),

    countByStatus(accountId?: string): Readonly<Record<OpStatus, number>> {
      const countWhere = (condition: string, ...values: readonly string[]) =>
        store.all<{ status: OpStatus; count: number }>(
          `SELECT status, count(*) AS count FROM op_queue WHERE ${IS_KNOWN_KIND} AND ${condition} GROUP BY status`,
          ...values,
        )
      const rows = accountId === undefined ? countWhere('true') : countWhere('account_id = ?', accountId)
      const counts = Object.fromEntries(rows.map(({ status, count }) => [status, count]))
      return { queued: 0, running: 0, confirmed: 0, dead: 0, ...counts }
    },
  }
}
