// SQL that applies waiting changes to cached rows. A change that the user makes shows at once, long before
// the server has it, so every read includes these pieces. Each takes the SQL expressions for the message,
// the account and the folder, and needs no bound values unless it says so. The account is that of the folder
// membership, wherever a read goes through one: two accounts may share a message, and each sees only its own
// changes.

import type { OpType } from '#shared/types/op-kinds.ts'
import { OP_TYPES } from './op-types-sql.ts'

/** Statuses of changes that reads apply. A confirmed one still covers a stale answer of the server. */
export const OVERLAY_ACTIVE_STATUSES = `'queued', 'running', 'confirmed'`

/** Statuses of changes that the server has not confirmed. */
export const OVERLAY_PENDING_STATUSES = `'queued', 'running'`

/**
 * Reads a value from the payload of the change `live`, as it is called in all of these statements. Checks the
 * JSON first, since one malformed payload would fail the whole statement, and skips changes that contain a
 * whole message, which are too long to parse.
 */
export const payloadValue = (path: string): string =>
  `CASE WHEN live.op_type NOT IN (${OP_TYPES.withMessage}) AND json_valid(live.payload_json)
    THEN json_extract(live.payload_json, '$.${path}') END`

const threadOf = (messageId: string): string =>
  `(SELECT own.thread_id FROM emails own WHERE own.id = ${messageId})`

/**
 * Mail that came to a conversation later than this has not left with it. A change that had to wait, as for a
 * network, has taken along only what the user had seen.
 */
export const THREAD_LEFT_UP_TO = `coalesce(${payloadValue('seenUpTo')}, live.confirmed_at)`

/**
 * Whether the message belongs to a conversation that the user has taken out of a folder. A reply that came
 * after the server had done so does not, and shows at once.
 */
const isInThreadOf = (messageId: string, accountId: string): string =>
  `live.thread_id = ${threadOf(messageId)} AND NOT EXISTS (
    SELECT 1 FROM email_folders newer
    WHERE newer.email_id = ${messageId} AND newer.account_id = ${accountId} AND newer.date_ts > ${THREAD_LEFT_UP_TO})`

/**
 * Whether the change throws Gmail mail away. Such mail has several labels at once and loses them all,
 * wherever the user has deleted it. Once the server has confirmed the change, the cache has no labels left.
 */
const IS_THROWN_AWAY = `(live.account_id GLOB 'gmail-*' AND live.source_folder IS NOT NULL
  AND live.status IN (${OVERLAY_PENDING_STATUSES})
  AND (live.op_type IN (${OP_TYPES.thrownAway})
    OR (live.op_type IN (${OP_TYPES.moves}) AND ${payloadValue('apply.targetFolderId')} IN ('TRASH', 'SPAM'))))`

/**
 * Whether the change `live` takes its mail out of the folder. An unsent reply in the conversation stays in
 * Drafts until the server has moved it too: the user may still be writing it.
 */
const leavesFolder = (folderId: string): string =>
  `(live.source_folder = ${folderId} OR (${folderId} NOT IN ('TRASH', 'SPAM', 'DRAFT') AND ${IS_THROWN_AWAY}))`

/**
 * Whether any change is waiting. Mostly none is, and SQLite evaluates this once a statement instead of
 * looking for each message.
 */
const CHANGES_WAIT = `EXISTS (SELECT 1 FROM op_queue WHERE status IN (${OVERLAY_ACTIVE_STATUSES}))`

const whereChangesWait = (condition: string): string => `(NOT ${CHANGES_WAIT} OR (${condition}))`

/**
 * Condition: the message still shows in the folder. It does not when a change takes it, or its conversation,
 * out of there.
 */
export const bClassFolderOverlay = (
  messageId: string,
  folderId: string,
  accountId: string,
  statuses = OVERLAY_ACTIVE_STATUSES,
): string => {
  const takesOut = `live.account_id = ${accountId} AND ${leavesFolder(folderId)} AND live.status IN (${statuses})`
  return whereChangesWait(`
    NOT EXISTS (SELECT 1 FROM op_queue live WHERE ${takesOut} AND live.email_id = ${messageId})
    AND NOT EXISTS (SELECT 1 FROM op_queue live WHERE ${takesOut} AND ${isInThreadOf(messageId, accountId)})`)
}

/**
 * Selects the folder that the message has left last, by itself or with its conversation. Null when no change
 * tells.
 */
export const lastFolderLeft = (messageId: string, accountId: string): string =>
  `(SELECT live.source_folder FROM op_queue live
    WHERE live.account_id = ${accountId} AND live.source_folder IS NOT NULL AND live.status IN (${OVERLAY_ACTIVE_STATUSES})
      AND (live.email_id = ${messageId} OR ${isInThreadOf(messageId, accountId)})
    ORDER BY live.created_at DESC, live.rowid DESC LIMIT 1)`

/**
 * Condition: no waiting deletion hides the message from its conversation. With a folder, a move to the trash
 * hides it only when it was deleted from there.
 */
export const threadDeleteOverlay = (messageId: string, accountId: string, folderId?: string): string => {
  const deletes = `live.account_id = ${accountId} AND live.status IN (${OVERLAY_ACTIVE_STATUSES})
    AND ${payloadValue('retired')} IS NULL`
  const isFromThere = folderId ? `AND live.source_folder = ${folderId}` : ''
  return whereChangesWait(`
    NOT EXISTS (
      SELECT 1 FROM op_queue live
      WHERE ${deletes} AND live.email_id = ${messageId}
        AND (live.op_type IN (${OP_TYPES.final})
          OR (live.op_type = 'delete-soft' ${isFromThere})))
    AND NOT EXISTS (
      SELECT 1 FROM op_queue live
      WHERE ${deletes} AND ${isInThreadOf(messageId, accountId)} AND live.op_type = 'thread-trash' ${isFromThere})`)
}

/**
 * Whether the user has filed the message elsewhere, or thrown it away, after the change `live`. The undo of
 * such a change does not count.
 */
const isMovedAgain = (messageId: string): string =>
  `EXISTS (SELECT 1 FROM op_queue later
    WHERE later.account_id = live.account_id AND later.rowid > live.rowid AND later.status IN (${OVERLAY_ACTIVE_STATUSES})
      AND later.op_type IN (${OP_TYPES.filedOrThrownAway})
      AND (later.email_id = ${messageId} OR later.thread_id = ${threadOf(messageId)})
      AND json_valid(later.payload_json) AND json_extract(later.payload_json, '$.undoOf') IS NULL)`

/**
 * Selects the folders into which an undo, or a return from spam, is putting the message back. The undo for a
 * whole conversation only keeps members that are in the folder again. It brings in no others: one may be in
 * the trash, or has only just arrived.
 */
export const restorePinSql = (messageId: string, accountId: string): string => {
  const pins = `SELECT ${payloadValue('apply.restoreFolderId')} AS folder_id FROM op_queue live
    WHERE live.account_id = ${accountId} AND live.status IN (${OVERLAY_ACTIVE_STATUSES}) AND folder_id IS NOT NULL
      AND NOT ${isMovedAgain(messageId)}`
  const isThere = `EXISTS (SELECT 1 FROM email_folders held WHERE held.account_id = live.account_id
    AND held.email_id = ${messageId} AND held.folder_id = ${payloadValue('apply.restoreFolderId')})`
  return `${pins} AND live.email_id = ${messageId}
    UNION ALL ${pins} AND live.thread_id = ${threadOf(messageId)} AND ${isThere}
    UNION ALL ${noSpamPins(messageId, accountId)}`
}

/** Selects the folder of Outlook mail that was marked as no spam. The cache has it in the inbox at once. */
const noSpamPins = (messageId: string, accountId: string): string =>
  `SELECT held.folder_id FROM op_queue live
    CROSS JOIN email_folders held ON held.account_id = live.account_id AND held.email_id = live.email_id
    LEFT JOIN folder_kinds kind ON kind.account_id = held.account_id AND kind.folder_id = held.folder_id
    WHERE live.account_id = ${accountId} AND live.email_id = ${messageId} AND live.op_type = 'not-spam'
      AND live.status IN (${OVERLAY_PENDING_STATUSES}) AND live.account_id GLOB 'outlook-*'
      AND ifnull(kind.is_spam + kind.is_trash, 0) = 0`

/** Binds `email` and `account`. */
export const RESTORE_PIN_SQL = restorePinSql(':email', ':account')

/** Selects from the changes that mark whole folders as read, or only `folderId`. They name no message. */
export const folderReads = (select: string, accountId: string, folderId?: string): string =>
  `SELECT ${select} FROM op_queue live
    WHERE live.account_id = ${accountId} AND live.email_id IS NULL AND live.op_type = 'mark-folder-read'
      AND live.status IN (${OVERLAY_ACTIVE_STATUSES})
      ${folderId ? `AND ${payloadValue('apply.folderId')} = ${folderId}` : ''}`

export const READ_UP_TO = payloadValue('apply.watermarkDateTs')

/** Condition: the folder is being marked as read, and the message was there when the user did so. */
export const folderReadMaskExpr = (accountId: string, folderId: string, dateTs: string): string =>
  `EXISTS (${folderReads('1', accountId, folderId)} AND ${READ_UP_TO} >= ${dateTs})`

/** Selects from the changes of one kind to one message. A malformed payload changes nothing. */
const changesOf = (
  select: string,
  opType: OpType,
  messageId: string,
  accountId: string,
  statuses = OVERLAY_ACTIVE_STATUSES,
): string =>
  `SELECT ${select} FROM op_queue live
    WHERE live.account_id = ${accountId} AND live.email_id = ${messageId} AND live.op_type = '${opType}'
      AND live.status IN (${statuses}) AND json_valid(live.payload_json)`

/** Selects the newest of these changes, or null when there is none. */
const newestOf = (changes: string): string =>
  `CASE WHEN ${CHANGES_WAIT} THEN (${changes} ORDER BY live.created_at DESC, live.rowid DESC LIMIT 1) END`

/** Condition: the user has marked this very message, which outweighs a change of its folder. */
export const hasOwnReadMark = (messageId: string, accountId: string): string =>
  `EXISTS (${changesOf('1', 'mark-read', messageId, accountId)})`

/**
 * Same as `folderReadMaskExpr`, for a message that is read without its folder. The first condition spares
 * the others for each message: it runs once a statement, and mostly no folder is being marked as read.
 */
export const folderReadMaskForEmail = (messageId: string, accountId: string): string =>
  `(EXISTS (${folderReads('1', accountId)}) AND NOT ${hasOwnReadMark(messageId, accountId)} AND EXISTS (
    SELECT 1 FROM email_folders held WHERE held.account_id = ${accountId} AND held.email_id = ${messageId}
      AND ${folderReadMaskExpr('held.account_id', 'held.folder_id', 'held.date_ts')}))`

type ListedIn = Readonly<{ folderId: string; dateTs: string }>

/** Returns 1 when the message shows as unread, in a folder's list or by itself, else 0. */
export const unreadOverlayExpr = (
  messageId: string,
  accountId: string,
  rawUnread: string,
  listedIn?: ListedIn,
  statuses = OVERLAY_ACTIVE_STATUSES,
): string => {
  const isRead = payloadValue('apply.isRead')
  const own = changesOf(`${isRead} IS NOT 1`, 'mark-read', messageId, accountId, statuses)
  const cached = listedIn
    ? `(${rawUnread} AND NOT ${folderReadMaskExpr(accountId, listedIn.folderId, listedIn.dateTs)})`
    : rawUnread
  return `coalesce(${newestOf(own)}, ${cached})`
}

/** Returns 1 when the message shows with a star, else 0. */
export const flaggedOverlayExpr = (messageId: string, accountId: string, rawStarred: string): string => {
  const own = changesOf(`${payloadValue('apply.isStarred')} IS 1`, 'star', messageId, accountId)
  return `coalesce(${newestOf(own)}, ${rawStarred})`
}

export const flaggedRawExpr = (emailAlias: string): string => `${emailAlias}.is_starred = 1`

/**
 * Conditions that keep a message which the user has just read in the list of unread ones, with its
 * conversation, until the list is read again. Each binds one JSON list: `stickyEmails`, then `stickyThreads`.
 */
export const stickyIdClauses = (emailCount: number, threadCount: number): readonly string[] => [
  ...(emailCount > 0 ? ['e.id IN (SELECT value FROM json_each(:stickyEmails))'] : []),
  ...(threadCount > 0 ? ['e.thread_id IN (SELECT value FROM json_each(:stickyThreads))'] : []),
]

/** Condition: the message is in the list of starred ones. Binds the values of `stickyIdClauses`. */
export const flaggedViewSql = (
  stickyEmailCount: number,
  stickyThreadCount: number,
  accountId = 'e.account_id',
): string => {
  const isFlagged = `${flaggedOverlayExpr('e.id', accountId, flaggedRawExpr('e'))} = 1`
  return `(${[isFlagged, ...stickyIdClauses(stickyEmailCount, stickyThreadCount)].join(' OR ')})`
}

/**
 * Selects the members of conversations that changes take out of a folder, or only of `folder`, except
 * replies that came later. Binds `account`. CROSS JOIN keeps the order of the joins: the queue is mostly
 * empty, and a plan that starts from the messages would walk through the whole account.
 */
export const movedThreadMembers = (statuses: string, folder?: string): string =>
  `SELECT held.email_id FROM op_queue live
    CROSS JOIN emails member ON member.thread_id = live.thread_id
    CROSS JOIN email_folders held ON held.account_id = live.account_id AND held.email_id = member.id
      AND ${folder ? `held.folder_id = ${folder}` : `(held.folder_id = live.source_folder OR ${IS_THROWN_AWAY})`}
    WHERE live.account_id = :account AND live.status IN (${statuses}) AND live.thread_id <> ''
      ${folder ? `AND ${leavesFolder(folder)}` : ''}
      AND (held.date_ts > ${THREAD_LEFT_UP_TO}) IS NOT TRUE`

/**
 * Selects the messages that waiting changes may show differently in a folder than they are stored: those
 * that are taken out of it, and those with a change of the given kinds. Binds `account` and `folder`.
 */
export const overlayAffectedIdsSubquery = (opTypes?: string): string => {
  const concerns = opTypes
    ? `(${leavesFolder(':folder')} OR live.op_type IN (${opTypes}))`
    : leavesFolder(':folder')
  return `SELECT live.email_id FROM op_queue live
    WHERE live.account_id = :account AND live.status IN (${OVERLAY_ACTIVE_STATUSES}) AND live.email_id IS NOT NULL
      AND ${concerns}
    UNION ${movedThreadMembers(OVERLAY_ACTIVE_STATUSES, ':folder')}`
}
