// Measures how much mail the cache holds.

import { statSync } from 'node:fs'
import { OFFLINE_STORAGE_CONFIG } from '../core/storage-config.ts'
import type { StoreContext } from '../core/store-context.ts'

export type StorageEstimate = Readonly<{ used: number; quota: number; emailCount: number }>

export type DetailedStorageStats = Readonly<{
  total: number
  withBody: number
  /** Size of the database file in bytes. */
  estimatedSize: number
  accounts: readonly Readonly<{
    accountId: string
    email: string
    provider: string
    count: number
    withBody: number
    size: number
    oldestDate: string | null
    newestDate: string | null
  }>[]
}>

const fileSize = (path: string): number => {
  try {
    return statSync(path).size
  } catch {
    return 0
  }
}

const emailCounts = (store: StoreContext) => {
  const row = store.get<{ total: number; withBody: number }>(
    'SELECT count(*) AS total, total(has_full_body) AS withBody FROM emails',
  )
  return { total: row?.total ?? 0, withBody: row?.withBody ?? 0 }
}

export const storageStats = (store: StoreContext) => ({
  getStorageEstimate(): StorageEstimate {
    return {
      used: fileSize(store.databasePath),
      quota: OFFLINE_STORAGE_CONFIG.maxStorageBytes,
      emailCount: emailCounts(store).total,
    }
  },

  getDetailedStorageStats(): DetailedStorageStats {
    const accounts = store.all<DetailedStorageStats['accounts'][number]>(`
        SELECT account_id AS accountId, coalesce(a.email, '') AS email, coalesce(a.platform, 'gmail') AS provider,
          count(*) AS count, sum(has_full_body) AS withBody, 0 AS size, min(date) AS oldestDate, max(date) AS newestDate
        FROM emails LEFT JOIN accounts a ON a.id = account_id GROUP BY account_id`)
    return {
      ...emailCounts(store),
      estimatedSize: fileSize(store.databasePath),
      accounts,
    }
  },

  /** Lists the folders of each account's mail, for diagnosis. */
  debugGetFolderIds(): Readonly<Record<string, readonly string[]>> {
    const places = store.all<{ account_id: string; folder_id: string }>(
      'SELECT DISTINCT account_id, folder_id FROM email_folders',
    )
    const byAccount = Map.groupBy(places, ({ account_id }) => account_id || 'unknown')
    return Object.fromEntries(
      [...byAccount].map(([accountId, rows]) => [accountId, rows.map(row => row.folder_id || 'unknown')]),
    )
  },
})
