// Conditions that several statements share, so that every read hides the same messages. `e` is the message,
// `ef` its place in a folder.

import {
  bClassFolderOverlay,
  folderReads,
  hasOwnReadMark,
  movedThreadMembers,
  OVERLAY_ACTIVE_STATUSES,
  OVERLAY_PENDING_STATUSES,
  READ_UP_TO,
  unreadOverlayExpr,
} from './overlay-sql.ts'

/**
 * Drafts and copies of sent mail that an IMAP account has only on this device. Only for a statement on
 * `emails` alone.
 */
export const IS_LOCAL_IMAP_ROW = `(account_id GLOB 'imap-*' AND id NOT GLOB 'imap:*')`

/**
 * The account has written the message, or has it in one of its folders: two accounts may share it. Binds
 * `account`.
 */
export const HELD_BY_ACCOUNT = `(e.account_id = :account
  OR EXISTS (SELECT 1 FROM email_folders held WHERE held.account_id = :account AND held.email_id = e.id))`

/**
 * How long after a save an answer from before it can still arrive. Later answers know what other devices
 * have written.
 */
const LATE_ANSWER_MS = 60_000

/** The user may be writing this draft. Until the server has it, nothing from there may replace it. */
export const IS_DRAFT_BEING_EDITED = `(e.draft_state IS NOT NULL
  OR EXISTS (SELECT 1 FROM draft_pending unsaved WHERE unsaved.email_id = e.id)
  OR e.id IN (
    SELECT live.email_id FROM op_queue live WHERE live.op_type = 'draft-upsert'
      AND live.status IN (${OVERLAY_ACTIVE_STATUSES}) AND live.email_id IS NOT NULL
      AND (live.confirmed_at < unixepoch() * 1000 - ${LATE_ANSWER_MS}) IS NOT TRUE))`

/** Hides a message that is being sent. One that could not be sent is back among the drafts. */
export const SENDING_SUPPRESS = `e.draft_state IS NOT 'sending'`

/**
 * Selects as `watermark` how far a folder is being marked as read, or null when it is not. Binds `account`
 * and `folder`.
 */
export const FOLDER_READ_WATERMARK_SQL = folderReads(`max(${READ_UP_TO}) AS watermark`, ':account', ':folder')

/**
 * The message is stored as unread although its folder is being marked as read. Binds `account`, `folder`,
 * `floor` (null for none) and `watermark`.
 */
export const FOLDER_READ_COVERED_SQL = `ef.account_id = :account AND ef.folder_id = :folder
  AND ef.date_ts >= ifnull(:floor, ${Number.MIN_SAFE_INTEGER}) AND ef.date_ts <= :watermark
  AND e.unread = 1 AND ${SENDING_SUPPRESS} AND NOT ${hasOwnReadMark('e.id', 'ef.account_id')}`

const PENDING_UNREAD = unreadOverlayExpr(
  'e.id',
  'ef.account_id',
  'e.unread',
  undefined,
  OVERLAY_PENDING_STATUSES,
)
const PENDING_PLACE = bClassFolderOverlay('e.id', 'ef.folder_id', 'ef.account_id', OVERLAY_PENDING_STATUSES)

/**
 * Selects how unconfirmed changes will affect the server's unread counts: `folder_id` and the difference
 * `d`, where there is one. Binds `account`.
 */
export const PENDING_UNREAD_DELTA_SQL = `
  WITH affected (email_id) AS (
    SELECT live.email_id FROM op_queue live
    WHERE live.account_id = :account AND live.status IN (${OVERLAY_PENDING_STATUSES}) AND live.email_id IS NOT NULL
    UNION ${movedThreadMembers(OVERLAY_PENDING_STATUSES)})
  SELECT ef.folder_id, sum((${PENDING_UNREAD} AND ${PENDING_PLACE}) - e.unread) AS d
  FROM affected
  CROSS JOIN email_folders ef ON ef.account_id = :account AND ef.email_id = affected.email_id
  CROSS JOIN emails e ON e.id = ef.email_id
  GROUP BY ef.folder_id HAVING d <> 0`

/**
 * The message belongs to a category that joins all providers. Until the server has sorted it, its provider's
 * own name for the category counts. Binds `category` and the values of `unifiedFallbackBinds`.
 */
export const UNIFIED_CATEGORY_COND = `(e.unified_category = :category
  OR (e.unified_category IS NULL AND e.provider_category IN (:firstFallback, :secondFallback)))`

/** An empty text matches nothing. */
export const unifiedFallbackBinds = (raws: readonly string[] | null | undefined) => ({
  firstFallback: raws?.[0] ?? '',
  secondFallback: raws?.[1] ?? '',
})

/** Keeps the first place of a message that is in several of the merged folders. */
export const _dedupeAggregateRows = <Row extends Readonly<{ id: string }>>(
  rows: readonly Row[],
): readonly Row[] => {
  const seen = new Set<string>()
  return rows.length < 2 ? rows : rows.filter(({ id }) => !seen.has(id) && seen.add(id))
}
