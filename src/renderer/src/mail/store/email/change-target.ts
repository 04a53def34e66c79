// From the ids that a screen names to the messages, accounts and folders that a change needs.

import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { GMAIL_SYNTHETIC_ARCHIVE_ID, isVirtualFolderId } from '#shared/mail/folder-ids.ts'
import { resolveFolderId } from '#shared/mail/folder-tree.ts'
import { listOf } from '#shared/outside-values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { BulkMailItem, ChangeTarget } from './change-types.ts'
import type { EmailContext } from './context.ts'

/** Archived Gmail mail without any label comes into the cache with its conversation, and gets no folder there. */
export const foldersOf = ({ accountId, folders, labelIds }: EmailRow): readonly string[] =>
  !folders?.length && labelIds?.length === 0 && providerKindFromAccountId(accountId) === 'gmail'
    ? [GMAIL_SYNTHETIC_ARCHIVE_ID]
    : listOf(folders)

export const changeTarget = (store: EmailContext) => {
  const { state, isScheduledView, isSnoozedView, findAccount, log } = store

  /** The row and account that a change applies to. Null ends the change; the log says why. */
  const resolveAccountForEmail = (emailId: string): ChangeTarget | null => {
    if (isScheduledView.value) return null
    const abort = (reason: string): null => {
      log.error(`[EmailStore] Mutation aborted reason:${reason} email_id:${emailId}`)
      return null
    }
    // The open message can lie outside both, as a draft does that is written beside the inbox.
    const row = store.findEmailRow(emailId) ?? (state.detail?.id === emailId ? state.detail : null)
    if (!row) return abort('row_not_found')
    if (!row.accountId) return abort('row_missing_account_id')
    const account = findAccount(row.accountId)
    return account ? { row, account } : abort(`account_not_registered account_id:${row.accountId}`)
  }

  /** Known to lie outside the viewed folder, which shows it with its conversation: an answer in Sent, or a draft. */
  const liesElsewhere = (row: EmailRow): boolean => {
    const { id, accountId } = row
    const folderIds = foldersOf(row)
    // Snoozed mail has left the inbox for no other folder, though it can have labels.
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

  /** Where a message is, and an undo brings it back to. Gmail's labels are no such places. */
  const findSourceFolderId = (row: EmailRow): string | undefined =>
    liesElsewhere(row) && providerKindFromAccountId(row.accountId) !== 'gmail'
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
     * Whoever removes a conversation from a folder keeps what it has in others: the answers in Sent, and the draft. Such
     * a message goes only when it was chosen without the others.
     */
    withoutMailElsewhere(emailIds: readonly string[]): readonly string[] {
      const rows = store.findEmailRows(emailIds)
      const elsewhere = new Set(rows.filter(liesElsewhere))
      const threadIds = new Set(rows.filter(row => !elsewhere.has(row)).map(({ threadId }) => threadId))
      const keptIds = new Set([...elsewhere].filter(row => threadIds.has(row.threadId)).map(({ id }) => id))
      return emailIds.filter(id => !keptIds.has(id))
    },

    resolveSelected: () => (state.selectedEmailId ? resolveAccountForEmail(state.selectedEmailId) : null),

    /** Leaves out what is neither listed nor in a cached conversation. */
    buildBulkItems(emailIds: readonly string[]): readonly BulkMailItem[] {
      if (isScheduledView.value) return []
      return store.findEmailRows(emailIds).flatMap(row => toBulkItem(row) ?? [])
    },
  }
}
