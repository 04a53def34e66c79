// How much the mail services fetch, keep and wait for.

/** Of the sync engine. */
export const SYNC_CONFIG = {
  /** A first sync aims at the mail of these days. */
  defaultSyncDays: 30,
  /** First fetch of a folder whose cache is empty; also the server's largest page. */
  headerBatchSize: 100,
  /** Outlook pages carry attachment data and grow large. */
  outlookBootstrapBatchSize: 50,
  outlookBootstrapTimeoutMs: 60_000,
  /** One request each while a warm folder is refreshed; anything further is left to the change feed. */
  refreshPageSizes: [20, 30, 30],
  batchDelayMs: 200,
  changesPageSize: 100,
  /** For so long the feed may not know of a change yet, and still tell the one before it. */
  feedLagMs: 5000,
  /** Pages of one folder in one run; the next run goes on from the saved page token. */
  outlookDeltaMaxPagesPerFolder: 50,
  outlookDeltaConcurrentFoldersPerAccount: 1,
  /** Folders that were not reached by then wait for a later tick. */
  outlookDeltaTickDeadlineMs: 25_000,
  maxFullBodyBatchSize: 100,
  /** After a failed batch read of at most this many messages, they are read one by one. */
  maxIndividualReadFallback: 10,
  dataRefresh: {
    checkIntervalHours: 24,
    maxDataAgeDays: 7,
    refreshWindowDays: 30,
    minRefreshIntervalHours: 6,
    autoRefreshOnEnable: true,
  },
} as const

/** A message that was written this recently stays in its folder although the server's snapshot lacks it. */
export const RECONCILE_FRESH_CACHE_GRACE_MS = 15_000

/** Of the message cache. */
export const DEFAULT_CONFIG = { bodyLruSize: 100, listRefreshInterval: 30_000 } as const

/** Of the attachments on the disk; the oldest go first. */
export const MAX_TOTAL_BYTES = 1_073_741_824

/** Of the signature cache. A file of another version is ignored. */
export const CACHE_VERSION = 1
export const CACHE_FILENAME = 'signatures-cache.json'
