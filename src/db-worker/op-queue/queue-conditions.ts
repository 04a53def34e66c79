// Conditions that several statements on the queue share. The change is `live` in all of them.

import { OP_TYPES } from '../mail-store/core/op-types-sql.ts'
import { folderReadMaskExpr, OVERLAY_PENDING_STATUSES, payloadValue } from '../mail-store/core/overlay-sql.ts'

/** Sorts by row too, since the steps of an undo are written in the same millisecond. */
export const IN_ORDER_OF_WRITING = 'ORDER BY live.created_at, live.rowid'

/** How long a confirmed change goes on covering the cached mail, because older answers may still arrive. */
export const CONFIRMED_TTL_MS = 5 * 60_000

/** The time at which that ends. A row of an earlier version has no start and is due at once. */
export const CONFIRMED_TTL_SQL = `(ifnull(live.confirmed_at, 0) + ${CONFIRMED_TTL_MS})`

/** Condition: the change is a read mark of a message whose whole folder is being marked as read. */
export const IS_MARK_IN_READ_FOLDER = `(live.op_type = 'mark-read' AND EXISTS (
  SELECT 1 FROM email_folders held WHERE held.account_id = live.account_id AND held.email_id = live.email_id
    AND ${folderReadMaskExpr('held.account_id', 'held.folder_id', 'held.date_ts')}))`

/**
 * Condition: a confirmed change may be removed. While a whole folder is being marked as read, a message that
 * the user has marked unread keeps its change: without it the folder's would show the message as read.
 */
export const FOLDER_READ_RETENTION_SQL = `NOT (${payloadValue('apply.isRead')} IS NOT 1 AND ${IS_MARK_IN_READ_FOLDER})`

/** Condition: the user has undone the change while it was on its way. */
export const IS_RETIRED_SQL = `${payloadValue('retired')} IS NOT NULL`

const WAITING_FIRST_STEPS = `
  SELECT live.rowid AS step, live.account_id, ${payloadValue('undoOf')} AS removal FROM op_queue live
  WHERE live.status IN (${OVERLAY_PENDING_STATUSES}) AND ${payloadValue('undoAfter')} IS NULL`

/** Condition: no earlier step of the same undo is waiting, even for its next attempt. */
export const UNDO_STEP_READY_SQL = `(${payloadValue('undoAfter')} IS NULL OR NOT EXISTS (
  SELECT 1 FROM (${WAITING_FIRST_STEPS}) earlier
  WHERE earlier.account_id = live.account_id AND earlier.step < live.rowid
    AND earlier.removal = ${payloadValue('undoOf')}))`

/**
 * Lists the conditions under which two changes concern the same mail, by message or by conversation. `later`
 * is the name of the second change in the statement.
 */
export const listWaysToShareMail = (later: string): readonly string[] => [
  `earlier.email_id = ${later}.email_id`,
  `earlier.thread_id = ${later}.thread_id`,
  `earlier.thread_id IN (SELECT thread_id FROM emails WHERE id = ${later}.email_id)`,
  `earlier.email_id IN (SELECT id FROM emails WHERE thread_id = ${later}.thread_id)`,
]

/**
 * Condition: both changes are of the same kind. A save counts as a move: it would bring back a draft that
 * was thrown away or filed after it.
 */
const ARE_OF_ONE_KIND = `(earlier.op_type IN (${OP_TYPES.leaving}, 'draft-upsert') AND live.op_type IN (${OP_TYPES.leaving})
  OR earlier.op_type = live.op_type AND live.op_type IN (${OP_TYPES.marks}))`

const FOLDER_TO_READ = `iif(json_valid(earlier.payload_json), earlier.payload_json ->> '$.apply.folderId', NULL)`

/**
 * How long other changes wait for that of their folder. Some servers refuse it for hours, or never answer in
 * time. A mark as unread keeps waiting, since the folder's change would still overrule it.
 */
export const FOLDER_READ_PRECEDENCE_MS = 10 * 60_000

/**
 * Condition: the folder of the mail is not waiting to be marked as read. That change would miss mail that
 * has left the folder, and mark as read what the user has marked unread since.
 */
const isNotInFolderToRead = (now: string): string => `NOT EXISTS (SELECT 1 FROM op_queue earlier
  WHERE earlier.account_id = live.account_id AND earlier.email_id IS NULL AND earlier.op_type = 'mark-folder-read'
    AND earlier.status = 'queued' AND earlier.next_retry_at > ${now} AND earlier.rowid < live.rowid
    AND (earlier.created_at > ${now} - ${FOLDER_READ_PRECEDENCE_MS} OR ${payloadValue('apply.isRead')} = 0)
    AND (live.source_folder = ${FOLDER_TO_READ} OR live.op_type = 'mark-read' AND EXISTS (
      SELECT 1 FROM email_folders held WHERE held.account_id = live.account_id AND held.email_id = live.email_id
        AND held.folder_id = ${FOLDER_TO_READ})))`

/**
 * Condition: the change concerns a draft that no server has saved yet. The server would not know its id and
 * refuse the change for good. Editing the draft again moves its save to a later place in the queue.
 */
const IS_OF_UNSAVED_DRAFT = `live.op_type IN (${OP_TYPES.leaving}, ${OP_TYPES.marks})
  AND EXISTS (SELECT 1 FROM op_queue save
    WHERE save.account_id = live.account_id AND save.email_id = live.email_id AND save.op_type = 'draft-upsert'
      AND +save.status = 'queued'
      AND iif(json_valid(save.payload_json), save.payload_json ->> '$.provisional', NULL))`

/**
 * Condition: no earlier change of the same mail waits for its next attempt, which would then undo this one.
 * Mostly the later change replaces the earlier one, but not one that is just on its way. `now` is an SQL
 * expression.
 */
export const isInTurn = (now: string): string =>
  [
    ...listWaysToShareMail('live').map(
      isOfSameMail => `NOT EXISTS (SELECT 1 FROM op_queue earlier
        WHERE earlier.account_id = live.account_id AND ${isOfSameMail} AND ${ARE_OF_ONE_KIND}
          AND +earlier.status = 'queued' AND earlier.next_retry_at > ${now} AND earlier.rowid < live.rowid)`,
    ),
    isNotInFolderToRead(now),
    `NOT (${IS_OF_UNSAVED_DRAFT})`,
  ].join(' AND ')

/** Returns the payload with a mark set. Text that is no JSON stays as it is. */
export const markPayload = (mark: 'maybeApplied' | 'retired'): string =>
  `iif(json_valid(payload_json), json_set(payload_json, '$.${mark}', json('true')), payload_json)`

/** Deletes the confirmed changes that came before one of the same kind to the same mail, or to some of it. */
export const deleteOverruled = (isLater: string): string => `
  DELETE FROM op_queue WHERE rowid IN (${listWaysToShareMail('later')
    .map(
      isOfSameMail => `
    SELECT earlier.rowid FROM op_queue later CROSS JOIN op_queue earlier
      ON earlier.account_id = later.account_id AND ${isOfSameMail}
    WHERE ${isLater} AND earlier.rowid < later.rowid AND +earlier.status = 'confirmed'
      AND iif(earlier.source_folder IS NULL, earlier.op_type = later.op_type, later.source_folder IS NOT NULL)`,
    )
    .join(' UNION ')})`
