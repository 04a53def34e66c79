// Archives and deletes mail. In the trash only IMAP accounts can delete, which is final and asks first.

import { shallowRef, watch } from 'vue'
import { resolveFolderId } from '#shared/mail/folder-tree.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { RemovalKind } from '#shared/types/op-kinds.ts'
import type { SelectedThreadContext } from '../../list/list-types.ts'
import type { ActionSource } from '../../store/email/change-types.ts'
import type { createViewFlags } from '../view-flags.ts'
import type { WorkspaceContext } from '../workspace-context.ts'
import type { createRemovalRunner } from './removal-runner.ts'

type Context = WorkspaceContext<typeof createViewFlags | typeof createRemovalRunner>

type ListedThread = Readonly<{ threadId: string; accountId: string; sourceFolderId: string }>
type ThreadRemoval = ListedThread & Readonly<{ memberIds: readonly string[] }>
/**
 * What the user is asked to confirm, recorded when the question is raised, so that a later change
 * of the selection does not alter what is deleted.
 */
type PermanentDelete = Readonly<{
  ids: readonly string[]
  /** Selected rows outside the list's window, which the store forgets when the question ends the selection. */
  outside: readonly EmailRow[]
  accountId: string
  source: ActionSource
}>

export const createRemovalActions = ({ store, state, list, composerRef, actions, findAccount }: Context) => {
  const permanentDeletePending = shallowRef<PermanentDelete | null>(null)
  const cancelPermanentDelete = (): void => {
    permanentDeletePending.value = null
  }
  // The question belongs to the list it was asked in, so another account, folder, filter or search
  // term withdraws it. The sync flush does this during the change itself, which leaves no moment
  // in which the old question could still be confirmed.
  watch(
    [
      () => store.activeAccountId,
      () => store.activeFolderKey,
      () => store.activeFolderId,
      () => store.activeFilter,
      () => store.filterFlagged,
      () => store.listSearchTerm,
    ],
    cancelPermanentDelete,
    { flush: 'sync' },
  )

  // The member ids only tell the runner which messages leave the view; the store gets the
  // conversation without them. With a given member a, cached messages a and b, and b open as a
  // draft, archiving removes a alone, while deleting removes a and b.
  const removeThread = async (
    kind: RemovalKind,
    { memberIds, ...thread }: ThreadRemoval,
    source: ActionSource,
  ) => {
    const isArchive = kind === 'archive'
    const remove = isArchive ? store.threadArchive : store.threadTrash
    const listRemovedIds = isArchive ? actions.threadIdsWithoutOpenDraft : actions.threadRemovalIds
    const removedIds = listRemovedIds(thread.threadId, memberIds)
    await actions.runRemoval(removedIds, () => remove({ ...thread, source }), {
      kind,
      scope: 'thread',
      thread,
    })
  }

  const toThreadRemoval = ({ threadId, accountId, members }: SelectedThreadContext): ThreadRemoval => ({
    threadId,
    accountId,
    sourceFolderId: actions.moveCurrentFolderId.value ?? '',
    memberIds: members.map(({ id }) => id),
  })

  // Raises the question instead of deleting. Ids that are repeated, or have no known row in the
  // shown account, are dropped: from a, a and b, with only a listed there, a remains. If nothing
  // remains, no question is raised and one already pending is left as it is.
  const askPermanentDelete = (ids: readonly string[], source: ActionSource): void => {
    const accountId = actions.shownAccountId.value
    const trashId = resolveFolderId(findAccount(accountId), 'trash')
    // Only rows in the trash: the replies in Sent are selected with their conversation.
    const outside = store.selectedRowsOutside.filter(({ folders }) => trashId && folders?.includes(trashId))
    const listed = [...store.emails, ...outside].filter(row => row.accountId === accountId)
    const listedIds = new Set(listed.map(({ id }) => id))
    const eligibleIds = [...new Set(ids)].filter(id => listedIds.has(id))
    if (accountId && eligibleIds.length > 0)
      permanentDeletePending.value = { ids: eligibleIds, outside, accountId, source }
  }

  // A conversation or a single message raises the question here, whereas checked rows are handed
  // to the list.
  const deletePermanently = (source: ActionSource): void => {
    const target = actions.resolveTarget('permanent-delete')
    if (target.kind === 'thread') askPermanentDelete(target.memberIds, source)
    else if (target.kind === 'message') askPermanentDelete([target.email.id], source)
    else if (target.kind !== 'none') list.value?.bulkDelete(source)
  }

  return {
    async onPrimaryArchive(source: ActionSource = 'toolbar'): Promise<void> {
      if (actions.hideArchiveAction.value || actions.selectionIsGroupPost.value) return
      const target = actions.resolveTarget('archive')
      // The target decides the scope of the undo: a conversation is restored as a whole, a message
      // from the items that the runner collects before the removal.
      if (target.kind === 'thread') await removeThread('archive', toThreadRemoval(target.thread), source)
      else if (target.kind === 'message')
        await actions.runRemoval([target.email.id], () => store.archiveSelected(source), {
          kind: 'archive',
          scope: 'message',
        })
      else if (target.kind !== 'none') list.value?.bulkArchive(source)
    },

    async onBulkArchive(ids: readonly string[], source: ActionSource = 'toolbar'): Promise<void> {
      if (actions.hideArchiveAction.value) return
      await actions.runRemoval(ids, () => store.bulkArchive(ids, source), {
        kind: 'archive',
        scope: 'message',
      })
    },

    async onThreadArchive(thread: ThreadRemoval, source: ActionSource = 'toolbar'): Promise<void> {
      if (!actions.hideArchiveAction.value) await removeThread('archive', thread, source)
    },

    async onPrimaryDelete(source: ActionSource = 'toolbar'): Promise<void> {
      if (actions.deleteDisabledInTrash.value) return
      // This comes before the check for a group post, which therefore does not hold back a
      // permanent deletion.
      if (actions.canPermanentlyDelete.value) return deletePermanently(source)
      if (actions.selectionIsGroupPost.value) return
      const chosen = actions.resolveTarget('delete')
      // Only a message that is open in the composer needs the user's consent to discard it. Just
      // an explicit false stops the deletion; without a composer the answer is undefined and the
      // deletion goes on.
      const isBeingWritten = chosen.kind === 'message' && chosen.email.id === state.session?.emailId
      if (isBeingWritten && (await composerRef.value?.confirmDiscard()) === false) return
      // A save that has ended meanwhile can have given the draft a new id.
      const target = actions.resolveTarget('delete')
      if (target.kind === 'thread') await removeThread('delete', toThreadRemoval(target.thread), source)
      else if (target.kind === 'message') {
        // The runner offers an undo only if it is given one, so a deleted draft gets none.
        const undo = target.email.isDraft ? undefined : ({ kind: 'delete', scope: 'message' } as const)
        await actions.runRemoval([target.email.id], () => store.removeSelected(), undo)
      } else if (target.kind !== 'none') list.value?.bulkDelete(source)
    },

    async onBulkDelete(ids: readonly string[], source: ActionSource = 'toolbar'): Promise<void> {
      if (actions.deleteDisabledInTrash.value) return
      // The ids come from the caller here, so they go straight to the question without resolving a
      // target.
      if (actions.canPermanentlyDelete.value) return askPermanentDelete(ids, source)
      await actions.runRemoval(ids, () => store.bulkDelete(ids, source), { kind: 'delete', scope: 'message' })
    },

    async onThreadTrash(thread: ThreadRemoval, source: ActionSource = 'toolbar'): Promise<void> {
      if (actions.deleteDisabledInTrash.value) return
      // A permanent deletion works on single messages, so the conversation is reduced to its
      // member ids.
      if (actions.canPermanentlyDelete.value) return askPermanentDelete(thread.memberIds, source)
      await removeThread('delete', thread, source)
    },

    permanentDeletePending,
    cancelPermanentDelete,

    // Carries out the deletion that was asked about. The question is cleared first, so a second
    // confirmation finds nothing to do.
    async confirmPermanentDelete(): Promise<void> {
      const pending = permanentDeletePending.value
      permanentDeletePending.value = null
      // The view may have changed since the question was raised. The shown account is not among
      // the watched values, so it is compared here as well.
      if (!pending || !actions.canPermanentlyDelete.value) return
      if (actions.shownAccountId.value !== pending.accountId) return
      // Must precede the removal: ending the selection has emptied these rows, and the store needs
      // them again for messages outside the list's window.
      store.selectedRowsOutside = pending.outside
      // No undo is passed, as the deletion is final.
      await actions.runRemoval(pending.ids, () => store.bulkDelete(pending.ids, pending.source))
    },
  }
}
