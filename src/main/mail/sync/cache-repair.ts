// Brings a cached message in line with its server. The reconcilers use these steps outside any sync run, so each takes
// only what it needs.

import type { EmailApiService } from '#main/mail-api/email-api-service.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { filledText } from '#shared/read-fields.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { Log } from '#shared/types/log.ts'
import type { SqliteStorageProxy } from '../database/store-proxies.ts'
import { _hardDeleteEmail, notifyUnmappedFromFolder } from './hard-delete.ts'
import { logOf } from './sync-events.ts'
import type { AccountLease, SyncContext } from './sync-types.ts'

type Logging<Level extends keyof Log> = Readonly<{
  log: Pick<Log, Level>
  /** Begins every log line. */
  logTag: string
}>

export type DiffDeps = Logging<'debug' | 'info'> & Readonly<{ storage: SqliteStorageProxy }>

export type UnmapDeps = Logging<'info'> &
  Readonly<{
    storage: SqliteStorageProxy
    syncManager: Readonly<{
      hardDeleteEmail(emailId: string, accountId: string, lastFolderId: string): Promise<void>
      notifyUnmappedFromFolder(emailId: string, accountId: string, folderId: string): void
    }>
    isCurrent?: AccountLease
  }>

export type AbsentCheckDeps = Logging<'info' | 'warn'> &
  Readonly<{ emailApi: Pick<EmailApiService, 'confirmAbsentFromFolder'> }>

type ComparedEmail = Readonly<
  Partial<Pick<EmailRow, 'unread' | 'isStarred' | 'providerCategory' | 'unifiedCategory'>>
>

const COMPARED_FIELDS = ['unread', 'is_starred', 'provider_category', 'unified_category'] as const

/**
 * Patches the cached flags and categories that differ from the server's. Returns whether any did. A server that names
 * no category never clears a cached one.
 */
export const diffAndPatchReconcilable = async (
  cachedEmail: ComparedEmail,
  serverEmail: ComparedEmail & Readonly<{ id: string }>,
  accountId: string,
  { storage, log, logTag }: DiffDeps,
): Promise<boolean> => {
  const cached = extractReconcilableFields(cachedEmail)
  const server = extractReconcilableFields(serverEmail)
  const fields = COMPARED_FIELDS.filter(field => server[field] !== null && server[field] !== cached[field])
  if (fields.length === 0) return false

  const which = { emailId: serverEmail.id, accountId }
  const drift = fields.map(field => `${field}:${cached[field]}→${server[field]}`)
  log.debug(`${logTag} diff found`, { ...which, drift: `[${drift.join(' ')}]` })
  log.info(`${logTag} diff patched`, { ...which, applied: `[${fields.join(',')}]` })
  await storage.patchEmail(serverEmail.id, Object.fromEntries(fields.map(field => [field, server[field]])))
  return true
}

/** Takes the message out of the folder, and deletes it when that was its last one. Returns whether it lay there. */
export const unmapAndMaybeDelete = async (
  emailId: string,
  folderId: string,
  accountId: string,
  { storage, syncManager, log, logTag, isCurrent = () => true }: UnmapDeps,
): Promise<boolean> => {
  if (!isCurrent()) return false
  const isLastFolder = await storage.isLastFolderOfEmail(emailId, accountId, folderId)
  if (!isCurrent()) return false
  if (!isLastFolder) {
    if (!(await storage.removeEmailFromFolderReturning(emailId, accountId, folderId))) return false
    // Another run may have taken the message out of its other folders meanwhile.
    const remainingFolders = await storage.getFoldersForEmail(emailId)
    if (!isCurrent()) return false
    if (remainingFolders.length > 0) {
      syncManager.notifyUnmappedFromFolder(emailId, accountId, folderId)
      return true
    }
  }
  // The row goes together with its last folder: no comparison finds a row that a dying thread has left without one.
  await syncManager.hardDeleteEmail(emailId, accountId, folderId)
  // The deletion spares a draft whose save is queued, and such a draft still leaves the folder.
  if (isLastFolder && isCurrent()) await storage.removeEmailFromFolderReturning(emailId, accountId, folderId)
  log.info(`${logTag} hard delete`, { emailId, accountId, folderId, reason: 'no_remaining_folder' })
  return true
}

/** What the sync engine's own runs need to remove mail from a folder. */
export const createUnmapDeps = (sync: SyncContext, lease: AccountLease): UnmapDeps => ({
  storage: sync.storage,
  syncManager: {
    hardDeleteEmail: (...deleted) => _hardDeleteEmail(sync, ...deleted),
    notifyUnmappedFromFolder: (...unmapped) => notifyUnmappedFromFolder(sync, ...unmapped),
  },
  log: logOf(sync),
  logTag: 'changes-deleted',
  isCurrent: lease,
})

/**
 * Asks an IMAP server which messages have left the folder, because a listing may lack mail that the folder holds.
 * Without an answer, none counts as absent.
 */
export const confirmAbsentBeforeUnmap = async (
  emailIds: readonly string[],
  accountId: string,
  folderId: string,
  { emailApi, log, logTag }: AbsentCheckDeps,
): Promise<Readonly<{ absent: readonly string[]; failed: boolean }>> => {
  if (emailIds.length === 0 || !isImapAccountId(accountId)) return { absent: emailIds, failed: false }
  const asked = { accountId, folderId, candidates: emailIds.length }
  try {
    const confirmed = new Set(await emailApi.confirmAbsentFromFolder(accountId, folderId, emailIds))
    const absent = emailIds.filter(emailId => confirmed.has(emailId))
    const keptCount = emailIds.length - absent.length
    if (keptCount > 0) log.info(`${logTag} unmap verify kept`, { ...asked, kept: keptCount })
    return { absent, failed: false }
  } catch (error) {
    log.warn(`${logTag} unmap verify failed`, { ...asked, reason: error })
    return { absent: [], failed: true }
  }
}

/** What of a message is compared between the cache and its server. */
const extractReconcilableFields = (message: ComparedEmail) => ({
  unread: Number(Boolean(message.unread)),
  is_starred: Number(Boolean(message.isStarred)),
  provider_category: filledText(message.providerCategory) ?? null,
  unified_category: filledText(message.unifiedCategory) ?? null,
})
