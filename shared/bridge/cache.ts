import { plainOperation } from './table.ts'

/** What this device keeps of the signed-in user's mailboxes. */
export const cacheTable = {
  /** In bytes. */
  getLocalSize: plainOperation<[], number>(),
  /**
   * Deletes it, and fetches it anew. Answers whether it is gone: it stays while it holds what no server has yet. The
   * windows then hear `mail.onAccountsChanged`.
   */
  clearLocal: plainOperation<[], boolean>(),
} as const
