// Moves changes through their statuses. Between two calls the user may undo a change, or another worker may
// take it: callers pass the status that they have read, and are told whether it was still valid.

import { type CopyAttempt, NEVER_TRIED, type OpPayload, RETRY_EXHAUSTED } from '#shared/types/op-queue.ts'
import type { StoreContext } from '../mail-store/core/store-context.ts'
import { inCountedTransaction } from '../mail-store/folders/folder-counters.ts'
import { inTransaction } from '../transaction.ts'
import { readQueueClock } from './queue-clock.ts'
import { IS_RETIRED_SQL, markPayload } from './queue-conditions.ts'
import { removeLostStarLabel, restoreStarredLabel } from './starred-place.ts'

type Retry = Readonly<{
  nextRetryAt: number | null
  attemptDelta: number
  lastError: string | null
  maybeApplied: boolean
}>

const IS_LISTED = 'live.id IN (SELECT value FROM json_each(?))'

const HAS_DESTINATION = `:destination <> '' AND op_type = 'report-phishing' AND json_valid(payload_json)`

/**
 * Condition: no server has accepted the message. When an answer was lost, the attempt itself has marked the
 * send.
 */
const IS_KNOWN_UNSENT = `ifnull(last_error, '') IN ('${RETRY_EXHAUSTED}', '${NEVER_TRIED}')
  OR ifnull(last_error_code, '') IN ('unauthorized_from_identity', 'needs_reauth', 'provider_rejected',
    'attachment_unavailable')`

export const statusChanges = (store: StoreContext) => {
  /**
   * Deletes changes that the user has undone, so that they are neither tried again nor written into the
   * cache.
   */
  const dropRetired = (ids: readonly string[]): void => {
    store.run(`DELETE FROM op_queue AS live WHERE ${IS_LISTED} AND ${IS_RETIRED_SQL}`, JSON.stringify(ids))
  }

  const requeue = (ids: readonly string[], condition: string, retry: Retry): number => {
    // Adjusts the existing waits to the clock before another one is written by it.
    readQueueClock(store)
    return inTransaction(store.connection, () => {
      dropRetired(ids)
      const listed = JSON.stringify(ids)
      if (retry.maybeApplied) {
        store.run(
          `UPDATE op_queue AS live SET payload_json = ${markPayload('maybeApplied')} WHERE ${IS_LISTED}`,
          listed,
        )
      }
      return store.run(
        `UPDATE op_queue AS live
        SET status = 'queued', next_retry_at = ?, last_error = ?, attempt_count = attempt_count + ?
        WHERE ${IS_LISTED} AND ${condition}`,
        retry.nextRetryAt,
        retry.lastError,
        retry.attemptDelta === 0 ? 0 : 1,
        listed,
      )
    })
  }

  /** Returns those that were still waiting, in the given order. */
  const markRunningByIds = (ids: readonly string[]): readonly string[] => {
    const rows = store.all<{ id: string }>(
      `UPDATE op_queue AS live SET status = 'running' WHERE ${IS_LISTED} AND live.status = 'queued' RETURNING id`,
      JSON.stringify(ids),
    )
    const claimed = new Set(rows.map(row => row.id))
    return ids.filter(id => claimed.has(id))
  }

  return {
    markRunningByIds,

    /**
     * Marks a change as on its way. For a send this must be on the disk before the message leaves: after a
     * power failure it would seem unsent, and be sent once more. All other changes can be repeated, and no
     * commit waits for the disk.
     */
    markRunning(opId: string): boolean {
      const isSend = store.get(`SELECT 1 FROM op_queue WHERE id = ? AND op_type = 'send'`, opId) !== undefined
      if (isSend) store.connection.exec('PRAGMA synchronous = FULL')
      try {
        return markRunningByIds([opId]).length > 0
      } finally {
        if (isSend) store.connection.exec('PRAGMA synchronous = NORMAL')
      }
    },

    /** Marks a change as accepted. A reported message may go to a folder that only the server knows. */
    markConfirmed(opId: string, destinationFolderId: string | null = null): void {
      inTransaction(store.connection, () => {
        dropRetired([opId])
        store.run(
          `UPDATE op_queue SET status = 'confirmed', confirmed_at = :now, payload_json = iif(${HAS_DESTINATION},
            json_set(payload_json, '$.destinationFolderId', :destination), payload_json)
          WHERE id = :id AND status = 'running'`,
          { id: opId, now: readQueueClock(store), destination: destinationFolderId },
        )
      })
    },

    /**
     * Records the start of a copy, so that an application that ends before the move is done finds the copy
     * at the next start.
     */
    noteCopyAttempt(opId: string, attempt: CopyAttempt): void {
      store.run(
        `UPDATE op_queue SET payload_json = json_set(payload_json, '$.copyAttempt', json(?))
        WHERE id = ? AND json_valid(payload_json)`,
        JSON.stringify(attempt),
        opId,
      )
    },

    /** Records mail that the change leaves alone, because it has come since the user made it. */
    noteUnseenMail(opId: string, unseen: Pick<OpPayload, 'seenUpTo' | 'unseenIds'>): void {
      store.run(
        `UPDATE op_queue SET payload_json = json_patch(payload_json, ?) WHERE id = ? AND json_valid(payload_json)`,
        JSON.stringify(unseen),
        opId,
      )
    },

    markDead(opId: string, lastError: string | null, lastErrorCode: string | null = null): void {
      inCountedTransaction(store, () => {
        dropRetired([opId])
        removeLostStarLabel(store, opId)
        store.run(
          `UPDATE op_queue SET status = 'dead', last_error = ?, last_error_code = coalesce(?, last_error_code)
          WHERE id = ? AND status = 'running'`,
          lastError,
          lastErrorCode,
          opId,
        )
      })
    },

    /** Updates the error of a send that has failed for good, when more is known about it. */
    updateSendError(opId: string, lastError: string): void {
      store.run(`UPDATE op_queue SET last_error = ? WHERE id = ? AND status = 'dead'`, lastError, opId)
    },

    /** Queues a change again, whatever its status is. Only for the change that the caller itself holds. */
    reschedule(
      opId: string,
      nextRetryAt: number | null,
      attemptDelta: number,
      lastError: string | null,
      maybeApplied = false,
    ): void {
      requeue([opId], 'true', { nextRetryAt, attemptDelta, lastError, maybeApplied })
    },

    rescheduleByIds: (
      ids: readonly string[],
      nextRetryAt: number | null,
      attemptDelta: number,
      lastError: string | null,
      maybeApplied = false,
    ): number =>
      requeue(ids, `live.status = 'running'`, { nextRetryAt, attemptDelta, lastError, maybeApplied }),

    /**
     * Retries a failed change for the user. The attempts start again from zero, so a message that may have
     * been sent already is marked as such.
     */
    resetDead: (opId: string): boolean =>
      inCountedTransaction(store, () => {
        const changes = store.run(
          `UPDATE op_queue
          SET status = 'queued', attempt_count = 0, next_retry_at = NULL, last_error = NULL, last_error_code = NULL,
            payload_json = iif(json_valid(payload_json), json_set(iif(op_type = 'send' AND NOT (${IS_KNOWN_UNSENT}),
              ${markPayload('maybeApplied')}, payload_json), '$.triedAgainAt', ?), payload_json)
          WHERE id = ? AND status = 'dead'`,
          store.now(),
          opId,
        )
        if (changes === 1) restoreStarredLabel(store, opId)
        return changes === 1
      }),
  }
}
