// What a click, a double click, Enter and Space on a line do.

import { watch } from 'vue'
import type { ListModel } from './list-model.ts'
import type { ListEntry } from './list-types.ts'
import type { OpenThreads } from './open-threads.ts'
import { cachedMembers } from './thread-rows.ts'

export const useLineClicks = (list: ListModel, { toggleThread }: OpenThreads) => {
  const { props, emit, state, conversations, visibleEntries } = list
  let openBeforeClick = state.openThreads

  // A message that was opened by other means ends the selection of the last click, which would else be opened again.
  watch(
    () => props.selectedEmailId,
    emailId => {
      if (!state.bulkMode && !state.selectedIds.has(emailId ?? '')) state.selectedIds = new Set()
    },
  )

  const syncReadingPaneToSelection = (): void => {
    const [emailId] = state.selectedIds
    if (state.selectedIds.size !== 1 || emailId === props.selectedEmailId) return
    const known = [visibleEntries.value.map(entry => entry.email), ...conversations.value.cache.values()]
    const email = known.flat().find(({ id }) => id === emailId)
    if (email) emit('select', email)
  }

  const closeConversation = ({ id, row }: ListEntry): void => {
    const hiddenIds = new Set(cachedMembers(row, conversations.value).map(member => member.id))
    hiddenIds.delete(id)
    state.selectedIds = state.selectedIds.difference(hiddenIds)
    toggleThread(row.key)
    syncReadingPaneToSelection()
  }

  const openEntry = (entry: ListEntry): void => {
    state.selectedIds = new Set([entry.id])
    // A conversation whose members are still on their way looks closed, and must not be closed by this click.
    if (entry.showBadge && !state.openThreads.has(entry.row.key)) toggleThread(entry.row.key)
    emit('select', entry.email)
  }

  const applyEntryClick = (entry: ListEntry): void =>
    entry.showBadge && entry.badgeOpen ? closeConversation(entry) : openEntry(entry)

  return {
    applyEntryClick,

    onEntryClick(entry: ListEntry, event: MouseEvent): void {
      if (!hasSelectionKey(event)) {
        if (event.detail > 1) return
        openBeforeClick = state.openThreads
      }
      applyEntryClick(entry)
    },

    onEntryDoubleClick(entry: ListEntry, event: MouseEvent): void {
      if (hasSelectionKey(event)) return
      state.openThreads = openBeforeClick
      emit('open-window', entry.email, 'dblclick')
    },
  }
}

const hasSelectionKey = (event: MouseEvent | KeyboardEvent): boolean =>
  event.shiftKey || event.metaKey || event.ctrlKey
