export const OFFLINE_STORAGE_CONFIG = {
  dbFileName: 'offline-mail.db',
  /** Only reported, not enforced. */
  maxStorageBytes: 500 * 1024 * 1024,
} as const
