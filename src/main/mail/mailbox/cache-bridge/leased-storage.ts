import type { SqliteStorageProxy } from '../../database/store-proxies.ts'
import { assertLease } from '../../sync/write-guards.ts'
import { captureAccountCacheLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'

/**
 * Returns a function that gives the storage for one write. It throws once the account has been removed or the mailbox
 * closed. Null without a database.
 */
export const leaseStorage = (
  mailbox: MailboxContext,
  accountId: string,
): (() => SqliteStorageProxy) | null => {
  const { storage } = mailbox
  if (!storage) return null
  const lease = captureAccountCacheLease(mailbox, accountId)
  return () => {
    assertLease(lease)
    return storage
  }
}
