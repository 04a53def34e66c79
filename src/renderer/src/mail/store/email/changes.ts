// Archives, moves and deletes the selected message or a whole conversation. The queue hides the rows from then on,
// and its push makes the list reload.

import { forgetAiWriteOfDraft } from '#renderer/compose/ai-write/park-store.ts'
import { FOLDER_KEY_WELL_KNOWN } from '#shared/mail/folders.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { RemovalReceipt, TargetFolder, ThreadChange } from '#shared/types/mail-changes.ts'
import { clearDeleting, quiesceDeletes } from '../../draft-coordination.ts'
import type { changeErrors, ListChange } from './change-errors.ts'
import type { changeTarget } from './change-target.ts'
import type { SpamActionItem } from './change-types.ts'
import type { EmailContext } from './context.ts'
import type { counts } from './counts/counts.ts'
import type { selection } from './reading/selection.ts'
import type { threadDrawers } from './reading/thread-drawers.ts'

type Store = EmailContext<
  typeof changeErrors | typeof selection | typeof changeTarget | typeof threadDrawers | typeof counts
>

/**
 * Single-message actions go through changeSelected, conversation actions through changeThread. In
 * both, null from the attempt means that nothing was changed, and the follow-up steps run only on
 * another answer.
 */
export const changes = (store: Store) => {
  const { state, mail, actions } = store

  /** Applies a change to the selected message. Null when nothing is selected or the change has failed. */
  const changeSelected = async <Answer>(
    operation: ListChange,
    change: (message: SpamActionItem, row: EmailRow) => Promise<Answer>,
  ): Promise<Answer | null> => {
    // Row and account are resolved once, before the first await, so a selection that moves
    // meanwhile cannot redirect the change to another message.
    const target = actions.resolveSelected()
    if (!target) return null
    const { row, account } = target
    const folderId = actions.findSourceFolderId(row)
    const answer = await actions.attemptChange(operation, () =>
      change({ emailId: row.id, accountId: account.id, folderId }, row),
    )
    if (answer === null) return null
    if (row.threadId) actions.invalidateThread(row.threadId)
    // The user may have opened another message while the change ran; that newer selection has to
    // stay.
    if (state.selectedEmailId === row.id) actions.clearSelection()
    return answer
  }

  const reportSelected = (operation: 'markSpam' | 'reportPhishing', source: string) =>
    changeSelected(operation, async message => {
      await mail[operation]({ ...message, source })
      // The callers tell success from failure by null alone, so the message serves as the answer
      // here.
      return message
    })

  // Drafts have their own call, which also takes the draft id, or null when the row has none. The
  // deletion mark is cleared for this id whether the steps succeed or throw; an error still
  // reaches attemptChange.
  const deleteDraft = async (
    { emailId, accountId }: SpamActionItem,
    row: EmailRow,
  ): Promise<RemovalReceipt> => {
    try {
      await quiesceDeletes([emailId])
      await mail.deleteDraft({ accountId, emailId, draftId: row.draftId ?? null })
      forgetAiWriteOfDraft(emailId)
      // A deleted draft has no operation ids to report. The receipt is still an object, so
      // removeSelected takes it for success.
      return { opIds: [] }
    } finally {
      clearDeleting(emailId)
    }
  }

  // An empty thread id yields false without calling the change. The cached conversation is
  // invalidated only after success, so a failed change leaves it as it was.
  const changeThread = async <Answer>(
    threadId: string,
    operation: ListChange,
    change: () => Promise<Answer>,
  ) => {
    const answer = threadId ? await actions.attemptListChange(operation, change) : null
    if (answer === null) return false
    actions.invalidateThread(threadId)
    return answer
  }

  return {
    async removeSelected(): Promise<RemovalReceipt | false> {
      // Read before the change, because changeSelected clears the selection before it returns, and
      // the filter below needs the id.
      const emailId = state.selectedEmailId
      const folderWellKnownName = state.activeFolderKey && FOLDER_KEY_WELL_KNOWN[state.activeFolderKey]
      const receipt = await changeSelected('deleteBatch', (message, row) =>
        row.isDraft ? deleteDraft(message, row) : mail.remove({ ...message, folderWellKnownName }),
      )
      // Stops here on failure, so the row stays in the list and no new count is scheduled.
      if (!receipt) return false
      state.emails = state.emails.filter(({ id }) => id !== emailId)
      actions.scheduleUnreadCountsRefresh()
      return receipt
    },

    // Turns the null of changeSelected into false and lets a receipt through unchanged.
    archiveSelected: async (source = 'unknown'): Promise<RemovalReceipt | false> =>
      (await changeSelected('archiveBatch', message => mail.archive({ ...message, source }))) ?? false,

    async moveSelected(targetFolderId: string, source = 'unknown'): Promise<boolean> {
      // Without a target nothing is attempted, and the selection stays.
      if (!targetFolderId) return false
      return (
        (await changeSelected('moveToFolderBatch', message =>
          mail.moveToFolder({ ...message, targetFolderId, source }),
        )) ?? false
      )
    },

    // Resolves to the message, or to null rather than false when nothing was reported.
    markSpamSelected: (source = 'unknown') => reportSelected('markSpam', source),
    reportPhishingSelected: (source = 'unknown') => reportSelected('reportPhishing', source),

    /** The three changes of a whole conversation leave the selection to their caller. */
    threadArchive: (change: ThreadChange): Promise<RemovalReceipt | false> =>
      changeThread(change.threadId, 'threadArchive', () => mail.threadArchive(change)),
    threadTrash: (change: ThreadChange): Promise<RemovalReceipt | false> =>
      changeThread(change.threadId, 'threadTrash', () => mail.threadTrash(change)),
    async threadMove(change: ThreadChange & TargetFolder): Promise<boolean> {
      if (!change.targetFolderId) return false
      return changeThread(change.threadId, 'threadMove', () => mail.threadMove(change))
    },
  }
}
