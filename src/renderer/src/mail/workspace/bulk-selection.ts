// Connects the list's selection with the toolbar and with the pane of bulk actions.

import { computed, watch } from 'vue'
import { registerDismiss } from '#renderer/core/dismiss-command.ts'
import type { BulkSelectionSummary } from '../list/list-types.ts'
import type { createComposerSlot } from './drafts/composer-slot.ts'
import type { createListPosition } from './list-position.ts'
import type { createViewFlags } from './view-flags.ts'
import type { WorkspaceContext } from './workspace-context.ts'

type Context = WorkspaceContext<
  typeof createListPosition | typeof createComposerSlot | typeof createViewFlags
>

export const createBulkSelection = ({ store, state, list, actions }: Context) => {
  /** The marks of the mail that an action would change. Several messages can always be flagged. */
  const marks = computed(() => {
    const { count, anyUnread } = state.bulkSelection
    if (count >= 2) return { marked: false, unread: anyUnread }
    const thread = actions.selectedThreadCtx.value
    if (thread) return { marked: thread.aggregateMarked, unread: thread.aggregateUnread }
    return { marked: store.selection?.isStarred ?? false, unread: store.selection?.unread ?? anyUnread }
  })

  const clearSelection = () => list.value?.clearSelection()
  watch(
    () => state.bulkSelection.count > 0,
    (hasSelected, _before, onCleanup) => {
      if (hasSelected) onCleanup(registerDismiss('selection', clearSelection))
    },
  )

  return {
    hasSelection: computed(() => store.selection !== null || state.bulkSelection.count > 0),
    selectionMarked: computed(() => marks.value.marked),
    selectionUnread: computed(() => marks.value.unread),

    onSelectionChanged(summary: BulkSelectionSummary): void {
      state.bulkSelection = summary
      if (summary.count < 2 || !state.composer) return
      actions.stashComposer()
      // Otherwise a key would delete the draft once the selection has ended, though it is no longer shown.
      actions.leaveOpenEmail()
    },

    onBulkPaneCancel: clearSelection,
    onBulkPaneDelete: () => list.value?.bulkDelete(),
    onBulkPaneArchive(): void {
      if (!actions.hideArchiveAction.value) list.value?.bulkArchive()
    },
    onBulkPaneSpam(): void {
      if (!actions.hideSpamAction.value) list.value?.bulkSpam('toolbar')
    },
    onBulkPaneMove: (folderId: string) => list.value?.bulkMove(folderId),
    onBulkPaneMark: (marked: boolean) => list.value?.bulkMark(marked),
    onBulkPaneMarkRead: (isRead: boolean) => list.value?.bulkMarkRead(isRead),
  }
}
