// Reads the mailbox for other features. What comes from the cache is empty while no mailbox is open.

import { findFolderById, findFolderByKey } from '#shared/mail/folder-tree.ts'
import { FOLDER_KEYS } from '#shared/mail/folders.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { FolderStats, FolderStatsQuery } from '#shared/types/reading.ts'
import type { SqliteStorageProxy } from '../../database/store-proxies.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { listKnownAccounts } from './lookups.ts'

/**
 * Without an `accountId` all registered accounts are read.
 */
export type RecentUnreadQuery = Readonly<{ limit?: number; accountId?: string; folderId?: string }>

/**
 * Takes its options from the storage method, so they follow its signature.
 */
export type LocalSearch = NonNullable<Parameters<SqliteStorageProxy['searchEmails']>[1]> &
  Readonly<{ query: string }>

export type CorpusScope = Parameters<SqliteStorageProxy['listCorpusForSweep']>[1]

const RECENT_UNREAD_LIMIT = 10

/**
 * Counts a folder, or with a folder key all folders of that kind. `unread` is the server's last count, `flagged` that
 * of the cache.
 */
export const getFolderStats = async (
  mailbox: MailboxContext,
  { accountId, folderId }: FolderStatsQuery,
): Promise<FolderStats> => {
  // With an account, `folderId` is the id of one folder. Without one, it is read as a folder key.
  if (accountId) return readFolderStats(mailbox, accountId, folderId)
  // `find` turns the plain string into a typed key. A string that is no key leaves it undefined,
  // and both counts are then 0.
  const key = FOLDER_KEYS.find(key => key === folderId)
  const stats = await Promise.all(
    listKnownAccounts(mailbox).flatMap(account => {
      // An account without such a folder adds nothing. Two inboxes with 3 and 4 unread messages
      // give 7.
      const folder = key && findFolderByKey(account, key)
      return folder ? [readFolderStats(mailbox, account.id, folder.id)] : []
    }),
  )
  return {
    unread: stats.reduce((sum, { unread }) => sum + unread, 0),
    flagged: stats.reduce((sum, { flagged }) => sum + flagged, 0),
  }
}

/** Lists the newest mail first, of registered accounts only. */
export const listRecentUnread = async (
  { accounts, storage }: MailboxContext,
  { limit = RECENT_UNREAD_LIMIT, accountId, folderId }: RecentUnreadQuery = {},
): Promise<readonly EmailRow[]> => {
  // Going through the registry drops accounts whose rows are still stored, and also an `accountId`
  // that is not registered.
  const accountIds = [...accounts.keys()].filter(id => !accountId || id === accountId)
  return (await storage?.listRecentUnread(accountIds, folderId || null, limit)) ?? []
}

/**
 * Passes `limit` on as `maxResults`, the name that the cache search expects.
 */
export const searchLocal = async (
  { cache }: MailboxContext,
  { query, limit, ...options }: LocalSearch,
): Promise<readonly EmailRow[]> => (await cache?.searchEmails(query, { ...options, maxResults: limit })) ?? []

/**
 * `sinceMs` is in epoch milliseconds. The storage wraps each row in an object, and only its
 * `email` is handed on.
 */
export const listRecentLocal = async (
  { storage }: MailboxContext,
  limit: number,
  sinceMs: number,
): Promise<readonly EmailRow[]> =>
  (await storage?.listRecentEmails({ limit, sinceMs }))?.map(({ email }) => email) ?? []

export const listCorpusForSweep = async ({ storage }: MailboxContext, limit: number, scope?: CorpusScope) =>
  (await storage?.listCorpusForSweep(limit, scope)) ?? []

/**
 * The unread count comes from the folder tree in the registry and needs no storage. The flagged
 * count is 0 while none is open. An unknown account or folder counts 0 unread.
 */
const readFolderStats = async (
  { accounts, storage }: MailboxContext,
  accountId: string,
  folderId: string,
): Promise<FolderStats> => ({
  unread: findFolderById(accounts.get(accountId), folderId)?.unreadCount ?? 0,
  flagged: (await storage?.countFlaggedInFolder(accountId, folderId)) ?? 0,
})
