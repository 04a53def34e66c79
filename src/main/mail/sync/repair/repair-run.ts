// What the two reconcilers share: their collaborators, and one comparison of a folder with its server.

import type { EmailApiService } from '#main/mail-api/email-api-service.ts'
import type { Log, LogFacts } from '#shared/types/log.ts'
import type { SqliteStorageProxy } from '../../database/store-proxies.ts'
import type { SyncManager } from '../sync-manager.ts'
import type { AccountLease, FolderRef } from '../sync-types.ts'

export type RepairCollaborators = Readonly<{
  storage: SqliteStorageProxy
  emailApi: Pick<EmailApiService, 'listEmails' | 'confirmAbsentFromFolder'>
  syncManager: SyncManager
  logger: Log
}>

/** One comparison. It also serves as the dependencies of the steps in `cache-repair.ts`. */
export type RepairRun = Omit<RepairCollaborators, 'logger'> &
  FolderRef &
  Readonly<{
    log: Log
    logTag: string
    isCurrent: AccountLease
    /** True for a narrow range: a server dates a draft by its own last save, which may lie outside. */
    sparesDrafts?: boolean
    /** Counts what the run has changed. `errors` counts the messages that could not be written. */
    counts: { added: number; patched: number; deleted: number; errors: number }
  }>

/** Returns a lease that ends with the account, and with the mailbox. */
export const captureRepairLease = (syncManager: SyncManager, accountId: string): AccountLease => {
  const isSameAccount = syncManager.captureAccountLease(accountId)
  return () => isSameAccount() && !syncManager.context.closing.signal.aborted
}

export const startRepairRun = (
  { storage, emailApi, syncManager, logger }: RepairCollaborators,
  { accountId, folderId }: FolderRef,
  logTag: string,
): RepairRun => ({
  storage,
  emailApi,
  syncManager,
  accountId,
  folderId,
  log: logger,
  logTag,
  isCurrent: captureRepairLease(syncManager, accountId),
  counts: { added: 0, patched: 0, deleted: 0, errors: 0 },
})

/** Names the folder in log lines. */
export const describeFolder = ({ accountId, folderId }: FolderRef): LogFacts => ({ accountId, folderId })
