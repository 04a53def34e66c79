import { plainOperation } from './table.ts'

/** What this device has cached of the signed-in user's mail. */
export const cacheTable = {
  /** Returns the size in bytes. */
  getLocalSize: plainOperation<[], number>(),
  /**
   * Deletes the cache and fetches the mail again. Returns whether it was deleted: it is kept while it
   * contains changes that no server has yet. The windows then get `mail.onAccountsChanged`.
   */
  clearLocal: plainOperation<[], boolean>(),
} as const
