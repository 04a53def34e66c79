// Reports a selection as spam or phishing, and takes such reports back. The server has no batch call for it, so the
// messages go one after the other.

import { resolveFolderId } from '#shared/mail/folder-tree.ts'
import type { MessageRef, MessageRemoval } from '#shared/types/mail-changes.ts'
import type { changeErrors, ListChange } from './change-errors.ts'
import type { changeTarget } from './change-target.ts'
import type { SpamActionItem } from './change-types.ts'
import type { EmailContext } from './context.ts'
import type { selection } from './reading/selection.ts'
import type { threadDrawers } from './reading/thread-drawers.ts'

type Store = EmailContext<typeof changeErrors | typeof changeTarget | typeof selection | typeof threadDrawers>

export const spamChanges = (store: Store) => {
  const { state, user, mail, actions, log } = store

  const reportEach = async (
    messages: readonly SpamActionItem[],
    operation: ListChange,
    report: (message: MessageRemoval) => Promise<true>,
  ): Promise<readonly SpamActionItem[]> => {
    const isSameUser = user.fence()
    // The user may open another folder while the loop runs, so every source folder is fixed first.
    const items = messages.map(({ emailId, accountId, folderId }) => ({
      emailId,
      accountId,
      folderId: folderId ?? store.sourceFolderIdOf(accountId),
    }))
    const rows = store.findEmailRows(items.map(({ emailId }) => emailId))
    const reported: SpamActionItem[] = []
    for (const item of items) {
      if (await actions.attemptListChange(operation, () => report(item))) reported.push(item)
      if (!isSameUser()) return []
    }
    for (const { threadId } of rows) if (threadId) actions.invalidateThread(threadId)
    if (reported.some(({ emailId }) => emailId === state.selectedEmailId)) actions.clearSelection()
    return reported
  }

  /** Takes a report back. The item names the folder in which the report was made. */
  const markNotSpam = async (
    { emailId, accountId, folderId: restoreFolderId }: SpamActionItem,
    source = 'unknown',
  ): Promise<boolean> => {
    const folderId = resolveFolderId(store.findAccount(accountId), 'spam') ?? undefined
    const threadId = store.findEmailRow(emailId)?.threadId
    if (
      !(await actions.attemptChange('markNotSpam', () =>
        mail.markNotSpam({ emailId, accountId, folderId, restoreFolderId, source }),
      ))
    )
      return false
    if (threadId) actions.invalidateThread(threadId)
    if (state.selectedEmailId === emailId) actions.clearSelection()
    return true
  }

  return {
    markNotSpam,

    /** Returns true when all of them have succeeded. */
    async bulkMarkNotSpam(messages: readonly SpamActionItem[], source = 'unknown'): Promise<boolean> {
      const isSameUser = user.fence()
      let hasFailed = false
      for (const message of messages) {
        if (!(await markNotSpam(message, source))) hasFailed = true
        if (!isSameUser()) return false
      }
      return !hasFailed
    },

    /** These two return the messages that have been reported. */
    bulkMarkSpam: (ids: readonly string[], source = 'unknown') =>
      reportEach(actions.buildBulkItems(actions.selectRemovableIds(ids)), 'markSpam', item =>
        mail.markSpam({ ...item, source }),
      ),

    /** `knownRows` are the rows of a menu that has stayed open while its row left the list. */
    bulkReportPhishing(
      chosenIds: readonly string[],
      source = 'unknown',
      knownRows: readonly MessageRef[] = [],
    ) {
      const ids = actions.selectRemovableIds(chosenIds)
      const listed = actions.buildBulkItems(ids)
      const isUnlisted = ({ emailId, accountId }: MessageRef) =>
        accountId && ids.includes(emailId) && !listed.some(item => item.emailId === emailId)
      const unlisted = store.isScheduledView.value ? [] : knownRows.filter(isUnlisted)
      for (const { emailId } of unlisted)
        log.warn(
          `[EmailStore] row left the list before the click, reported from the menu email_id:${emailId}`,
        )
      return reportEach([...listed, ...unlisted], 'reportPhishing', item =>
        mail.reportPhishing({ ...item, source }),
      )
    },
  }
}
