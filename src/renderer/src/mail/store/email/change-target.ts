// From the ids that a screen names to the messages, accounts and folders that a change needs.

import type { EmailRow } from '#shared/types/email.ts'
import type { BulkMailItem, ChangeTarget } from './change-types.ts'
import type { EmailContext } from './context.ts'

export const changeTarget = (store: EmailContext) => {
  const { state, isScheduledView, findAccount, log } = store

  /** The row and account that a change applies to. Null ends the change; the log says why. */
  const resolveAccountForEmail = (emailId: string): ChangeTarget | null => {
    if (isScheduledView.value) return null
    const abort = (reason: string): null => {
      log.error(`[EmailStore] Mutation aborted reason:${reason} email_id:${emailId}`)
      return null
    }
    const row = store.findEmailRow(emailId)
    if (!row) return abort('row_not_found')
    if (!row.accountId) return abort('row_missing_account_id')
    const account = findAccount(row.accountId)
    return account ? { row, account } : abort(`account_not_registered account_id:${row.accountId}`)
  }

  const toBulkItem = ({ id: emailId, accountId, draftId, messageId }: EmailRow): BulkMailItem | null => {
    if (!accountId) {
      log.error(`[EmailStore] buildBulkItems dropped item reason:row_missing_account_id email_id:${emailId}`)
      return null
    }
    const folderId = store.sourceFolderIdOf(accountId)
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
    resolveSelected: () => (state.selectedEmailId ? resolveAccountForEmail(state.selectedEmailId) : null),

    /** Leaves out what is neither listed nor in a cached conversation. */
    buildBulkItems(emailIds: readonly string[]): readonly BulkMailItem[] {
      if (isScheduledView.value) return []
      return store.findEmailRows(emailIds).flatMap(row => toBulkItem(row) ?? [])
    },
  }
}
