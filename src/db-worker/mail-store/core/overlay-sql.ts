// A change that the user makes shows at once, long before the server has it: every read lays the waiting changes over
// the cached rows. These pieces of SQL state how. Each takes the expressions by which the statement around it knows the
// message, the account and the folder, and brings no values of its own unless it says so.
//
// The account is that of the folder membership, wherever a read goes through one: two accounts may share a message, and
// each sees only its own changes.

import type { OpType } from '#shared/types/op-kinds.ts'
import { OP_TYPES } from './op-types-sql.ts'

/** A confirmed change still covers a stale answer of the server. */
export const OVERLAY_ACTIVE_STATUSES = `'queued', 'running', 'confirmed'`

/** What the server does not know yet. */
export const OVERLAY_PENDING_STATUSES = `'queued', 'running'`

/**
 * A value in the payload of `live`, which is the change in all of these statements. One text that is no JSON would fail
 * the whole statement, and a message on its way is too long to look into.
 */
export const payloadValue = (path: string): string =>
  `CASE WHEN live.op_type NOT IN (${OP_TYPES.withMessage}) AND json_valid(live.payload_json)
    THEN json_extract(live.payload_json, '$.${path}') END`

const threadOf = (messageId: string): string =>
  `(SELECT own.thread_id FROM emails own WHERE own.id = ${messageId})`

/**
 * What came to a conversation later than this has not left with it. A change that has waited, as for a network, has taken
 * along only what the user had seen.
 */
export const THREAD_LEFT_UP_TO = `coalesce(${payloadValue('seenUpTo')}, live.confirmed_at)`

/**
 * Whether the message belongs to a conversation that the user has taken out. An answer that came after the server had
 * done so does not: it shows at once.
 */
const isInThreadOf = (messageId: string, accountId: string): string =>
  `live.thread_id = ${threadOf(messageId)} AND NOT EXISTS (
    SELECT 1 FROM email_folders newer
    WHERE newer.email_id = ${messageId} AND newer.account_id = ${accountId} AND newer.date_ts > ${THREAD_LEFT_UP_TO})`

/**
 * Gmail mail lies under several labels at once, and what is thrown away leaves them all, wherever the user has done that.
 * Once the server has confirmed it, the cache says so itself.
 */
const IS_THROWN_AWAY = `(live.account_id GLOB 'gmail-*' AND live.source_folder IS NOT NULL
  AND live.status IN (${OVERLAY_PENDING_STATUSES})
  AND (live.op_type IN (${OP_TYPES.thrownAway})
    OR (live.op_type IN (${OP_TYPES.moves}) AND ${payloadValue('apply.targetFolderId')} IN ('TRASH', 'SPAM'))))`

/**
 * Whether the change `live` takes its mail out of the folder. An unsent answer in the conversation stays in Drafts for as
 * long as the server has not taken it along: the user may still be writing it.
 */
const leavesFolder = (folderId: string): string =>
  `(live.source_folder = ${folderId} OR (${folderId} NOT IN ('TRASH', 'SPAM', 'DRAFT') AND ${IS_THROWN_AWAY}))`

/** Mostly none does. SQLite finds that out once a statement, which spares it the look for each message. */
const CHANGES_WAIT = `EXISTS (SELECT 1 FROM op_queue WHERE status IN (${OVERLAY_ACTIVE_STATUSES}))`

const whereChangesWait = (condition: string): string => `(NOT ${CHANGES_WAIT} OR (${condition}))`

/** Whether the message still shows in the folder. Whatever takes it, or its conversation, out of there hides it. */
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

/** The folder that the message has left last, by itself or with its conversation. Null when no change tells. */
export const lastFolderLeft = (messageId: string, accountId: string): string =>
  `(SELECT live.source_folder FROM op_queue live
    WHERE live.account_id = ${accountId} AND live.source_folder IS NOT NULL AND live.status IN (${OVERLAY_ACTIVE_STATUSES})
      AND (live.email_id = ${messageId} OR ${isInThreadOf(messageId, accountId)})
    ORDER BY live.created_at DESC, live.rowid DESC LIMIT 1)`

/**
 * Whether no waiting deletion hides the message from its conversation. With a folder, one that only takes it into the
 * trash hides it when it was deleted from there.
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

/** Whether the user has filed the message elsewhere, or thrown it away, after the change `live`. An undo of that is none. */
const isMovedAgain = (messageId: string): string =>
  `EXISTS (SELECT 1 FROM op_queue later
    WHERE later.account_id = live.account_id AND later.rowid > live.rowid AND later.status IN (${OVERLAY_ACTIVE_STATUSES})
      AND later.op_type IN (${OP_TYPES.filedOrThrownAway})
      AND (later.email_id = ${messageId} OR later.thread_id = ${threadOf(messageId)})
      AND json_valid(later.payload_json) AND json_extract(later.payload_json, '$.undoOf') IS NULL)`

/**
 * Selects the folders into which an undo is putting the message back, or its return from spam. That of a whole
 * conversation keeps its members where they are again, and brings no other into the folder: one may lie in the trash, or
 * has only just arrived.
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

/** On Outlook the cache has mail that is no spam in the inbox at once. */
const noSpamPins = (messageId: string, accountId: string): string =>
  `SELECT held.folder_id FROM op_queue live
    CROSS JOIN email_folders held ON held.account_id = live.account_id AND held.email_id = live.email_id
    LEFT JOIN folder_kinds kind ON kind.account_id = held.account_id AND kind.folder_id = held.folder_id
    WHERE live.account_id = ${accountId} AND live.email_id = ${messageId} AND live.op_type = 'not-spam'
      AND live.status IN (${OVERLAY_PENDING_STATUSES}) AND live.account_id GLOB 'outlook-*'
      AND ifnull(kind.is_spam + kind.is_trash, 0) = 0`

/** Takes the values `email` and `account`. */
export const RESTORE_PIN_SQL = restorePinSql(':email', ':account')

/** Selects from the changes that mark whole folders as read, or this one. They name no message. */
export const folderReads = (select: string, accountId: string, folderId?: string): string =>
  `SELECT ${select} FROM op_queue live
    WHERE live.account_id = ${accountId} AND live.email_id IS NULL AND live.op_type = 'mark-folder-read'
      AND live.status IN (${OVERLAY_ACTIVE_STATUSES})
      ${folderId ? `AND ${payloadValue('apply.folderId')} = ${folderId}` : ''}`

export const READ_UP_TO = payloadValue('apply.watermarkDateTs')

/** Whether the folder is being marked as read, and the message was there when the user did so. */
export const folderReadMaskExpr = (accountId: string, folderId: string, dateTs: string): string =>
  `EXISTS (${folderReads('1', accountId, folderId)} AND ${READ_UP_TO} >= ${dateTs})`

/** Selects from the changes of one kind to one message. One that cannot be read changes nothing. */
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

/** Null when there is none. */
const newestOf = (changes: string): string =>
  `CASE WHEN ${CHANGES_WAIT} THEN (${changes} ORDER BY live.created_at DESC, live.rowid DESC LIMIT 1) END`

/** Whether the user has marked this very message, which outweighs what happens to its folder. */
export const hasOwnReadMark = (messageId: string, accountId: string): string =>
  `EXISTS (${changesOf('1', 'mark-read', messageId, accountId)})`

/**
 * The same as `folderReadMaskExpr` for a message that is read without its folder. Mostly no folder is being marked as
 * read. The first condition finds that out once a statement, and spares the others for each message.
 */
export const folderReadMaskForEmail = (messageId: string, accountId: string): string =>
  `(EXISTS (${folderReads('1', accountId)}) AND NOT ${hasOwnReadMark(messageId, accountId)} AND EXISTS (
    SELECT 1 FROM email_folders held WHERE held.account_id = ${accountId} AND held.email_id = ${messageId}
      AND ${folderReadMaskExpr('held.account_id', 'held.folder_id', 'held.date_ts')}))`

type ListedIn = Readonly<{ folderId: string; dateTs: string }>

/** 1 or 0: whether the message shows as unread, in a folder's list or by itself. */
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

/** 1 or 0: whether the message shows with a star. */
export const flaggedOverlayExpr = (messageId: string, accountId: string, rawStarred: string): string => {
  const own = changesOf(`${payloadValue('apply.isStarred')} IS 1`, 'star', messageId, accountId)
  return `coalesce(${newestOf(own)}, ${rawStarred})`
}

export const flaggedRawExpr = (emailAlias: string): string => `${emailAlias}.is_starred = 1`

/**
 * A message that the user has just read stays in the list of unread ones, with its conversation, until the list begins
 * anew. Each condition takes one JSON list: `stickyEmails`, then `stickyThreads`.
 */
export const stickyIdClauses = (emailCount: number, threadCount: number): readonly string[] => [
  ...(emailCount > 0 ? ['e.id IN (SELECT value FROM json_each(:stickyEmails))'] : []),
  ...(threadCount > 0 ? ['e.thread_id IN (SELECT value FROM json_each(:stickyThreads))'] : []),
]

/** Whether the message is in the list of starred ones. Takes the values of `stickyIdClauses`. */
export const flaggedViewSql = (
  stickyEmailCount: number,
  stickyThreadCount: number,
  accountId = 'e.account_id',
): string => {
  const isFlagged = `${flaggedOverlayExpr('e.id', accountId, flaggedRawExpr('e'))} = 1`
  return `(${[isFlagged, ...stickyIdClauses(stickyEmailCount, stickyThreadCount)].join(' OR ')})`
}

/**
 * Selects the members of the conversations that changes take out of a folder, or only of `folder`, without an answer that
 * came later. Takes the value `account`. The joins are crossed to keep their order: the queue is mostly empty, and a plan
 * that starts from the messages would walk through the whole account.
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
 * Selects the messages that waiting changes can show otherwise in a folder than they are stored: those that are taken
 * out of it, and those with a change of the given kinds. Takes the values `account` and `folder`.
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
