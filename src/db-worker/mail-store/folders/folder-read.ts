// Follows a folder that is being marked as read until the server has done so, and tells what waiting changes mean for
// the unread counts of the server.

import type { UnreadChange } from '#shared/types/op-queue.ts'
import { OVERLAY_PENDING_STATUSES } from '../core/overlay-sql.ts'
import {
  FOLDER_READ_COVERED_SQL,
  HELD_BY_ACCOUNT,
  PENDING_UNREAD_DELTA_SQL,
} from '../core/query-conditions.ts'
import type { StoreContext } from '../core/store-context.ts'
import { _folderReadWatermark, _invalidateBaseCounts, _unreadFloor } from './folder-counters.ts'

/** Some messages, and perhaps a whole conversation. */
export type RawUnreadTarget = Readonly<{
  accountId: string
  emailIds: readonly string[]
  threadId?: string | null
}>

type RawUnread<Row> = Readonly<{
  /** With the members of the conversation. */
  emailIds: readonly string[]
  rows: readonly Row[]
}>

export const folderRead = (store: StoreContext) => ({
  /** How many messages the server has not yet reported as read. */
  countFolderReadResidual: (accountId: string, folderId: string): number =>
    Number(covered(store, accountId, folderId, 'count(*) AS count')[0]?.count ?? 0),

  /** Once the server's own count says that they are read. Answers how many there were. */
  applyFolderReadToCache(accountId: string, folderId: string): number {
    const emailIds = covered(store, accountId, folderId, 'e.id').map(({ id }) => String(id))
    if (emailIds.length === 0) return 0
    const ids = JSON.stringify(emailIds)
    store.statement('UPDATE emails SET unread = 0 WHERE id IN (SELECT value FROM json_each(?))').run(ids)
    const places = store
      .statement(`
        SELECT DISTINCT account_id, folder_id FROM email_folders WHERE email_id IN (SELECT value FROM json_each(?))`)
      .all(ids)
    for (const { account_id, folder_id } of places) {
      _invalidateBaseCounts(store, String(account_id), String(folder_id))
    }
    return emailIds.length
  },

  /** By how much the waiting changes will move the server's count of each folder. */
  pendingUnreadDeltaByFolder(accountId: string): readonly Readonly<{ folderId: string; delta: number }>[] {
    const isWaiting = store
      .statement(
        `SELECT 1 FROM op_queue WHERE account_id = ? AND status IN (${OVERLAY_PENDING_STATUSES}) LIMIT 1`,
      )
      .get(accountId || null)
    if (!isWaiting) return []
    return store
      .statement(PENDING_UNREAD_DELTA_SQL)
      .all({ account: accountId })
      .map(({ folder_id, d }) => ({ folderId: String(folder_id), delta: Number(d) }))
  },

  /** How many of the messages each folder has stored as unread, in the folders of all accounts. */
  rawUnreadMembership: (
    target: RawUnreadTarget,
  ): RawUnread<Readonly<{ accountId: string; folderId: string; unread: number }>> =>
    _rawUnreadMembershipSync(store, target),

  opQueueStatuses(opIds: readonly string[]): readonly Readonly<{ id: string; status: string }>[] {
    if (opIds.length === 0) return []
    return store
      .statement('SELECT id, status FROM op_queue WHERE id IN (SELECT value FROM json_each(?))')
      .all(JSON.stringify(opIds)) as { id: string; status: string }[]
  },

  /** A message without a date stands at 0, which says nothing about its age. */
  listFoldersWithOldestEmail: () =>
    store
      .statement(`
        SELECT account_id AS accountId, folder_id AS folderId, min(date_ts) AS oldestMs FROM email_folders
        WHERE date_ts <> 0 GROUP BY account_id, folder_id`)
      .all() as { accountId: string; folderId: string; oldestMs: number }[],

  /** The end itself is left out. */
  getFolderEmailIdsBetween: (
    accountId: string,
    folderId: string,
    startMs: number,
    endMs: number,
  ): readonly string[] =>
    store
      .statement(`
        SELECT email_id FROM email_folders WHERE account_id = ? AND folder_id = ? AND date_ts >= ? AND date_ts < ?`)
      .all(accountId || null, folderId || null, startMs, endMs)
      .map(row => String(row.email_id)),
})

const covered = (store: StoreContext, account: string, folder: string, columns: string) => {
  const watermark = _folderReadWatermark(store, account, folder)
  if (watermark === null) return []
  return store
    .statement(`
      SELECT ${columns} FROM email_folders ef CROSS JOIN emails e ON e.id = ef.email_id WHERE ${FOLDER_READ_COVERED_SQL}`)
    .all({ account, folder, floor: _unreadFloor(store, account, folder), watermark })
}

/** With the conversation's messages that the account has. */
const expandedIds = (
  store: StoreContext,
  { accountId, emailIds, threadId }: RawUnreadTarget,
): readonly string[] => {
  const members = threadId
    ? store
        .statement(`SELECT e.id FROM emails e WHERE e.thread_id = :thread AND ${HELD_BY_ACCOUNT}`)
        .all({ thread: threadId, account: accountId })
    : []
  const named = emailIds.filter(id => typeof id === 'string' && id !== '')
  return [...new Set([...named, ...members.map(({ id }) => String(id))])]
}

const PLACES_SQL = `
  FROM email_folders ef CROSS JOIN emails e ON e.id = ef.email_id WHERE ef.email_id IN (SELECT value FROM json_each(?))`

/** This and the next may run inside the transaction of an undo, and so wait for nothing. */
export const _rawUnreadMembershipSync = (
  store: StoreContext,
  target: RawUnreadTarget,
): RawUnread<Readonly<{ accountId: string; folderId: string; unread: number }>> => {
  const emailIds = expandedIds(store, target)
  const rows = store
    .statement(`
      SELECT ef.account_id AS accountId, ef.folder_id AS folderId, sum(e.unread) AS unread ${PLACES_SQL}
      GROUP BY ef.account_id, ef.folder_id`)
    .all(JSON.stringify(emailIds))
  return { emailIds, rows: rows as { accountId: string; folderId: string; unread: number }[] }
}

export const _rawUnreadByEmailSync = (
  store: StoreContext,
  target: RawUnreadTarget,
): RawUnread<UnreadChange> => {
  const emailIds = expandedIds(store, target)
  const rows = store
    .statement(`
      SELECT ef.email_id AS emailId, ef.account_id AS accountId, ef.folder_id AS folderId, e.unread ${PLACES_SQL}`)
    .all(JSON.stringify(emailIds))
  return { emailIds, rows: rows as UnreadChange[] }
}
