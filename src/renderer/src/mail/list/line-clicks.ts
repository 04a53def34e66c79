// Handles a click, a double click, Enter and Space on a line.

import { useEventListener } from '@vueuse/core'
import { watch } from 'vue'
import { createSelectionState, type ListModel } from './list-model.ts'
import type { ListSelection } from './list-selection.ts'
import type { ListEntry } from './list-types.ts'
import type { OpenThreads } from './open-threads.ts'

export const useLineClicks = (list: ListModel, { toggleThread }: OpenThreads, selection: ListSelection) => {
  const { props, emit, state, store } = list
  let openBeforeClick = state.openThreads
  /** The line of the last first click: the list may have moved before the second click of a double click. */
  let clickedEntry: ListEntry | null = null

  // A double click that begins outside the lines opens nothing, also when it begins beside an open menu over the
  // list.
  useEventListener(
    window,
    'mousedown',
    ({ detail }) => {
      if (detail === 1) clickedEntry = null
    },
    { capture: true },
  )

  // A message that was opened in another way ends the selection of the last click, which would else be opened again.
  watch(
    () => props.selectedEmailId,
    emailId => {
      if (!state.bulkMode && !state.selectedIds.has(emailId ?? ''))
        Object.assign(state, createSelectionState())
    },
  )

  const closeConversation = (entry: ListEntry): void => {
    selection.deselectMembers(entry)
    toggleThread(entry.row.key)
    selection.syncReadingPaneToSelection()
  }

  const openEntry = (entry: ListEntry): void => {
    selection.selectOnly(entry)
    // A conversation whose messages are still loading looks closed, and must not be closed by this click.
    if (entry.showBadge && !state.openThreads.has(entry.row.key)) toggleThread(entry.row.key)
    emit('select', entry.email)
  }

  const isReading = () =>
    props.selectedEmailId !== null && props.selectedEmailId !== store.composerActiveEmailId

  const applyEntryClick = (entry: ListEntry, event: MouseEvent | KeyboardEvent): void => {
    if (event.shiftKey) selection.applyShiftRange(entry)
    else if (hasSelectionKey(event)) void selection.toggleByClick(entry)
    else if (state.bulkMode) selection.onRowCheckboxToggle(entry, event)
    // A conversation stays open while a message is written in the reading pane, and after that: then a click means
    // that the user wants to read again.
    else if (entry.showBadge && entry.badgeOpen && isReading()) closeConversation(entry)
    else openEntry(entry)
  }

  return {
    applyEntryClick,

    onEntryClick(entry: ListEntry, event: MouseEvent): void {
      if (!hasSelectionKey(event)) {
        if (event.detail > 1) return
        openBeforeClick = state.openThreads
        clickedEntry = entry
      }
      applyEntryClick(entry, event)
    },

    onDoubleClick(event: MouseEvent): void {
      if (hasSelectionKey(event) || !clickedEntry) return
      state.openThreads = openBeforeClick
      emit('open-window', clickedEntry.email, 'dblclick')
    },
  }
}

const hasSelectionKey = (event: MouseEvent | KeyboardEvent): boolean =>
  event.shiftKey || event.metaKey || event.ctrlKey
