// Tracks folders that are being marked as read until the server has done so, and computes how waiting
// changes will affect the server's unread counts.

import type { UnreadChange } from '#shared/types/op-queue.ts'
import { OVERLAY_PENDING_STATUSES } from '../core/overlay-sql.ts'
import {
  FOLDER_READ_COVERED_SQL,
  HELD_BY_ACCOUNT,
  PENDING_UNREAD_DELTA_SQL,
} from '../core/query-conditions.ts'
import type { StoreContext } from '../core/store-context.ts'
import { _folderReadWatermark, _invalidateBaseCounts, _unreadFloor } from './folder-counters.ts'

/** Some messages, and optionally a whole conversation. */
export type RawUnreadTarget = Readonly<{
  accountId: string
  emailIds: readonly string[]
  threadId?: string | null
}>

type RawUnread<Row> = Readonly<{
  /** Includes the members of the conversation. */
  emailIds: readonly string[]
  rows: readonly Row[]
}>

export const folderRead = (store: StoreContext) => ({
  /** Counts the messages that the server has not yet reported as read. */
  countFolderReadResidual: (accountId: string, folderId: string): number =>
    selectUnreadBelowWatermark<{ count: number }>(store, accountId, folderId, 'count(*) AS count')[0]
      ?.count ?? 0,

  /**
   * Marks the messages read in the cache, once the server's own count says so. Returns how many there were.
   */
  applyFolderReadToCache(accountId: string, folderId: string): number {
    const emailIds = selectUnreadBelowWatermark<{ id: string }>(store, accountId, folderId, 'e.id').map(
      ({ id }) => id,
    )
    if (emailIds.length === 0) return 0
    const ids = JSON.stringify(emailIds)
    store.run('UPDATE emails SET unread = 0 WHERE id IN (SELECT value FROM json_each(?))', ids)
    const places = store.all<{ account_id: string; folder_id: string }>(
      `SELECT DISTINCT account_id, folder_id FROM email_folders WHERE email_id IN (SELECT value FROM json_each(?))`,
      ids,
    )
    for (const { account_id, folder_id } of places) {
      _invalidateBaseCounts(store, account_id, folder_id)
    }
    return emailIds.length
  },

  /** Returns by how much the waiting changes will change the server's count of each folder. */
  pendingUnreadDeltaByFolder(accountId: string): readonly Readonly<{ folderId: string; delta: number }>[] {
    const isWaiting = store.get(
      `SELECT 1 FROM op_queue WHERE account_id = ? AND status IN (${OVERLAY_PENDING_STATUSES}) LIMIT 1`,
      accountId || null,
    )
    if (!isWaiting) return []
    return store
      .all<{ folder_id: string; d: number }>(PENDING_UNREAD_DELTA_SQL, { account: accountId })
      .map(({ folder_id, d }) => ({ folderId: folder_id, delta: d }))
  },

  /** Returns how many of the messages each folder has stored as unread, in the folders of all accounts. */
  rawUnreadMembership: (
    target: RawUnreadTarget,
  ): RawUnread<Readonly<{ accountId: string; folderId: string; unread: number }>> =>
    _rawUnreadMembershipSync(store, target),

  opQueueStatuses(opIds: readonly string[]): readonly Readonly<{ id: string; status: string }>[] {
    if (opIds.length === 0) return []
    return store.all<{ id: string; status: string }>(
      'SELECT id, status FROM op_queue WHERE id IN (SELECT value FROM json_each(?))',
      JSON.stringify(opIds),
    )
  },

  /** Returns the oldest message of each folder. Ignores messages without a date, which are stored at 0. */
  listFoldersWithOldestEmail: () =>
    store.all<{ accountId: string; folderId: string; oldestMs: number }>(`
        SELECT account_id AS accountId, folder_id AS folderId, min(date_ts) AS oldestMs FROM email_folders
        WHERE date_ts <> 0 GROUP BY account_id, folder_id`),

  /** Lists the messages of a folder in a period. Its end is exclusive. */
  getFolderEmailIdsBetween: (
    accountId: string,
    folderId: string,
    startMs: number,
    endMs: number,
  ): readonly string[] =>
    store
      .all<{ email_id: string }>(
        `SELECT email_id FROM email_folders WHERE account_id = ? AND folder_id = ? AND date_ts >= ? AND date_ts < ?`,
        accountId || null,
        folderId || null,
        startMs,
        endMs,
      )
      .map(row => row.email_id),
})

const selectUnreadBelowWatermark = <Row>(
  store: StoreContext,
  account: string,
  folder: string,
  columns: string,
): readonly Row[] => {
  const watermark = _folderReadWatermark(store, account, folder)
  if (watermark === null) return []
  return store.all<Row>(
    `SELECT ${columns} FROM email_folders ef CROSS JOIN emails e ON e.id = ef.email_id WHERE ${FOLDER_READ_COVERED_SQL}`,
    { account, folder, floor: _unreadFloor(store, account, folder), watermark },
  )
}

/** Adds the conversation's messages that the account has. */
const expandToThreadMembers = (
  store: StoreContext,
  { accountId, emailIds, threadId }: RawUnreadTarget,
): readonly string[] => {
  const members = threadId
    ? store.all<{ id: string }>(
        `SELECT e.id FROM emails e WHERE e.thread_id = :thread AND ${HELD_BY_ACCOUNT}`,
        {
          thread: threadId,
          account: accountId,
        },
      )
    : []
  const named = emailIds.filter(id => typeof id === 'string' && id !== '')
  return [...new Set([...named, ...members.map(({ id }) => id)])]
}

const PLACES_SQL = `
  FROM email_folders ef CROSS JOIN emails e ON e.id = ef.email_id WHERE ef.email_id IN (SELECT value FROM json_each(?))`

/** Synchronous, as is `_rawUnreadByEmailSync`: both may run inside the transaction of an undo. */
export const _rawUnreadMembershipSync = (
  store: StoreContext,
  target: RawUnreadTarget,
): RawUnread<Readonly<{ accountId: string; folderId: string; unread: number }>> => {
  const emailIds = expandToThreadMembers(store, target)
  const rows = store.all<{ accountId: string; folderId: string; unread: number }>(
    `SELECT ef.account_id AS accountId, ef.folder_id AS folderId, sum(e.unread) AS unread ${PLACES_SQL}
    GROUP BY ef.account_id, ef.folder_id`,
    JSON.stringify(emailIds),
  )
  return { emailIds, rows }
}

export const _rawUnreadByEmailSync = (
  store: StoreContext,
  target: RawUnreadTarget,
): RawUnread<UnreadChange> => {
  const emailIds = expandToThreadMembers(store, target)
  const rows = store.all<UnreadChange>(
    `SELECT ef.email_id AS emailId, ef.account_id AS accountId, ef.folder_id AS folderId, e.unread ${PLACES_SQL}`,
    JSON.stringify(emailIds),
  )
  return { emailIds, rows }
}
