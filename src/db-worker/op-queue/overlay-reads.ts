// Reads what the waiting changes mean for messages, and what has to be known about messages before they are
// changed.

import { GROUP_FOLDER_PREFIX } from '#shared/mail/folder-ids.ts'
import { isRecord } from '#shared/outside-values.ts'
import type { ActiveFolderRead } from '#shared/types/op-queue.ts'
import { OP_TYPES } from '../mail-store/core/op-types-sql.ts'
import type { MetadataOverlay } from '../mail-store/core/overlay-rows.ts'
import {
  bClassFolderOverlay,
  folderReads,
  hasOwnReadMark,
  OVERLAY_ACTIVE_STATUSES,
  OVERLAY_PENDING_STATUSES,
  READ_UP_TO,
  unreadOverlayExpr,
} from '../mail-store/core/overlay-sql.ts'
import type { StoreContext } from '../mail-store/core/store-context.ts'
import { storedValue } from '../mail-store/core/stored-json.ts'
import { IN_ORDER_OF_WRITING } from './queue-conditions.ts'

/**
 * Takes the message ids as a JSON array, then the account. CROSS JOIN makes SQLite keep the order
 * of the tables, so it looks up each asked id in the queue instead of walking through the queue.
 * The order of writing matters to the caller, which lets later rows overwrite earlier ones.
 */
const OVERLAY_SQL = `
  SELECT live.email_id, live.op_type, live.payload_json FROM json_each(?) asked
  CROSS JOIN op_queue live ON live.account_id = ? AND live.email_id = asked.value
  WHERE live.op_type IN (${OP_TYPES.marks}) AND live.status IN (${OVERLAY_ACTIVE_STATUSES})
  ${IN_ORDER_OF_WRITING}`

/**
 * Compares the first characters as plain text. LIKE would ignore the case of ASCII letters and
 * treat an underscore as a wildcard. The surrounding query has to name its email_folders table
 * `held`.
 */
const IN_GROUP_FOLDER = `substr(held.folder_id, 1, ${GROUP_FOLDER_PREFIX.length}) = '${GROUP_FOLDER_PREFIX}'`

/**
 * DISTINCT is needed because a post can be in several group folders, and the list of ids may
 * contain repeats.
 */
const GROUP_OWNED_SQL = `
  SELECT DISTINCT held.email_id FROM json_each(?) listed
  CROSS JOIN email_folders held ON held.account_id = ? AND held.email_id = listed.value
  WHERE ${IN_GROUP_FOLDER}`

/**
 * The account is bound before the thread, in the order of the question marks. One row answers the
 * question, hence the limit.
 */
const GROUP_MEMBER_SQL = `
  SELECT 1 FROM emails member
  CROSS JOIN email_folders held ON held.account_id = ? AND held.email_id = member.id
  WHERE member.thread_id = ? AND ${IN_GROUP_FOLDER} LIMIT 1`

/**
 * Two clicks can have the same created_at; the rowid then puts the one inserted later first.
 */
const FOLDER_READS_SQL = `
  ${folderReads('live.payload_json', ':account')} ORDER BY live.created_at DESC, live.rowid DESC`

/**
 * Condition: the message had left the folder before the click `live`. The cache has it there until the
 * server has moved it.
 */
const HAD_LEFT = `EXISTS (
  SELECT 1 FROM op_queue removal
  WHERE removal.account_id = :account AND removal.source_folder = held.folder_id AND removal.rowid < live.rowid
    AND removal.status IN (${OVERLAY_PENDING_STATUSES})
    AND (removal.email_id = held.email_id
      OR removal.thread_id = (SELECT thread_id FROM emails WHERE id = held.email_id)))`

/**
 * A message is masked when a folder read covers at least one of its places and the user has not
 * marked it separately. With a watermark of 100, a place dated 100 is covered and one dated 101 is
 * not. Each place is checked by itself, so a message in two folders needs only one that is
 * covered.
 */
const MASKED_SQL = `
  SELECT DISTINCT held.email_id FROM json_each(:emails) listed
  CROSS JOIN email_folders held ON held.account_id = :account AND held.email_id = listed.value
  WHERE EXISTS (${folderReads('1', ':account', 'held.folder_id')}
      AND ${READ_UP_TO} >= held.date_ts AND NOT ${HAD_LEFT})
    AND NOT ${hasOwnReadMark('held.email_id', ':account')}`

/**
 * Starts from the active read marks rather than from the mail in the folder, which may be far
 * more. DISTINCT is needed because one message can have several such marks.
 */
const MARKED_UNREAD_SQL = `
  SELECT DISTINCT live.email_id FROM op_queue live
  CROSS JOIN email_folders held ON held.account_id = live.account_id AND held.email_id = live.email_id
    AND held.folder_id = :folder AND held.date_ts <= :upTo
  WHERE live.account_id = :account AND live.op_type = 'mark-read' AND live.status IN (${OVERLAY_ACTIVE_STATUSES})
    AND ${unreadOverlayExpr('held.email_id', ':account', '0')} = 1
    AND ${bClassFolderOverlay('held.email_id', 'held.folder_id', ':account')}`

export const overlayReads = (store: StoreContext) => {
  // Messages without an active mark are absent from the map. One whose marks all have unreadable
  // payloads is present with an empty overlay.
  const computeMetadataOverlayBatch = (
    emailIds: readonly string[],
    accountId: string,
  ): ReadonlyMap<string, MetadataOverlay> => {
    const overlays = new Map<string, MetadataOverlay>()
    if (emailIds.length === 0) return overlays
    for (const row of store.all<{ email_id: string; op_type: string; payload_json: string }>(
      OVERLAY_SQL,
      JSON.stringify(emailIds),
      accountId,
    )) {
      const emailId = row.email_id
      // Merges field by field, so the newest value of each kind remains. Rows for read, starred
      // and unread, in this order, end as { unread: 1, is_starred: 1 }. An unreadable newer
      // payload adds nothing and leaves the earlier value in place.
      overlays.set(emailId, {
        ...overlays.get(emailId),
        ...overlayOf(row.op_type, applyOf(row.payload_json)),
      })
    }
    return overlays
  }

  return {
    computeMetadataOverlayBatch,

    computeMetadataOverlay: (emailId: string, accountId: string): MetadataOverlay | null =>
      computeMetadataOverlayBatch([emailId], accountId).get(emailId) ?? null,

    /**
     * Lists messages that show as read only because their folder is being marked as read. Elsewhere they
     * would be unread again.
     */
    listFolderMaskedEmailIds: (accountId: string, emailIds: readonly string[]): readonly string[] =>
      store
        .all<{ email_id: string }>(MASKED_SQL, { account: accountId, emails: JSON.stringify(emailIds) })
        .map(row => row.email_id),

    /**
     * Lists messages in the folder, dated at or before `upTo`, that would stay unread while it is being
     * marked as read.
     */
    listMarkedUnreadIds: (accountId: string, folderId: string, upTo: number): readonly string[] =>
      store
        .all<{ email_id: string }>(MARKED_UNREAD_SQL, { account: accountId, folder: folderId, upTo })
        .map(row => row.email_id),

    /** Lists posts of group mailboxes, wherever the user has found them. */
    listGroupOwnedEmailIds: (accountId: string, emailIds: readonly string[]): readonly string[] =>
      store
        .all<{ email_id: string }>(GROUP_OWNED_SQL, JSON.stringify(emailIds), accountId)
        .map(row => row.email_id),

    threadHasGroupMember: (accountId: string, threadId: string): boolean =>
      threadId !== '' && store.get(GROUP_MEMBER_SQL, accountId, threadId) !== undefined,

    /** Returns the newest first. */
    listActiveFolderReadOps: (accountId: string): readonly ActiveFolderRead[] =>
      store.all<{ payload_json: string }>(FOLDER_READS_SQL, { account: accountId }).flatMap(row => {
        // An unreadable payload gives undefined here; the empty object lets the next check drop
        // that row instead of throwing.
        const { folderId, watermarkDateTs, clickedAt } = applyOf(row.payload_json) ?? {}
        if (typeof folderId !== 'string' || typeof watermarkDateTs !== 'number') return []
        return { folderId, watermarkDateTs, clickedAt: typeof clickedAt === 'number' ? clickedAt : null }
      }),
  }
}

/** Returns undefined for a payload that cannot be read. */
const applyOf = (payloadJson: string): Readonly<Record<string, unknown>> | undefined => {
  const payload = storedValue(payloadJson)
  if (!isRecord(payload)) return undefined
  // A readable payload without a usable `apply` gives an empty object, not undefined. The
  // difference matters in overlayOf: an empty object still counts as a mark, undefined does not.
  return isRecord(payload.apply) ? payload.apply : {}
}

/**
 * Takes every type other than star for a read mark, and so relies on OVERLAY_SQL to select marks
 * alone. Only a strict true counts as starred or read: a mark without isRead shows the message as
 * unread.
 */
const overlayOf = (opType: string, apply?: Readonly<Record<string, unknown>>): MetadataOverlay => {
  if (!apply) return {}
  return opType === 'star'
    ? { is_starred: apply.isStarred === true ? 1 : 0 }
    : { unread: apply.isRead === true ? 0 : 1 }
}
