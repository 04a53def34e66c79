// Writes snapshots: pages of a folder as its server lists it. Writing one never takes mail out of a folder; what it
// proves stale is removed in a step of its own.

import { isRecent } from '#main/foundation/clock.ts'
import { identityInFolder } from '#main/mail-api/direct/message-ref.ts'
import type { ParsedEmail } from '#main/mail-api/wire/message.ts'
import { GROUP_FOLDER_PREFIX, isGroupFolderId } from '#shared/mail/folder-ids.ts'
import { shouldPreserveLocalImapRow } from '#shared/mail/local-imap-rows.ts'
import { isClientTempEmailId } from '#shared/mail/message-ids.ts'
import { RECONCILE_FRESH_CACHE_GRACE_MS } from '../tuning.ts'
import { computeEmailFolders } from './cache/email-folders.ts'
import { confirmAbsentBeforeUnmap } from './cache-repair.ts'
import { _hardDeleteEmail, callHook, warnOfFailure } from './hard-delete.ts'
import { resolveFolderId } from './outlook/folder-keys.ts'
import { findAccount } from './sync-accounts.ts'
import { _emit, _log, logOf } from './sync-events.ts'
import type { AccountLease, FolderRef, SyncContext } from './sync-types.ts'
import { _isStorageValid, assertLease } from './write-guards.ts'

/**
 * Adds the cached folders to each message, because the database takes a list of folders as complete. An Outlook draft
 * keeps its id when it is sent: once its server lists it in Sent, it has left Drafts.
 */
export const _buildSnapshotItems = async (
  sync: SyncContext,
  accountId: string,
  emails: readonly ParsedEmail[],
) => {
  const emailIds = emails.map(({ id }) => id)
  const cachedFolders = await sync.storage.getFoldersForEmails(accountId, emailIds)
  const sentId = resolveFolderId(sync, accountId, 'sentitems')
  const draftsId = resolveFolderId(sync, accountId, 'drafts')
  return emails.map(email => {
    const ownFolders = computeEmailFolders(email)
    const cached = cachedFolders.get(email.id) ?? []
    const isSentDraft =
      ownFolders.includes(sentId) && !ownFolders.includes(draftsId) && cached.includes(draftsId)
    const kept = isSentDraft ? cached.filter(id => id !== draftsId) : cached
    return { email, folders: [...new Set([...ownFolders, ...kept])], isSentDraft }
  })
}

/**
 * Makes the list of Drafts be read again after a snapshot has shown that drafts were sent: the change feed finds
 * nothing left to report. Must be called after the write.
 */
export const announceSentDrafts = (
  sync: SyncContext,
  accountId: string,
  items: Awaited<ReturnType<typeof _buildSnapshotItems>>,
): void => {
  if (!items.some(({ isSentDraft }) => isSentDraft)) return
  _emit(sync, 'topNPageWritten', { accountId, folderId: resolveFolderId(sync, accountId, 'drafts') })
}

/**
 * Takes mail out of the folder that is newer than the snapshot's oldest message and missing from it; with
 * `eligibleIds`, only mail among those. Returns how many messages left.
 */
export const _unmapStaleFolderRows = async (
  sync: SyncContext,
  accountId: string,
  folderId: string,
  serverIds: ReadonlySet<string>,
  oldestSnapshotMs: number,
  eligibleIds?: ReadonlySet<string>,
): Promise<number> => {
  const lease = sync.cache.captureAccountLease(accountId)
  assertLease(lease)
  if (!Number.isFinite(oldestSnapshotMs) || !_isStorageValid(sync)) return 0

  const rows = await sync.storage.getFolderEmailIdsAfter(accountId, folderId, oldestSnapshotMs)
  const missingRows = rows.filter(
    ({ emailId, cachedAt }) =>
      emailId && !serverIds.has(emailId) && (eligibleIds?.has(emailId) ?? true) && !isFresh(sync, cachedAt),
  )
  const missingIds = missingRows.map(({ emailId }) => emailId)
  const movedIn = new Set(
    missingIds.length > 0 ? await sync.storage.listEmailsJustMovedIn(accountId, folderId, missingIds) : [],
  )
  const candidates: string[] = []
  for (const emailId of missingIds.filter(id => !movedIn.has(id))) {
    if (await isUnknownToServer(sync, accountId, emailId)) continue
    if (!(await isBelowSnapshot(sync, emailId, oldestSnapshotMs))) candidates.push(emailId)
  }
  const { absent } = await confirmAbsentBeforeUnmap(candidates, accountId, folderId, {
    emailApi: sync.emailApi,
    log: logOf(sync),
    logTag: 'reconcile',
  })
  let droppedCount = 0
  for (const emailId of absent) {
    if (await removeFromFolder(sync, { accountId, folderId }, emailId, lease)) droppedCount++
  }
  if (droppedCount > 0) {
    _log(sync, 'info', 'reconcile dropped spurious folder mappings', {
      accountId,
      folderId,
      count: droppedCount,
    })
  }
  return droppedCount
}

/**
 * Removes the rows from before a new UIDVALIDITY. That gives every message of an IMAP folder a new id, so the old rows
 * are twins that nobody can open.
 */
export const removeOutdatedImapRows = async (
  sync: SyncContext,
  folder: FolderRef,
  uidValidity: number,
): Promise<void> => {
  const { accountId, folderId } = folder
  const lease = sync.cache.captureAccountLease(accountId)
  const rows = await sync.storage.getFolderEmailIdsAfter(accountId, folderId, Number.MIN_SAFE_INTEGER)
  for (const { emailId } of rows) {
    const identity = identityInFolder(accountId, folderId, emailId)
    if (!identity || identity.validity === uidValidity) continue
    if (!(await isUnknownToServer(sync, accountId, emailId)))
      await removeFromFolder(sync, folder, emailId, lease)
  }
}

/** Returns an empty text for a folder that is no group's, and while the group is not loaded. */
export const _resolveGroupDisplayName = (sync: SyncContext, accountId: string, folderId: string): string => {
  if (!isGroupFolderId(folderId)) return ''
  const groupId = folderId.slice(GROUP_FOLDER_PREFIX.length)
  const account = findAccount(sync, accountId)
  const displayName = account?.groups?.find(({ id }) => id === groupId)?.displayName
  if (displayName) return displayName
  _log(
    sync,
    'warn',
    `group display_name unresolved account_id:${accountId} group_id:${groupId} account_loaded:${Boolean(account)} groups:${account?.groups?.length ?? 0} — the request omits the group display name, so its rows come with an empty To column`,
  )
  return ''
}

/** Whether the change feed may have written the message after the snapshot was taken. */
const isFresh = (sync: SyncContext, cachedAt: string | null): boolean =>
  isRecent(Date.parse(cachedAt ?? ''), sync.now(), RECONCILE_FRESH_CACHE_GRACE_MS)

const isUnknownToServer = async (
  { storage }: SyncContext,
  accountId: string,
  emailId: string,
): Promise<boolean> =>
  isClientTempEmailId(emailId) ||
  (await storage.getPendingDraft(emailId)) !== null ||
  shouldPreserveLocalImapRow(storage, accountId, emailId)

/**
 * Whether the message belongs below the snapshot. Mail that has come back from a snooze sorts at the time of its
 * return, but its server lists it by its own date.
 */
const isBelowSnapshot = async (
  sync: SyncContext,
  emailId: string,
  oldestSnapshotMs: number,
): Promise<boolean> => Date.parse((await sync.storage.getEmail(emailId))?.date ?? '') <= oldestSnapshotMs

const removeFromFolder = async (
  sync: SyncContext,
  folder: FolderRef,
  emailId: string,
  lease: AccountLease,
): Promise<boolean> => {
  const { accountId, folderId } = folder
  const isLastFolder = await sync.storage.isLastFolderOfEmail(emailId, accountId, folderId)
  assertLease(lease)
  // The row goes together with its last folder, as in `unmapAndMaybeDelete`. What the deletion spares leaves the folder
  // below.
  if (isLastFolder)
    await _hardDeleteEmail(sync, emailId, accountId, folderId).catch(error =>
      warnOfFailure(sync, `unmap-to-zero hard delete threw email_id:${emailId}`, error),
    )
  assertLease(lease)
  const isUnmapped = await sync.storage.removeEmailFromFolder(emailId, accountId, folderId)
  if (isUnmapped && !isLastFolder) await deleteOrAnnounce(sync, folder, emailId, lease)
  return isUnmapped || isLastFolder
}

const deleteOrAnnounce = async (
  sync: SyncContext,
  { accountId, folderId }: FolderRef,
  emailId: string,
  lease: AccountLease,
): Promise<void> => {
  const warn = (what: string) => (error: unknown) =>
    warnOfFailure(sync, `${what} threw email_id:${emailId}`, error)
  const remainingFolders = await sync.storage.getFoldersForEmail(emailId).catch(warn('folder-count probe'))
  assertLease(lease)
  if (!remainingFolders) return
  if (remainingFolders.length === 0) {
    await _hardDeleteEmail(sync, emailId, accountId, folderId).catch(warn('unmap-to-zero hard delete'))
    return
  }
  callHook(sync, `onEmailUnmappedNotify threw email_id:${emailId} folder_id:${folderId}`, () =>
    sync.hooks.onEmailUnmappedNotify?.(emailId, accountId, folderId),
  )
}
