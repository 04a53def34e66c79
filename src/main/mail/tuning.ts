// How much the mail services fetch, keep and wait for.

/** Settings of the sync engine. */
export const SYNC_CONFIG = {
  /** Days of mail that a first sync aims at. */
  defaultSyncDays: 30,
  /** Messages in the first fetch of a folder whose cache is empty; also the server's largest page. */
  headerBatchSize: 100,
  /** Smaller than for other providers: Outlook pages carry attachment data and grow large. */
  outlookBootstrapBatchSize: 50,
  outlookBootstrapTimeoutMs: 60_000,
  /** Sizes of the pages that refresh a warm folder, one request each. Anything further is left to the change feed. */
  refreshPageSizes: [20, 30, 30],
  batchDelayMs: 200,
  changesPageSize: 100,
  /** How long the change feed may lag: within this time it may lack a change and still report the one before it. */
  feedLagMs: 5000,
  /** Pages read of one folder in one run; the next run goes on from the saved page token. */
  outlookDeltaMaxPagesPerFolder: 50,
  outlookDeltaConcurrentFoldersPerAccount: 1,
  /** Folders that a tick has not reached by then wait for a later one. */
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

/** Settings of the message cache. */
export const DEFAULT_CONFIG = { bodyLruSize: 100, listRefreshInterval: 30_000 } as const

/** Size of all attachments that are kept on the disk; the oldest are deleted first. */
export const MAX_TOTAL_BYTES = 1_073_741_824

/** Version of the signature cache's file. A file of another version is ignored. */
export const CACHE_VERSION = 1
export const CACHE_FILENAME = 'signatures-cache.json'
