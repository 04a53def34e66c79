// Undoes a removal, which the queue cancels or reverses, and a move, by moving the mail back.

import { messageOf } from '#shared/outside-values.ts'
import type { UndoRemovalRequest } from '#shared/types/op-queue.ts'
import type { changeErrors } from './change-errors.ts'
import type { changeTarget } from './change-target.ts'
import type { RemovalUndoItem } from './change-types.ts'
import type { EmailContext } from './context.ts'

/**
 * Undo items are collected before the change and handed back later. A removal is undone by one
 * request, while a move becomes new moves in the opposite direction.
 */
export const undoChanges = (store: EmailContext<typeof changeErrors | typeof changeTarget>) => {
  const { user, mail, actions, log } = store

  return {
    /** Collects what an undo needs. Call it before the removal, while the list still holds the rows. */
    buildRemovalUndoItems(
      ids: readonly string[],
      { includeDrafts = false } = {},
    ): readonly RemovalUndoItem[] {
      // Drafts drop out unless the caller asks for them.
      const rows = store
        .findEmailRows(actions.selectRemovableIds(ids))
        .filter(({ isDraft }) => includeDrafts || !isDraft)
      // Without a known folder or account the item has no `restoreFolderId`, and `undoMove` then
      // skips it.
      return actions.buildBulkItems(rows.map(({ id }) => id)).map(({ emailId, accountId, folderId }) => ({
        emailId,
        accountId,
        ...(folderId && store.findAccount(accountId) && { restoreFolderId: folderId }),
      }))
    },

    async undoRemoval(request: UndoRemovalRequest): Promise<boolean> {
      // A thrown error and a refusal both end as false, so callers need no catch of their own.
      try {
        return (await mail.undoRemoval(request)).ok
      } catch (error) {
        log.warn(`[EmailStore] undoRemoval failed reason:${messageOf(error)}`)
        return false
      }
    },

    /** Moves messages back, except for those that were moved elsewhere since. False when nothing was left to move. */
    async undoMove(
      undoItems: readonly RemovalUndoItem[],
      movedToFolderId: string,
      source = 'unknown',
    ): Promise<boolean> {
      // An item that lacks its message, account or restore folder is dropped here and does not
      // make the undo fail.
      const moves = undoItems.flatMap(({ emailId, accountId, restoreFolderId, inboxLabelId }) => {
        const item = { emailId, accountId, folderId: movedToFolderId }
        return emailId && accountId && restoreFolderId
          ? { item, targetFolderId: restoreFolderId, inboxLabelId }
          : []
      })
      // The set leaves each target folder once. With no usable item the first one is undefined,
      // and nothing is sent.
      const [targetFolderId, ...otherFolderIds] = new Set(moves.map(move => move.targetFolderId))
      if (!targetFolderId || !movedToFolderId) return false

      // The batch call takes a single target folder and no `inboxLabelId`. Messages from folders
      // A, A and B, or any with a label, therefore go one by one below.
      if (otherFolderIds.length === 0 && !moves.some(move => move.inboxLabelId)) {
        const items = moves.map(({ item }) => item)
        const result = await mail.moveToFolderBatch({ targetFolderId, items, source, isUndo: true })
        // The batch counts as undone only when every message is confirmed: four successes out of
        // five items give false.
        return (
          result.success && result.data.failed.length === 0 && result.data.success.length === items.length
        )
      }

      // Taken before the first wait, so that a change of user during the loop stops the remaining
      // moves.
      const isSameUser = user.fence()
      const answers: (boolean | null)[] = []
      for (const { item, ...target } of moves) {
        const answer = await actions.attemptChange('moveToFolderBatch', () =>
          mail.moveToFolder({ ...item, ...target, source, isUndo: true }),
        )
        if (!isSameUser()) return false
        answers.push(answer)
      }
      // A null answer fails the whole undo, while false is tolerated beside a true: [true, false]
      // gives true, [true, null] and [false, false] give false.
      return answers.includes(true) && !answers.includes(null)
    },
  }
}
