// Tells whether a folder's list should ask its server again, and whether the server has more of it.

import { isRecent } from '#main/foundation/clock.ts'
import { DEFAULT_CONFIG } from '../../tuning.ts'
import { type CacheContext, type ListRuntime, toListKey } from './cache-context.ts'

const IDLE: ListRuntime = { isLoading: false, loadMoreFailures: 0, lastFailureAt: 0 }
const MAX_LOAD_MORE_BACKOFF_MS = 60_000

export const listLoading = ({ storage, leases, listRuntime, now }: CacheContext) => {
  const readRuntime = (accountId: string, folderId: string): ListRuntime =>
    listRuntime.get(toListKey(accountId, folderId)) ?? IDLE

  return {
    /** Notes that a list is loading, or how loading more of it has failed. */
    updateListRuntime(accountId: string, folderId: string, change: Partial<ListRuntime>): void {
      listRuntime.set(toListKey(accountId, folderId), { ...readRuntime(accountId, folderId), ...change })
    },

    async needsRefresh(
      accountId: string,
      folderId: string,
      maxAgeMs: number = DEFAULT_CONFIG.listRefreshInterval,
    ): Promise<boolean> {
      if (readRuntime(accountId, folderId).isLoading) return false
      const fetchedAt = (await storage.getFolderCursor(accountId, folderId))?.lastFetchedAt
      return !fetchedAt || !isRecent(Date.parse(fetchedAt), now(), maxAgeMs)
    },

    shouldSkipLoadMore(accountId: string, folderId: string): boolean {
      const { loadMoreFailures, lastFailureAt } = readRuntime(accountId, folderId)
      const backoffMs = Math.min(2 ** loadMoreFailures * 1000, MAX_LOAD_MORE_BACKOFF_MS)
      return loadMoreFailures > 0 && isRecent(lastFailureAt, now(), backoffMs)
    },

    async setHasMore(accountId: string, folderId: string, hasMore: boolean): Promise<void> {
      if (!leases.isAccountRemoved(accountId))
        await storage.saveFolderCursor(accountId, folderId, { hasMore })
    },

    // A list without a cursor has never been asked for, so it is taken to go on.

    getHasMore: async (accountId: string, folderId: string): Promise<boolean> =>
      (await storage.getFolderCursor(accountId, folderId))?.hasMore ?? true,

    getUnreadHasMore: async (accountId: string, folderId: string): Promise<boolean> =>
      (await storage.getUnreadFolderCursor(accountId, folderId))?.hasMore ?? true,

    getFlaggedHasMore: async (accountId: string, folderId: string): Promise<boolean> =>
      (await storage.getFlaggedFolderCursor(accountId, folderId))?.hasMore ?? true,
  }
}
