// Pulls folders because of what the user does: entering a folder, asking for a refresh, scrolling.

import { clearFolderIdRejection } from '#main/mail-api/gates/folder-id-gate.ts'
import type { AccountFolder, ViewportCounts } from '#shared/types/mail-lists.ts'
import type { SyncManager } from '../sync/sync-manager.ts'
import type { SyncResult } from '../sync/sync-types.ts'
import {
  _foreignFolderOwner,
  _reportForeignFolderId,
  _resolveCanonicalFolderId,
  findInboxToFallBackOn,
} from './folder-ids.ts'
import { findFolderIdByKey } from './folder-lookups.ts'
import { captureAccountCacheLease } from './leases.ts'
import type { MailboxContext } from './mailbox-context.ts'
import { _emitAccountEmails } from './window-events.ts'

/** A folder keeps one cursor for each of its three lists. */
const CURSORS = [
  { get: 'getFolderCursor', save: 'saveFolderCursor', logPrefix: '' },
  { get: 'getUnreadFolderCursor', save: 'saveUnreadFolderCursor', logPrefix: 'unread ' },
  { get: 'getFlaggedFolderCursor', save: 'saveFlaggedFolderCursor', logPrefix: 'flagged ' },
] as const

/** Tells the scheduler which folder is shown. It refreshes that at once, and then for as long as it is shown. */
export const setActiveFolder = (mailbox: MailboxContext, accountId: string, folderId: string): void => {
  if (!mailbox.scheduler) return
  const ownerAccountId = _foreignFolderOwner(mailbox, accountId, folderId)
  if (ownerAccountId)
    _reportForeignFolderId(mailbox, accountId, folderId, ownerAccountId, 'set_active_folder')
  const targetId = ownerAccountId ? findInboxToFallBackOn(mailbox, accountId, folderId) : folderId
  if (targetId === null) return
  void _rearmHasMoreOnFolderEnter(mailbox, accountId, targetId)
  mailbox.scheduler.setActiveFolder(accountId, targetId)
}

/**
 * Refreshes a folder for the user, also one that the server has refused. Fails with the pull's reason, so that the list
 * can show it.
 */
export const updateFolderManual = async (
  mailbox: MailboxContext,
  accountId: string,
  folderId: string,
): Promise<void> => {
  if (!mailbox.syncManager) return
  clearFolderIdRejection(accountId, folderId)
  clearFolderIdRejection(accountId, _resolveCanonicalFolderId(mailbox, accountId, folderId) ?? folderId)
  const result = await refreshNow(mailbox, mailbox.syncManager, { accountId, folderId })
  if (!result.ok) throw new Error(result.reason || 'updateFolder failed')
}

/** Pulls a folder at once, without waiting until something new has come, as the backend does for some inboxes. */
export const refreshNow = (
  { api }: MailboxContext,
  syncManager: SyncManager,
  { accountId, folderId }: AccountFolder,
): Promise<SyncResult> => {
  const wait = api.findWaitForNews(accountId, folderId)
  wait?.abort()
  return syncManager.updateFolder(accountId, folderId, { force: true, rerunAfterInFlight: wait !== null })
}

/** Compares the mail between two ISO times with the server's. */
export const reconcileViewport = async (
  mailbox: MailboxContext,
  accountId: string,
  folderId: string,
  fromDate: string,
  toDate: string,
): Promise<ViewportCounts> => {
  if (!mailbox.viewportReconciler) {
    mailbox.log.info('reconcileViewport skipped — reconciler not ready', { accountId, folderId })
    return { serverCount: 0, patched: 0, deleted: 0, errors: 0 }
  }
  const isCurrent = captureAccountCacheLease(mailbox, accountId)
  const run = await mailbox.viewportReconciler.runRange(accountId, folderId, fromDate, toDate)
  const { serverCount, patched, deleted, errors } = run
  if (patched + deleted > 0 && isCurrent()) _emitAccountEmails(mailbox, accountId, folderId)
  return { serverCount, patched, deleted, errors }
}

/** Reads the drafts that the assistant has written on the server. Never fails. */
export const refreshDraftsFolders = async (mailbox: MailboxContext): Promise<void> => {
  const { syncManager, log } = mailbox
  if (!syncManager) return
  for (const accountId of [...mailbox.accounts.keys()]) {
    if (mailbox.syncManager !== syncManager) return
    const draftsId = findFolderIdByKey(mailbox, accountId, 'drafts')
    if (!draftsId) continue
    try {
      const result = await syncManager.updateFolder(accountId, draftsId, { force: true })
      if (!result.ok) log.warn('refreshDrafts non-ok', { accountId, reason: result.reason || 'unknown' })
    } catch (error) {
      log.warn('refreshDrafts threw', { accountId, reason: error })
    }
  }
}

/**
 * Lets the lists of a folder ask for more again: "no more mail" may have become untrue since the last visit. A folder
 * that was never synced has no cursor to mend.
 */
const _rearmHasMoreOnFolderEnter = async (
  mailbox: MailboxContext,
  accountId: string,
  folderId: string,
): Promise<void> => {
  const { storage, log } = mailbox
  if (!storage?.isOpen) return
  const isCurrent = captureAccountCacheLease(mailbox, accountId)
  try {
    const canonicalId = _resolveCanonicalFolderId(mailbox, accountId, folderId) ?? folderId
    let hasRearmed = false
    for (const { get, save, logPrefix } of CURSORS) {
      const cursor = await storage[get](accountId, canonicalId)
      if (!isCurrent()) return
      if (cursor?.hasMore !== false) continue
      await storage[save](accountId, canonicalId, { hasMore: true })
      log.info(`${logPrefix}hasMore rearmed reason:folder_enter`, { accountId, folderId: canonicalId })
      hasRearmed = true
    }
    if (hasRearmed && isCurrent()) _emitAccountEmails(mailbox, accountId, canonicalId)
  } catch (error) {
    log.warn('hasMore rearm failed', { accountId, folderId }, error)
  }
}
