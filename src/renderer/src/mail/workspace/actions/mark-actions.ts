// Changes the flags and the read state of the selection, and marks a whole folder as read.

import { shallowRef } from 'vue'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { SelectedThreadContext } from '../../list/list-types.ts'
import { markWholeFolderRead } from '../../mark-all-read.ts'
import type { MarkAllReadTarget } from '../../sidebar/folder-menu.ts'
import type { ActionSource } from '../../store/email/change-types.ts'
import { planThreadMarkToggle } from '../../thread-mark-plan.ts'
import type { createViewFlags } from '../view-flags.ts'
import type { WorkspaceContext } from '../workspace-context.ts'
import type { ActionTarget } from './action-target.ts'
import type { createRemovalRunner } from './removal-runner.ts'

type Context = WorkspaceContext<typeof createRemovalRunner | typeof createViewFlags>
type Selection = Readonly<{ ids: readonly string[] }>

export const createMarkActions = ({ store, state, list, actions }: Context) => {
  const user = useUserScope()
  /** The folder that the palette is to mark as read, while the user is asked to confirm it. */
  const paletteMarkAllReadPending = shallowRef<MarkAllReadTarget | null>(null)

  const toggleThreadMark = async (thread: SelectedThreadContext, source: ActionSource): Promise<void> => {
    const plan = planThreadMarkToggle(thread.members, thread.aggregateMarked, thread.representativeId)
    if (!plan) return
    track('thread_toggle_mark', { marked: plan.marked, member_count: plan.ids.length })
    await store.bulkMark(plan, source)
  }

  /** Flags or unflags the target. A conversation is toggled and ignores `marked`. */
  const setMark = async (target: ActionTarget, marked: boolean, source: ActionSource): Promise<void> => {
    if (actions.selectionIsGroupPost.value) return
    if (target.kind === 'thread') await toggleThreadMark(target.thread, source)
    else if (target.kind === 'message')
      await store.setMark({ emailId: target.email.id, accountId: target.email.accountId, marked, source })
    else if (target.kind !== 'none') list.value?.bulkMark(marked, source)
  }

  /** Toggles the read state of a conversation. To make it unread, only the open message is marked. */
  const toggleThreadRead = async (thread: SelectedThreadContext, source: ActionSource): Promise<void> => {
    const isRead = thread.aggregateUnread
    const openIds = store.selectedEmailId ? [store.selectedEmailId] : []
    const ids = isRead ? thread.members.map(({ id }) => id) : openIds
    if (ids.length === 0) return
    track('thread_toggle_read', { is_read: isRead, member_count: ids.length })
    await store.bulkMarkRead({ ids, isRead }, source)
  }

  return {
    onPrimarySetMark: (marked: boolean, source: ActionSource = 'toolbar') =>
      setMark(actions.resolveTarget('flag'), marked, source),

    /** Toggles the flag of the target. A selection of the list is always flagged, never unflagged. */
    onPrimaryToggleMarkShortcut(): Promise<void> {
      const target = actions.resolveTarget('flag')
      return setMark(target, target.kind !== 'message' || !target.email.isStarred, 'shortcut')
    },

    async onPrimaryToggleRead(source: ActionSource = 'toolbar'): Promise<void> {
      if (actions.selectionIsGroupPost.value) return
      const target = actions.resolveTarget('read')
      if (target.kind === 'bulk') list.value?.bulkMarkRead(state.bulkSelection.anyUnread, source)
      else if (target.kind === 'thread') await toggleThreadRead(target.thread, source)
      else if (target.kind === 'message') await store.toggleReadSelected(source)
      else if (target.kind === 'one-checked') list.value?.bulkMarkRead(true, source)
    },

    onBulkMark: (change: Selection & Readonly<{ marked: boolean }>, source: ActionSource = 'toolbar') =>
      store.bulkMark(change, source),
    onBulkMarkRead: (change: Selection & Readonly<{ isRead: boolean }>, source: ActionSource = 'toolbar') =>
      store.bulkMarkRead(change, source),

    paletteMarkAllReadPending,

    async onPaletteMarkAllReadConfirm(): Promise<void> {
      const target = paletteMarkAllReadPending.value
      paletteMarkAllReadPending.value = null
      if (target) await markWholeFolderRead(target, user)
    },
  }
}
