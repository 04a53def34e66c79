// Archives, moves and deletes a selection, each in one call.

import { forgetAiWriteOfDraft } from '#renderer/compose/ai-write/park-store.ts'
import { FOLDER_KEY_WELL_KNOWN } from '#shared/mail/folders.ts'
import type { BatchOutcome, RemovalOutcome } from '#shared/types/mail-changes.ts'
import { clearDeleting, quiesceDeletes } from '../../draft-coordination.ts'
import { unwrap } from '../../mail-error.ts'
import type { changeErrors, ListChange } from './change-errors.ts'
import type { changeTarget } from './change-target.ts'
import type { BulkMailItem, BulkRemovalReceipt } from './change-types.ts'
import type { EmailContext } from './context.ts'
import type { counts } from './counts/counts.ts'
import type { listWindow } from './list/list-window.ts'
import type { threadDrawers } from './reading/thread-drawers.ts'

type Store = EmailContext<
  typeof changeErrors | typeof changeTarget | typeof threadDrawers | typeof listWindow | typeof counts
>

/**
 * The three changes share one path: `removeBatch` picks the messages, makes the call and reports
 * failures, and `toReceipt` shapes what the caller gets. False means that nothing is known to have
 * left.
 */
export const bulkChanges = (store: Store) => {
  const { state, user, mail, actions } = store

  /** Removes the messages. Null when none has left. Those that go straight to their server can fail one by one. */
  const removeBatch = async <Outcome extends BatchOutcome>(
    ids: readonly string[],
    operation: ListChange,
    remove: (items: readonly BulkMailItem[]) => Promise<Outcome>,
  ): Promise<Outcome | null> => {
    // Nothing to remove, as in the view of scheduled mail, ends here without a call or an error
    // message.
    const items = actions.buildBulkItems(actions.selectRemovableIds(ids))
    if (items.length === 0) return null
    // Collected before the call, because a delete takes the rows out of the list while it runs and
    // a later lookup could miss them.
    const threadIds = new Set(store.findEmailRows(ids).flatMap(({ threadId }) => threadId ?? []))
    const outcome = await actions.attemptListChange(operation, () => remove(items))
    if (!outcome) return null
    for (const threadId of threadIds) actions.invalidateThread(threadId)
    if (outcome.failed.length === 0) return outcome
    actions.reportListError(operation, `${outcome.failed.length} of ${items.length} items`)
    // With 4 items of which 3 fail, the error line appears and the outcome is still returned for
    // the one that left. With all 4 failed the result is null.
    return outcome.success.length > 0 ? outcome : null
  }

  /**
   * Returns a function that shows the rows again. A list that has changed meanwhile may be another folder's, so it is
   * read again.
   */
  const hideRows = (ids: readonly string[]): (() => void) => {
    const hiddenIds = new Set(ids)
    const view = store.selectorSnapshot()
    const before = state.emails
    state.emails = before.filter(({ id }) => !hiddenIds.has(id))
    // Read back from the state, since Vue can hand out a proxy that is not identical to the array
    // just assigned.
    const remaining = state.emails
    return () => {
      // The same array means that no reload has replaced the list, so the former rows can return
      // in their old order.
      if (store.selectorMatches(view) && state.emails === remaining) state.emails = before
      else void actions.reloadListFromCache()
    }
  }

  return {
    async bulkArchive(ids: readonly string[], source = 'unknown'): Promise<BulkRemovalReceipt | false> {
      const outcome = await removeBatch(ids, 'archiveBatch', async items =>
        unwrap(await mail.archiveBatch({ items, source }), 'archiveBatch'),
      )
      return outcome ? toReceipt(outcome) : false
    },

    async bulkMove(
      ids: readonly string[],
      targetFolderId: string,
      source = 'unknown',
    ): Promise<BulkRemovalReceipt | false> {
      // An empty folder id ends the move silently, before any message is looked up.
      if (!targetFolderId) return false
      const outcome = await removeBatch(ids, 'moveToFolderBatch', async items =>
        unwrap(await mail.moveToFolderBatch({ targetFolderId, items, source }), 'moveToFolderBatch'),
      )
      return outcome ? toReceipt({ ...outcome, opIds: [] }) : false
    },

    /** Deletes the messages. Their rows leave the list before the call. */
    async bulkDelete(chosenIds: readonly string[], source = 'unknown'): Promise<BulkRemovalReceipt | false> {
      const isSameUser = user.fence()
      // Filtered here as well, so that a reply kept in Sent is not hidden either. The second
      // filtering in `removeBatch` then finds nothing more to leave out.
      const ids = actions.selectRemovableIds(chosenIds)
      // Read before the first wait, so a switch of folder meanwhile does not change what the call
      // names.
      const folderWellKnownName = state.activeFolderKey && FOLDER_KEY_WELL_KNOWN[state.activeFolderKey]
      // Stays a no-op if the batch fails before its rows have been hidden.
      let restoreRows = () => {}
      const outcome = await removeBatch(ids, 'deleteBatch', async items => {
        try {
          await quiesceDeletes(ids)
          restoreRows = hideRows(ids)
          return unwrap(await mail.deleteBatch({ items, folderWellKnownName, source }), 'deleteBatch')
        } finally {
          // Runs after a refusal too; otherwise the messages would stay marked as being deleted.
          for (const id of ids) clearDeleting(id)
        }
      })
      if (!outcome) {
        // After a sign-out the former user's rows must not appear in the next user's list.
        if (isSameUser()) restoreRows()
        return false
      }
      ids.forEach(forgetAiWriteOfDraft)
      // All rows were hidden, including those that failed. Reading the cache again brings the
      // failed ones back.
      if (outcome.failed.length > 0) void actions.reloadListFromCache()
      actions.scheduleUnreadCountsRefresh()
      return toReceipt(outcome)
    },
  }
}

const toReceipt = ({ opIds, failed }: RemovalOutcome): BulkRemovalReceipt => ({
  opIds,
  failedIds: failed.map(({ emailId }) => emailId),
})
