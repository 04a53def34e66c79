// Requests the mail that the user is about to scroll to: the next page, the page above, or a place deep in a gap.

import { useTimeoutFn } from '@vueuse/core'
import { watch } from 'vue'
import { type ListLayout, positionAt, type RowRange } from './list-layout.ts'
import type { ListModel } from './list-model.ts'
import type { ListWindow } from './list-window.ts'

/** How near the drawn rows come to an end of the window before the next page is requested. */
const EDGE_ROWS = 7
/** How many rows below the window the next page can still help. Further down the list jumps instead. */
const JUMP_THRESHOLD = 50
/** How long the view must rest before the list jumps. A dragged scrollbar passes many places on its way. */
const JUMP_DELAY_MS = 120

const isNearWindowEnd = ({ windowEnd }: Pick<ListLayout, 'windowEnd'>, lastIndex: number): boolean =>
  lastIndex >= windowEnd - EDGE_ROWS && lastIndex <= windowEnd + JUMP_THRESHOLD

const isNearWindowTop = ({ aboveCount }: ListLayout, { first, last }: RowRange): boolean =>
  aboveCount > 0 && first <= aboveCount + EDGE_ROWS && last >= aboveCount

export const useWindowPaging = ({ props, emit, store }: ListModel, listWindow: ListWindow) => {
  const { layout, renderedRange, isShown, readViewport } = listWindow

  /** The last request. After a failure it is repeated only when the user has scrolled. */
  let lastRequest = ''
  const requestOnce = (kind: string, request: () => void): void => {
    const { aboveCount, loadedCount, lines } = layout.value
    const signature = [kind, aboveCount, loadedCount, lines.at(-1)?.key, readViewport().top].join()
    if (signature === lastRequest) return
    lastRequest = signature
    request()
  }

  const jumpIntoGap = (): void => {
    const { top, height } = readViewport()
    const showsWindow = top < layout.value.windowBottom && top + height > layout.value.windowTop
    if (showsWindow || !isShown.value || store.windowLaneBusy) return
    requestOnce('jump', () => {
      listWindow.expectJump()
      emit('jump-to', Math.floor(positionAt(layout.value, top)))
    })
  }
  const jumpTimer = useTimeoutFn(jumpIntoGap, JUMP_DELAY_MS, { immediate: false })

  const fillView = (): void => {
    const range = renderedRange.value
    if (!range || store.windowLaneBusy) return
    jumpTimer.start()
    // A slow server can delay older pages, so the rows above or elsewhere are requested from the cache meanwhile.
    const canLoadMore = props.hasMore && !props.loadingMore && !store.loadMoreFailed
    if (canLoadMore && isNearWindowEnd(layout.value, range.last)) {
      requestOnce('more', () => emit('load-more', 'scroll'))
    } else if (isNearWindowTop(layout.value, range)) {
      requestOnce('up', () => emit('load-up'))
    }
  }

  // A list can come back to the same state, as when its oldest message is removed a second time.
  watch(layout, ({ loadedCount }, before) => {
    if (loadedCount === 0 || loadedCount !== before.loadedCount) lastRequest = ''
  })
  // Allows the same request again: a later try may have loaded only what was missing above.
  watch(
    () => store.loadMoreFailed,
    () => {
      lastRequest = ''
    },
  )
  // Older mail can come to a folder that had none, such as from another provider.
  watch(
    () => props.hasMore,
    () => {
      lastRequest = ''
    },
  )
  // Runs not only on scrolling: a page that does not fill the view must be followed by the next.
  watch(
    [renderedRange, layout, () => store.windowLaneBusy, () => props.loadingMore, () => props.hasMore],
    fillView,
    { flush: 'post' },
  )

  return {
    onPagerClick(): void {
      if (props.hasMore && !props.loadingMore) emit('load-more', 'explicit_pager')
    },
  }
}
