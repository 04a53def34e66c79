// Draws the rows that are in view, and keeps them in place while the loaded window changes around them.

import { useElementSize, useEventListener } from '@vueuse/core'
import { computed, nextTick, type Ref, shallowRef, watch, watchEffect } from 'vue'
import { keepUnchanged } from '#renderer/core/keep-unchanged.ts'
import {
  carryOffset,
  groupLabelAt,
  HEADING_HEIGHT,
  type ListLayout,
  layOutList,
  linesInView,
  type RowRange,
  resolveRow,
  rowsAround,
  type Viewport,
} from './list-layout.ts'
import type { ListModel } from './list-model.ts'

/** Rows drawn beyond each edge of the view. */
const OVERSCAN = 8

export type ListWindow = ReturnType<typeof useListWindow>

export const useListWindow = (list: ListModel, region: Readonly<Ref<HTMLElement | null>>) => {
  const { props, store } = list
  const layout = computed((before?: ListLayout) => keepUnchanged(before, layOutWindow(list)))
  /** The `flatEntryKey` of the line that has, or last had, the keyboard focus. */
  const keyboardRowId = shallowRef<string | null>(null)
  /** The height of the date heading that stays at the top and covers what scrolls under it. */
  const topInset = computed(() => (props.isScheduled ? 0 : HEADING_HEIGHT))

  const { height: shownHeight } = useElementSize(region)
  const isShown = computed(() => shownHeight.value > 0)

  /** The scroll offset of the region. Kept here because a hidden region reports 0. */
  const offset = shallowRef(0)

  const readViewport = (): Viewport =>
    isShown.value && region.value?.clientHeight
      ? { top: region.value.scrollTop, height: region.value.clientHeight }
      : { top: offset.value, height: window.innerHeight }

  useEventListener(
    region,
    'scroll',
    () => {
      offset.value = readViewport().top
    },
    { passive: true },
  )

  /** Scrolls after the rows are drawn for the new offset, so the lines in view are never unmounted on the way. */
  const scrollWithNextRender = (top: number): void => {
    offset.value = top
    void nextTick().then(() => region.value?.scrollTo({ top }))
  }

  const moveWithNextRender = (wanted: number): void => {
    const { top, height } = readViewport()
    const target = Math.max(0, Math.min(wanted, layout.value.height - height))
    // Writing the offset would stop a wheel turn that is still gliding.
    if (Math.abs(target - top) >= 0.5) scrollWithNextRender(target)
  }

  let expectsJump = false
  watch([layout, list.viewKey], ([after, viewKey], [before, viewKeyBefore]) => {
    if (viewKey !== viewKeyBefore) return moveWithNextRender(0)
    const view = readViewport()
    const hasJumped = isElsewhere(before, after)
    // True when another part of the program has moved the window, to reveal a message. Then the view must follow.
    const follows = hasJumped && !expectsJump && linesInView(before, view).length > 0
    if (hasJumped) expectsJump = false
    moveWithNextRender(follows ? after.windowTop : carryOffset(before, after, view, keyboardRowId.value))
  })
  watch(isShown, shown => shown && scrollWithNextRender(offset.value))

  /** The rows to draw. Null while hidden. The same object after most scroll steps, so that nothing is drawn again. */
  const renderedRange = computed((before?: RowRange | null) => {
    if (!isShown.value || layout.value.count === 0) return null
    const view = { top: offset.value, height: shownHeight.value }
    const range = rowsAround(layout.value, view, Math.max(OVERSCAN, layout.value.gapsPerLine))
    return before?.first === range.first && before.last === range.last ? before : range
  })

  const renderedRows = computed(() => {
    const { first, last } = renderedRange.value ?? { first: 0, last: -1 }
    return Array.from({ length: last - first + 1 }, (_, row) => resolveRow(layout.value, first + row)).filter(
      row => row !== null,
    )
  })

  watchEffect(() => {
    if (!isShown.value) return
    const isWaitingAtTop = offset.value <= 0 && !list.state.bulkMode
    const place = isWaitingAtTop ? undefined : renderedRows.value.find(row => row.kind === 'entry')
    store.windowPlaceId = place?.entry.id ?? null
  })

  return {
    region,
    layout,
    keyboardRowId,
    topInset,
    isShown,
    renderedRange,
    readViewport,

    renderedRows,

    /** The label of the date group at the top of the view. */
    topGroupLabel: computed(() => (isShown.value ? groupLabelAt(layout.value, offset.value) : '')),

    /** Call it before the list itself requests another place: the view then does not move when the rows arrive. */
    expectJump(): void {
      expectsJump = true
    },

    findLineElement: (key: string | null): HTMLElement | null =>
      region.value?.querySelector(`[data-line-key="${CSS.escape(key ?? '')}"]`) ?? null,

    /** Scrolls as little as possible, and not at all when the row is in view. */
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
  // One gap row represents older mail that only the server has.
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
