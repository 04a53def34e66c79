// Removes changes from the queue that will not be sent, or that have had their effect.

import type { OpType } from '#shared/types/op-kinds.ts'
import { ACCOUNT_DISCONNECTED, type MailNews, NEVER_TRIED } from '#shared/types/op-queue.ts'
import { OP_TYPES } from '../mail-store/core/op-types-sql.ts'
import { OVERLAY_PENDING_STATUSES, payloadValue } from '../mail-store/core/overlay-sql.ts'
import type { StoreContext } from '../mail-store/core/store-context.ts'
import { inCountedTransaction } from '../mail-store/folders/folder-counters.ts'
import { deleteKeptForChange } from '../mail-store/messages/renumbered-mail.ts'
import { inTransaction } from '../transaction.ts'
import { deleteOverruled, IS_MARK_IN_READ_FOLDER, listWaysToShareMail } from './queue-conditions.ts'
import { removeLostStarLabel } from './starred-place.ts'

const ONE_DAY_MS = 24 * 60 * 60_000

/** The most failed changes to keep. The user can try these again, or drop them. */
export const DEAD_ROW_HARD_CAP = 200

const selectEarlierMoves = (isOfSameMail: string) => `
  SELECT earlier.rowid FROM op_queue later CROSS JOIN op_queue earlier
    ON earlier.account_id = later.account_id AND ${isOfSameMail}
  WHERE later.id = :id AND earlier.rowid < later.rowid AND +earlier.status = 'confirmed'
    AND earlier.source_folder IS NOT NULL`

/**
 * Condition: the earlier change has taken the mail out of the folder to which this one returns it, or its
 * undo keeps the mail in the folder that it leaves now.
 */
const IS_IN_THE_WAY = `(earlier.source_folder = :target OR CASE WHEN json_valid(earlier.payload_json)
  THEN json_extract(earlier.payload_json, '$.apply.restoreFolderId') = later.source_folder END)`

/**
 * Condition: the later change affects all messages of the conversation. Gmail moves them wherever they are,
 * but an archive only takes them out of the inbox.
 */
const TAKES_ALL_ALONG = `(later.account_id GLOB 'gmail-*' AND later.op_type <> 'thread-archive')`

const SUPERSEDED_MOVES_SQL = `
  DELETE FROM op_queue WHERE rowid IN (
    ${selectEarlierMoves('earlier.email_id IN (SELECT value FROM json_each(:emails))')}
    UNION ${selectEarlierMoves('earlier.thread_id = later.thread_id')}
    UNION ${selectEarlierMoves(`${IS_IN_THE_WAY} AND earlier.thread_id IN (
      SELECT thread_id FROM emails WHERE id IN (SELECT value FROM json_each(:emails)))`)}
    UNION ${selectEarlierMoves(`(${IS_IN_THE_WAY} OR ${TAKES_ALL_ALONG}) AND earlier.email_id IN (
      SELECT id FROM emails WHERE thread_id = later.thread_id)`)})
  RETURNING id`

/**
 * Condition: a change of the same mail is still waiting. In an undo of several steps, the first one keeps
 * the mail in its folder until the last has been made.
 */
const HAS_WAITING_CHANGE = listWaysToShareMail('live')
  .map(
    isOfSameMail => `EXISTS (SELECT 1 FROM op_queue earlier
      WHERE earlier.account_id = live.account_id AND ${isOfSameMail}
        AND +earlier.status IN (${OVERLAY_PENDING_STATUSES}))`,
  )
  .join(' OR ')

/**
 * Condition: the change moves a message that could not be sent. Removing it would also take the message out
 * of the outbox, and until then the user may undo it.
 */
const IS_MOVE_OF_UNSENT = `(live.op_type IN ('delete-soft', 'move') AND EXISTS (SELECT 1 FROM op_queue failed
  WHERE failed.account_id = live.account_id AND failed.email_id = live.email_id
    AND failed.op_type = 'send' AND failed.status = 'dead'))`

const OUTDATED_SQL = `
  WITH told AS (SELECT value ->> 'emailId' AS email_id, value ->> 'folderId' AS folder_id FROM json_each(:news))
  SELECT DISTINCT live.id FROM op_queue live CROSS JOIN told
    ON live.email_id = told.email_id OR live.thread_id = (SELECT thread_id FROM emails WHERE id = told.email_id)
  WHERE live.account_id = :account AND live.status = 'confirmed' AND live.confirmed_at < :askedAt
    AND (live.source_folder IS NOT NULL OR live.op_type IN (${OP_TYPES.marks}))
    AND (told.folder_id IS NULL OR live.source_folder <> told.folder_id)
    AND NOT ${IS_MARK_IN_READ_FOLDER} AND NOT ${IS_MOVE_OF_UNSENT} AND NOT (${HAS_WAITING_CHANGE})`

export const clearing = (store: StoreContext) => {
  const quarantineQueuedForAccount = (accountId: string): number =>
    inTransaction(
      store.connection,
      () =>
        // Keeps unsent messages as failed: what the user has written must not vanish with the account.
        store.run(
          `UPDATE op_queue SET status = 'dead', last_error = ?
          WHERE account_id = ? AND status = 'queued' AND op_type = 'send'`,
          ACCOUNT_DISCONNECTED,
          accountId,
        ) + store.run(`DELETE FROM op_queue WHERE account_id = ? AND status = 'queued'`, accountId),
    )

  const removeRow = (opId: string): boolean => {
    const removed = store.get<{ email_id: string | null }>(
      'DELETE FROM op_queue WHERE id = ? RETURNING email_id',
      opId,
    )
    if (removed?.email_id) deleteKeptForChange(store, removed.email_id)
    return removed !== undefined
  }

  return {
    quarantineQueuedForAccount,

    /**
     * Clears the queue of an account that is disconnected. Changes that are on their way, or have failed,
     * still have an outcome to show.
     */
    quarantineAccountForDisconnect: (accountId: string): number =>
      inTransaction(store.connection, () => {
        // Marks failed sends too, since their drafts are deleted with the account.
        store.run(
          `UPDATE op_queue SET last_error = ? WHERE account_id = ? AND status = 'dead' AND op_type = 'send'`,
          ACCOUNT_DISCONNECTED,
          accountId,
        )
        return (
          quarantineQueuedForAccount(accountId) +
          store.run(`DELETE FROM op_queue WHERE account_id = ? AND status = 'confirmed'`, accountId)
        )
      }),

    /** Removes a change of any status. Returns whether it existed. */
    remove: (opId: string): boolean =>
      inCountedTransaction(store, () => {
        removeLostStarLabel(store, opId)
        return removeRow(opId)
      }),

    /**
     * Removes a change that the server has accepted too late for the cache to be told. Earlier changes that
     * it has overruled are removed too: they would cover the mail again, and be written into the cache once
     * more.
     */
    removeAccepted: (opId: string): void =>
      inTransaction(store.connection, () => {
        store.run(deleteOverruled('later.id = :id'), { id: opId })
        removeRow(opId)
      }),

    /**
     * Removes the confirmed moves of the same messages, or of their conversation, that came before this one.
     * Also removes those that have taken the conversation of a single message, or a message of the
     * conversation, out of the folder to which it returns: a synchronisation may have brought it back there
     * already. Returns their ids.
     */
    removeSupersededMoves: (
      opId: string,
      emailIds: readonly string[],
      target: string | null,
    ): readonly string[] =>
      store
        .all<{ id: string }>(SUPERSEDED_MOVES_SQL, { id: opId, emails: JSON.stringify(emailIds), target })
        .map(row => row.id),

    /**
     * Lists confirmed changes of mail whose server has reported a newer state since. With a folder, only
     * moves out of another one. Returns their ids.
     */
    listOutdated: (accountId: string, askedAt: number, news: readonly MailNews[]): readonly string[] =>
      store
        .all<{ id: string }>(OUTDATED_SQL, { account: accountId, askedAt, news: JSON.stringify(news) })
        .map(row => row.id),

    removeQueuedByOpType: (emailId: string, accountId: string, opType: OpType): number =>
      store.run(
        `DELETE FROM op_queue WHERE account_id = ? AND email_id = ? AND op_type = ? AND status = 'queued'`,
        accountId,
        emailId,
        opType,
      ),

    /**
     * Removes all changes of a message. Those on their way stay, since their answer is still to come. When
     * the server has deleted the message, pass the sends as `keptTypes`: the queue has the whole text, and
     * the user is waiting for it to leave. The same holds for a save until it has succeeded or failed.
     */
    removeAllForEmail(emailId: string, accountId?: string, keptTypes: readonly OpType[] = []): number {
      const isOver = `op_type = 'draft-upsert' AND status <> 'queued'`
      const rest = `email_id = ? AND status <> 'running'
        AND (op_type NOT IN (SELECT value FROM json_each(?)) OR ${isOver})`
      const values = [emailId, JSON.stringify(keptTypes)]
      return accountId === undefined
        ? store.run(`DELETE FROM op_queue WHERE ${rest}`, ...values)
        : store.run(`DELETE FROM op_queue WHERE account_id = ? AND ${rest}`, accountId, ...values)
    },

    /**
     * Marks changes as failed that nobody could send within a day. One that the user has retried has another
     * day. Changes that the user did not ask for, such as the read mark of an opened message, keep waiting:
     * among the failed ones, each would have to be retried by hand.
     */
    expireStaleQueued: (nowMs = store.now(), ttlMs = ONE_DAY_MS): number =>
      inCountedTransaction(store, () => {
        const expired = store.all<{ id: string }>(
          `UPDATE op_queue AS live
          SET status = 'dead', last_error = ifnull(nullif(last_error, ''), '${NEVER_TRIED}')
          WHERE status = 'queued' AND created_at < :limit AND ${payloadValue('silentFailure')} IS NULL
            AND (json_valid(payload_json) AND payload_json ->> '$.triedAgainAt' >= :limit) IS NOT TRUE
          RETURNING id`,
          { limit: nowMs - ttlMs },
        )
        for (const { id } of expired) removeLostStarLabel(store, id)
        return expired.length
      }),

    /**
     * Removes the oldest failed changes above the limit. Sends stay: after a day without a network, the
     * queue can have the only copy of the text.
     */
    evictExcessDead(cap = DEAD_ROW_HARD_CAP): number {
      const count = store.run(
        `DELETE FROM op_queue WHERE rowid IN (
          SELECT rowid FROM op_queue WHERE status = 'dead' AND op_type <> 'send'
          ORDER BY created_at DESC, rowid DESC LIMIT -1 OFFSET ?)`,
        cap,
      )
      if (count > 0) store.log.warn('[OpQueue] Dead-row cap evicted', { count, cap })
      return count
    },
  }
}
