// Draws only the conversations near the visible area, and loads more before the user reaches the end.

import { useVirtualizer } from '@tanstack/vue-virtual'
import { useElementSize } from '@vueuse/core'
import { computed, nextTick, type Ref, ref, watch } from 'vue'
import { findOptionForKey } from '#renderer/components/listbox-keys.ts'
import { createRangeExtractor } from '#renderer/composables/near-rows.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'
import type { HistoryItem } from './date-groups.ts'

/** The heights in pixels, as set by the styles. */
const HEADING_HEIGHT = 42
const ROW_HEIGHT = 44
const LOADS_MORE_BEFORE_END_PX = 300

type List = Readonly<{
  scroller: Readonly<Ref<HTMLElement | null>>
  items: Readonly<Ref<readonly HistoryItem[]>>
  isSearching: () => boolean
}>

export const useHistoryRows = ({ scroller, items, isSearching }: List) => {
  const store = useNativeAgentShellStore()

  const conversations = computed(() =>
    items.value.flatMap(item => (item.kind === 'row' ? [{ value: item.key, label: item.recent.name }] : [])),
  )
  const lastFocusedId = ref<string>()
  /** The only row that can be reached with the Tab key. */
  const tabStopId = computed(() => {
    const ids = conversations.value.map(({ value }) => value)
    const wanted = [lastFocusedId.value, store.chatProjectId].find(id => id && ids.includes(id))
    return wanted ?? ids[0]
  })

  const rows = useVirtualizer(
    computed(() => {
      const list = items.value
      const kept = list.findIndex(({ key }) => key === tabStopId.value)
      return {
        count: list.length,
        getScrollElement: () => scroller.value,
        estimateSize: (index: number) => (list[index]?.kind === 'heading' ? HEADING_HEIGHT : ROW_HEIGHT),
        getItemKey: (index: number) => list[index]?.key ?? index,
        overscan: 8,
        rangeExtractor: createRangeExtractor(kept),
      }
    }),
  )

  const focusRow = async (id: string): Promise<void> => {
    lastFocusedId.value = id
    await nextTick()
    scroller.value?.querySelector<HTMLElement>('button[tabindex="0"]')?.focus()
  }

  const loadMoreNearEnd = (): void => {
    const list = scroller.value
    // Behind another screen, the list has no height.
    if (!list?.clientHeight || isSearching() || !store.recentsHasMore || store.recentsLoadingMore) return
    if (list.scrollTop + list.clientHeight >= list.scrollHeight - LOADS_MORE_BEFORE_END_PX)
      void store.loadMoreRecents()
  }
  const { height } = useElementSize(scroller)
  // A list that does not fill its space cannot be scrolled, so it has to load more by itself.
  watch(
    [
      height,
      () => store.recents.length,
      () => store.recentsHasMore,
      () => store.recentsLoadingMore,
      isSearching,
    ],
    async () => {
      await nextTick()
      requestAnimationFrame(loadMoreNearEnd)
    },
    { immediate: true },
  )

  return {
    rows,
    shownItems: computed(() =>
      rows.value.getVirtualItems().flatMap(({ index, start }) => {
        const item = items.value[index]
        return item ? [{ item, index, start }] : []
      }),
    ),
    tabStopId,
    loadMoreNearEnd,
    rememberFocus(id: string): void {
      lastFocusedId.value = id
    },
    /** The arrow keys move from one conversation to the next. */
    async moveFocus(event: KeyboardEvent): Promise<void> {
      const next = findOptionForKey(conversations.value, tabStopId.value, event.key)
      if (!next) return
      event.preventDefault()
      await focusRow(next.value)
    },
    /**
     * Called before a row is removed. The returned function then focuses the next row, or the previous one if it was the
     * last.
     */
    prepareToLeave(id: string): () => Promise<void> {
      const ids = conversations.value.map(({ value }) => value)
      const index = ids.indexOf(id)
      const next = ids[index + 1] ?? ids[index - 1]
      return async () => {
        if (next) await focusRow(next)
      }
    },
  }
}
