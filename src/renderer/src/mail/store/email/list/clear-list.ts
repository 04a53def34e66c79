// Empties the list before another one shows in its place.

import type { EmailContext } from '../context.ts'
import type { selection } from '../reading/selection.ts'
import type { threadCache } from '../reading/thread-cache.ts'
import type { stickyRows } from '../sticky-rows.ts'
import type { listWindow } from './list-window.ts'
import type { olderPages } from './older-pages.ts'

export const clearList = (
  store: EmailContext<
    typeof selection | typeof stickyRows | typeof threadCache | typeof olderPages | typeof listWindow
  >,
) => ({
  /** Ends all running work on the list. The caller sets `listLoading`. */
  clearListState(): void {
    const { state, generations, actions } = store
    // A load compares the number it started with: one that began at 4 finds 5 here and leaves
    // `listLoading` to its successor. Callers therefore read `listLoad` after this call, not
    // before.
    generations.listLoad++
    generations.windowEpoch++
    store.clearListError()
    state.emails = []
    state.threadsMetadata = new Map()
    state.selectedRowsOutside = []
    state.windowHeadGap = 0
    state.windowTotal = 0
    state.windowPlaceId = null
    state.listHasMore = false
    store.internal.listHasGap = false
    // `reloadAfterSyncs` no longer resets this once `listLoad` has moved on, so a flag left by the
    // previous list would stay on.
    state.listFillPending = false
    state.listAwaitingFirstSync = false
    actions.resetWindowLane()
    actions.resetOlderPages()
    actions.clearSelection()
    actions.invalidateAllThreads()
    actions.clearUnreadStickySession()
  },
})
