// The accounts in the cache, their statistics, and the removal of an account with its mail.

import { getLogger } from '#main/foundation/logger.ts'
import { recordOf } from '#shared/outside-values.ts'
import type { Account } from '#shared/types/account.ts'
import { type CacheContext, toListKey } from './cache-context.ts'

const hasFolderTree = ({ folders }: Readonly<{ folders?: unknown }>): boolean => {
  const { primary, more } = recordOf(folders)
  return Array.isArray(primary) || Array.isArray(more)
}

export const accountData = ({
  storage,
  leases,
  bodies,
  recentDeletions,
  listRuntime,
  unfinishedRemovals,
}: CacheContext) => ({
  ...leases,

  setAccountsMetaWithPersist: (accounts: readonly Account[]): Promise<void> => storage.setAccounts(accounts),

  /** Returns null unless every account can be shown with its folders. */
  async getAccountsMetaWithFallback() {
    const accounts = await storage.getAccounts()
    return accounts.length > 0 && accounts.every(hasFolderTree) ? accounts : null
  },

  async removeAccountData(accountId: string): Promise<void> {
    if (!accountId) return
    leases.invalidateAccount(accountId)
    // All remembered bodies are forgotten, because they are stored without their account.
    bodies.clear()
    for (const key of listRuntime.keys())
      if (key.startsWith(toListKey(accountId, ''))) listRuntime.delete(key)
    unfinishedRemovals.add(accountId)
    try {
      // The mail is deleted in pieces: behind a large account all reads would wait for seconds. What the user adds
      // again meanwhile stays.
      while (leases.isAccountRemoved(accountId) && (await storage.deletePartOfAccount(accountId)));
      if (leases.isAccountRemoved(accountId)) await storage.deleteAccount(accountId)
    } finally {
      unfinishedRemovals.delete(accountId)
    }
  },

  async getStats() {
    const count = await storage.countEmails()
    const { withBody, estimatedSize, accounts } = await storage.getDetailedStorageStats().catch(error => {
      getLogger('main').warn('[EmailCache] detailed statistics failed', { reason: error })
      return { withBody: 0, estimatedSize: 0, accounts: [] }
    })
    return {
      cachedEmails: count,
      emailsWithBody: withBody,
      metadataEntries: count,
      totalLists: accounts.length,
      totalListEmails: count,
      memoryEstimate: `~${Math.round(estimatedSize / 1024)} KB on disk`,
      loadingLists: [...listRuntime.values()].filter(({ isLoading }) => isLoading).length,
    }
  },

  /** Must be called before the database closes. That keeps its mail, and removed accounts stay removed. */
  clear(): void {
    // The database closes after this, but before any further piece of an unfinished removal.
    for (const accountId of unfinishedRemovals)
      if (leases.isAccountRemoved(accountId))
        storage
          .deleteAccount(accountId)
          .catch(error => getLogger('main').warn('[EmailCache] removal cut short', { reason: error }))
    bodies.clear()
    recentDeletions.clear()
    listRuntime.clear()
  },
})
