// Reports the list's selection to the page.

import { computed, watch } from 'vue'
import type { ListModel } from './list-model.ts'
import type { CheckState } from './list-types.ts'

export const useSelectionSummary = ({ props, emit, store, state, listedEmails }: ListModel) => {
  // Zero in the scheduled view, which keeps allLoadedSelected false there however many messages
  // are selected.
  const loadedCount = computed(() => (props.isScheduled ? 0 : props.emails.length))
  // The length check is needed because `every` is true for an empty array: without it an empty
  // list would count as wholly selected.
  const allLoadedSelected = computed(
    () => loadedCount.value > 0 && props.emails.every(({ id }) => state.selectedIds.has(id)),
  )

  // The getter builds a new object on each run, so a change in what it reads is reported even when
  // the values come out equal.
  watch(
    () => ({
      count: state.selectedIds.size,
      removableCount: store.selectRemovableIds([...state.selectedIds]).length,
      anyUnread: state.selectedIds.values().some(id => listedEmails.value.get(id)?.unread),
      loadedCount: loadedCount.value,
      allLoadedSelected: allLoadedSelected.value && (props.hasMore || store.windowHeadGap > 0),
      viewLabel: props.viewLabel,
    }),
    summary => emit('selection-changed', summary),
    { immediate: true },
  )

  return {
    hasSelection: () => state.selectedIds.size > 0,
    selectionCount: () => state.selectedIds.size,
    allLoadedCount: () => loadedCount.value,
    allLoadedSelected: () => allLoadedSelected.value,

    // Bulk mode with nothing selected gives 'partial', not 'empty'.
    selectAllCheckState(): CheckState {
      if (!state.bulkMode) return 'empty'
      return allLoadedSelected.value ? 'checked' : 'partial'
    },
  }
}
