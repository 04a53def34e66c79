// Draws the rows that are in view, and keeps them in place while the loaded window changes around them.

import { useVirtualizer } from '@tanstack/vue-virtual'
import { useEventListener } from '@vueuse/core'
import { computed, nextTick, type Ref, shallowRef, triggerRef, watch } from 'vue'
import {
  carryOffset,
  HEADING_HEIGHT,
  type ListLayout,
  layOutList,
  linesInView,
  resolveRow,
  type Viewport,
} from './list-layout.ts'
import type { ListModel } from './list-model.ts'

/** Rows drawn beyond each edge of the view. */
const OVERSCAN = 8

export type ListWindow = ReturnType<typeof useListWindow>

export const useListWindow = (list: ListModel, region: Readonly<Ref<HTMLElement | null>>) => {
  const { props } = list
  const layout = computed(() => layOutWindow(list))
  /** The `flatEntryKey` of the line that holds the keyboard's place. */
  const keyboardRowId = shallowRef<string | null>(null)
  /** The height of the date heading that stays at the top and covers what scrolls under it. */
  const topInset = computed(() => (props.isScheduled ? 0 : HEADING_HEIGHT))

  const virtualizer = useVirtualizer(
    computed(() => {
      const { count, aboveCount, virtualRows, gapHeight, gapsPerLine } = layout.value
      return {
        count,
        getScrollElement: () => region.value,
        estimateSize: (index: number) => virtualRows[index - aboveCount]?.size ?? gapHeight,
        // A new function makes the virtualiser read all sizes again. Numbers, because it asks for every row's key.
        getItemKey: (index: number) => index,
        overscan: Math.max(OVERSCAN, gapsPerLine),
      }
    }),
  )

  const isShown = computed(() => Boolean(virtualizer.value.scrollRect?.height))

  /** A hidden region reads as scrolled to the top, also to the virtualiser. This is where it really stands. */
  let keptOffset = 0

  const readViewport = (): Viewport =>
    isShown.value && region.value?.clientHeight
      ? { top: region.value.scrollTop, height: region.value.clientHeight }
      : { top: keptOffset, height: window.innerHeight }

  useEventListener(
    region,
    'scroll',
    () => {
      keptOffset = readViewport().top
    },
    { passive: true },
  )

  /** The virtualiser learns the offset first, so the lines in view are never unmounted on the way. */
  const scrollWithNextRender = (offset: number): void => {
    keptOffset = offset
    virtualizer.value.scrollOffset = offset
    triggerRef(virtualizer)
    void nextTick().then(() => region.value?.scrollTo({ top: offset }))
  }

  const moveWithNextRender = (offset: number): void => {
    const { top, height } = readViewport()
    const target = Math.max(0, Math.min(offset, layout.value.height - height))
    // Writing the offset would stop a wheel turn that is still gliding.
    if (Math.abs(target - top) >= 0.5) scrollWithNextRender(target)
  }

  let expectsJump = false
  watch([layout, list.viewKey], ([after, viewKey], [before, viewKeyBefore]) => {
    if (viewKey !== viewKeyBefore) return moveWithNextRender(0)
    const view = readViewport()
    const hasJumped = isElsewhere(before, after)
    // Somebody else has moved the window, to reveal a message. Staying in the gap would fetch the old place back.
    const follows = hasJumped && !expectsJump && linesInView(before, view).length > 0
    if (hasJumped) expectsJump = false
    moveWithNextRender(follows ? after.windowTop : carryOffset(before, after, view, keyboardRowId.value))
  })
  watch(isShown, shown => shown && scrollWithNextRender(keptOffset))

  const renderedItems = computed(() => virtualizer.value.getVirtualItems())

  return {
    region,
    layout,
    keyboardRowId,
    topInset,
    isShown,
    renderedItems,
    readViewport,

    renderedRows: computed(() =>
      renderedItems.value.flatMap(({ index, start }) => resolveRow(layout.value, index, start) ?? []),
    ),

    /** Of the group at the top of the view. Empty in a gap, whose dates are not known. */
    topGroupLabel: computed(() => {
      const { virtualRows, aboveCount } = layout.value
      const firstIndex = renderedItems.value.length > 0 ? virtualizer.value.range?.startIndex : undefined
      return firstIndex === undefined ? '' : (virtualRows[firstIndex - aboveCount]?.groupLabel ?? '')
    }),

    /** The list has asked for another place itself, and stays where the user is when that arrives. */
    expectJump(): void {
      expectsJump = true
    },

    findLineElement: (key: string | null): HTMLElement | null =>
      region.value?.querySelector(`[data-line-key="${CSS.escape(key ?? '')}"]`) ?? null,

    /** By the shortest way, and not at all when the row is in view. */
    scrollRowIntoView({ start, size }: Readonly<{ start: number; size: number }>): void {
      const { top, height } = readViewport()
      const target = Math.min(Math.max(top, start + size - height), start - topInset.value)
      if (target !== top) region.value?.scrollTo({ top: target })
    },
  }
}

const layOutWindow = ({ props, store, sections }: ListModel): ListLayout => {
  const loadedCount = props.emails.length
  const hasMore = props.hasMore && loadedCount > 0
  const aboveCount = loadedCount > 0 ? store.windowHeadGap : 0
  // One gap row stands for older mail that only the server has.
  const leastBelow = store.loadMoreFailed ? 0 : 1
  return layOutList({
    sections: sections.value,
    aboveCount,
    loadedCount,
    belowCount: hasMore ? Math.max(store.windowTotal - aboveCount - loadedCount, leastBelow) : 0,
    hasPager: hasMore && store.loadMoreFailed,
  })
}

const isElsewhere = (before: ListLayout, after: ListLayout): boolean =>
  new Set(before.lines.map(line => line.key)).isDisjointFrom(new Set(after.lines.map(line => line.key)))
