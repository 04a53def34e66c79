// Turns the ids that a screen names into the messages, accounts and folders that a change needs.

import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { GMAIL_SYNTHETIC_ARCHIVE_ID, isVirtualFolderId } from '#shared/mail/folder-ids.ts'
import { resolveFolderId } from '#shared/mail/folder-tree.ts'
import { listOf } from '#shared/outside-values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { BulkMailItem, ChangeTarget } from './change-types.ts'
import type { EmailContext } from './context.ts'

/**
 * The folders that a message lies in. Archived Gmail mail without labels has none in the cache, and counts as
 * archived.
 */
export const listFolderIds = ({ accountId, folders, labelIds }: EmailRow): readonly string[] =>
  !folders?.length && labelIds?.length === 0 && providerKindFromAccountId(accountId) === 'gmail'
    ? [GMAIL_SYNTHETIC_ARCHIVE_ID]
    : listOf(folders)

export const changeTarget = (store: EmailContext) => {
  const { state, isScheduledView, isSnoozedView, findAccount, log } = store

  /** The row and account that a change applies to. Null means that the change cannot be made; the log says why. */
  const resolveAccountForEmail = (emailId: string): ChangeTarget | null => {
    if (isScheduledView.value) return null
    const abort = (reason: string): null => {
      log.error(`[EmailStore] Mutation aborted reason:${reason} email_id:${emailId}`)
      return null
    }
    // The open message may be in neither the list nor a cached conversation, as a draft that is written beside the
    // inbox.
    const row = store.findEmailRow(emailId) ?? (state.detail?.id === emailId ? state.detail : null)
    if (!row) return abort('row_not_found')
    if (!row.accountId) return abort('row_missing_account_id')
    const account = findAccount(row.accountId)
    return account ? { row, account } : abort(`account_not_registered account_id:${row.accountId}`)
  }

  /**
   * Whether a message is known to lie outside the viewed folder, which shows it as part of a conversation: a reply in
   * Sent, or a draft.
   */
  const isOutsideViewedFolder = (row: EmailRow): boolean => {
    const { id, accountId } = row
    const folderIds = listFolderIds(row)
    // Snoozed mail lies in no other folder, though it can have labels.
    if (isSnoozedView.value)
      return (['sent', 'drafts'] as const).some(key =>
        folderIds.includes(resolveFolderId(findAccount(accountId), key) ?? ''),
      )
    const viewedFolderId = store.sourceFolderIdOf(accountId)
    return Boolean(
      viewedFolderId &&
        !isVirtualFolderId(viewedFolderId) &&
        folderIds.length > 0 &&
        !folderIds.includes(viewedFolderId) &&
        !state.emails.some(listed => listed.id === id),
    )
  }

  /** The folder that a message is removed from, and an undo restores it to. Gmail's labels are no such places. */
  const findSourceFolderId = (row: EmailRow): string | undefined =>
    isOutsideViewedFolder(row) && providerKindFromAccountId(row.accountId) !== 'gmail'
      ? row.folders?.[0]
      : store.sourceFolderIdOf(row.accountId)

  const toBulkItem = (row: EmailRow): BulkMailItem | null => {
    const { id: emailId, accountId, draftId, messageId } = row
    if (!accountId) {
      log.error(`[EmailStore] buildBulkItems dropped item reason:row_missing_account_id email_id:${emailId}`)
      return null
    }
    const folderId = findSourceFolderId(row)
    return {
      emailId,
      accountId,
      ...(draftId && { draftId }),
      ...(messageId && { messageId }),
      ...(folderId && { folderId }),
    }
  }

  return {
    resolveAccountForEmail,
    findSourceFolderId,

    /**
     * Leaves out what a removal must not touch. Removing a conversation from a folder keeps its messages in other
     * folders: the replies in Sent, and the draft. Such a message is removed only when it was chosen without the
     * others.
     */
    selectRemovableIds(emailIds: readonly string[]): readonly string[] {
      const rows = store.findEmailRows(emailIds)
      const elsewhere = new Set(rows.filter(isOutsideViewedFolder))
      const threadIds = new Set(rows.filter(row => !elsewhere.has(row)).map(({ threadId }) => threadId))
      const keptIds = new Set([...elsewhere].filter(row => threadIds.has(row.threadId)).map(({ id }) => id))
      return emailIds.filter(id => !keptIds.has(id))
    },

    resolveSelected: () => (state.selectedEmailId ? resolveAccountForEmail(state.selectedEmailId) : null),

    /** The records for a bulk change. Leaves out messages that are neither listed nor in a cached conversation. */
    buildBulkItems(emailIds: readonly string[]): readonly BulkMailItem[] {
      if (isScheduledView.value) return []
      return store.findEmailRows(emailIds).flatMap(row => toBulkItem(row) ?? [])
    },
  }
}
