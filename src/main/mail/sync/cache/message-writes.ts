// Writes single messages, their bodies and their folders.

import { getLogger } from '#main/foundation/logger.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { SqliteStorageProxy } from '../../database/store-proxies.ts'
import type { Bodies } from './body-lru.ts'
import type { CacheContext, WrittenEmail } from './cache-context.ts'

type SetEmailOptions = Parameters<SqliteStorageProxy['setEmail']>[2] &
  Readonly<{
    /**
     * Without this, the message is filed under its `folderId`. A list replaces its folders, and an empty list leaves
     * them as they are.
     */
    folders?: readonly string[]
  }>

type BodyRecord = Bodies & Readonly<{ html_body?: string | null; text_body?: string | null; body?: unknown }>

type DraftGuard = Parameters<SqliteStorageProxy['updateEmailBody']>[2]

type FlagUpdates = Readonly<{ isRead?: boolean | null; isStarred?: boolean | null }>

export const messageWrites = ({ storage, leases, bodies, recentDeletions }: CacheContext) => ({
  /** Stores a message. With `bypassPendingGuard` one that was just deleted comes back, as a restored draft must. */
  async setEmail(email: WrittenEmail, { folders, ...options }: SetEmailOptions = {}): Promise<void> {
    if (!email.id) return getLogger('main').warn('[EmailCache] setEmail invalid email')
    if (options.bypassPendingGuard) recentDeletions.forget(email.id)
    if (recentDeletions.has(email.id)) return
    await storage.setEmail(email, folders, options)
    // Only the database knows whether it has kept a draft.
    if (options.skipsEditedDraft) bodies.delete(email.id)
    else bodies.set(email.id, email)
  },

  async setEmails(
    emails: readonly WrittenEmail[],
    options?: Parameters<SqliteStorageProxy['setEmails']>[1],
  ): Promise<void> {
    const kept = recentDeletions.filter(emails)
    if (kept.length === 0) return
    await storage.setEmails(kept, options)
    for (const email of kept) bodies.set(email.id, email)
  },

  filterRecentlyDeleted: recentDeletions.filter,

  /**
   * Whether a message from a sync is a draft that was just sent or discarded here. Other mail that was just deleted may
   * really be back.
   */
  isFinishedDraft: ({ id, isDraft }: Pick<EmailRow, 'id' | 'isDraft'>): boolean =>
    isDraft === true && recentDeletions.has(id),

  /** Returns the folders whose lists may show the change. */
  async updateEmailMetadata(emailId: string, { isRead, isStarred }: FlagUpdates): Promise<readonly string[]> {
    const patch = {
      ...(typeof isRead === 'boolean' && { unread: !isRead }),
      ...(typeof isStarred === 'boolean' && { isStarred }),
    }
    return emailId && Object.keys(patch).length > 0 ? storage.patchEmailMeta(emailId, patch) : []
  },

  async setEmailBodyWithPersist(
    emailId: string,
    record: BodyRecord | null | undefined,
    guard?: DraftGuard,
  ): Promise<void> {
    if (!emailId || !record) return
    const htmlBody = record.htmlBody || record.html_body || null
    const textBody =
      record.textBody || record.text_body || (typeof record.body === 'string' ? record.body : null)
    await storage.updateEmailBody(emailId, { htmlBody, textBody }, guard)
    if (guard?.skipsEditedDraft || guard?.skipsNewerSave) bodies.delete(emailId)
    else bodies.set(emailId, { htmlBody, textBody })
  },

  setEmailAttachmentsWithPersist: storage.updateEmailAttachments,
  backfillEmailMessageIdWithPersist: storage.backfillEmailMessageId,

  /** Deletes any cached message, not only a draft. */
  async removeDraft(emailId: string): Promise<void> {
    if (!emailId) return
    // Noted before the deletion, because a page that lands meanwhile would bring the message back.
    recentDeletions.add(emailId)
    await storage.deleteEmail(emailId)
    bodies.delete(emailId)
  },

  /** Moves a message in the cache. With `sourceFolderId` it keeps its other folders, as mail with labels must. */
  async moveEmailToFolder(
    emailId: string,
    accountId: string,
    folderId: string,
    sourceFolderId?: string,
  ): Promise<void> {
    const present = sourceFolderId
      ? (await storage.getFoldersForEmails(accountId, [emailId])).get(emailId)
      : []
    const kept = present?.filter(id => id !== sourceFolderId) ?? []
    if (!leases.isAccountRemoved(accountId))
      await storage.setEmailFolders(emailId, accountId, [...kept, folderId])
  },

  removeEmailFromFolderReturning: storage.removeEmailFromFolderReturning,
  restoreEmailFolderRow: storage.restoreEmailFolderRow,

  setPendingDraft: storage.setPendingDraft,
  clearPendingDraft: storage.clearPendingDraft,
  markPendingDraftFailed: storage.markPendingDraftFailed,
  promoteAllPendingToFailed: storage.promoteAllPendingToFailed,
})
