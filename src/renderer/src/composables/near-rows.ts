// Draws only the rows of a list that are near to what the user sees, and keeps these in place while others come and go
// above them.

import {
  defaultRangeExtractor,
  observeElementOffset,
  type Range,
  useVirtualizer,
  type VirtualizerOptions,
} from '@tanstack/vue-virtual'
import { type ComputedRef, computed, nextTick, type Ref, watch } from 'vue'

type List<Item> = Readonly<{
  scroller: Readonly<Ref<HTMLElement | null>>
  items: ComputedRef<readonly Item[]>
  /** An estimate of the height that the styles give to an item. Each is measured once it is drawn. */
  heightOf: (item: Item) => number
  /** The space below the last row. */
  paddingEnd: number
  /** The row that has the keyboard, or -1. It is drawn wherever the list is. */
  keptIndex: () => number
}>

/** Chooses the rows to draw: those in view, and one that is drawn wherever the list is. */
export const createRangeExtractor =
  (kept: number) =>
  (range: Range): number[] => {
    const near = defaultRangeExtractor(range)
    return kept < 0 || near.includes(kept) ? near : [...near, kept].sort((one, other) => one - other)
  }

export const useNearRows = <Item extends Readonly<{ key: string }>>({
  scroller,
  items,
  heightOf,
  paddingEnd,
  keptIndex,
}: List<Item>) => {
  // Computed separately, because every change of them lays out the whole list again.
  const measures = computed(() => {
    const list = items.value
    return {
      count: list.length,
      estimateSize(index: number) {
        const item = list[index]
        return item ? heightOf(item) : 0
      },
      getItemKey: (index: number) => list[index]?.key ?? index,
    }
  })
  const isHidden = (): boolean => !scroller.value?.clientHeight
  // A hidden list reports its start, but the browser restores its position when it shows again.
  const observeOffset: VirtualizerOptions<HTMLElement, Element>['observeElementOffset'] = (list, report) =>
    observeElementOffset(list, (offset, isScrolling) =>
      report(isHidden() ? (list.scrollOffset ?? 0) : offset, isScrolling),
    )
  const rows = useVirtualizer(
    computed(() => {
      return {
        ...measures.value,
        getScrollElement: () => scroller.value,
        observeElementOffset: observeOffset,
        overscan: 8,
        paddingEnd,
        rangeExtractor: createRangeExtractor(keptIndex()),
      }
    }),
  )

  let seen: Readonly<{ items: readonly Item[]; rows: readonly { key: string; start: number }[] }> = {
    items: [],
    rows: [],
  }
  const keepPlace = (): void => {
    if (items.value === seen.items || !rows.value.scrollOffset) return
    const indexes = new Map(items.value.map(({ key }, index) => [key, index]))
    const stayed = seen.rows.find(({ key }) => indexes.has(key))
    const place = stayed && rows.value.measurementsCache[indexes.get(stayed.key) ?? 0]
    if (place && place.start !== stayed.start) rows.value.scrollBy(place.start - stayed.start)
  }
  watch(
    [items, rows],
    () => {
      if (isHidden()) return
      keepPlace()
      const { range, measurementsCache } = rows.value
      const inView = range ? measurementsCache.slice(range.startIndex, range.endIndex + 1) : []
      seen = { items: items.value, rows: inView.map(({ key, start }) => ({ key: String(key), start })) }
    },
    { flush: 'post' },
  )

  return {
    rows,
    shownRows: computed(() =>
      rows.value.getVirtualItems().flatMap(({ index, start }) => {
        const item = items.value[index]
        return item ? [{ item, index, start }] : []
      }),
    ),
    isLastInView: (): boolean => rows.value.range?.endIndex === items.value.length - 1,
    /** Resolves when the row is in view and stands still. */
    async scrollTo(index: number, align: 'start' | 'center' | 'auto'): Promise<void> {
      await new Promise<boolean>(resolve => rows.value.scrollToIndex(index, { align, onSettled: resolve }))
      await nextTick()
    },
  }
}
