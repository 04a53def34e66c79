// Calculates the width of the preview beside the list, and whether there is enough space for it.

import { computed, type Ref, ref, watch } from 'vue'
import { clampColumnWidth, PREVIEW_BOUNDS } from '#renderer/components/layout-sizes.ts'
import { startCapturedPointerDrag } from '#renderer/components/pointer-drag.ts'
import { inlineDirFactor } from '#renderer/core/i18n/i18n.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'
import { useHistoryColumn } from '../history-column.ts'
import type { AgentHomeFeed } from './feed/todo-feed.ts'

const FEED_LEAST_WIDTH = 420
const NEEDED_WIDTH = FEED_LEAST_WIDTH + PREVIEW_BOUNDS.least

type Rail = Readonly<{
  feed: Pick<AgentHomeFeed, 'previewTodo' | 'previewRailVisible' | 'closePreview'>
  isActive: () => boolean
  /** The common width of the list and the preview. 0 until it is known. */
  paneWidth: Readonly<Ref<number>>
  /** The width of the list of conversations, even while it is hidden. */
  historyWidth: () => number
}>

export const usePreviewRail = ({ feed, isActive, paneWidth, historyWidth }: Rail) => {
  const shell = useNativeAgentShellStore()
  /** The width that the user has set by dragging. */
  const wanted = ref(PREVIEW_BOUNDS.first)
  const availableWidth = (): number => paneWidth.value - FEED_LEAST_WIDTH
  const railWidth = computed(() => clampColumnWidth(PREVIEW_BOUNDS, wanted.value, availableWidth()))

  const widthWithHistory = (): number =>
    shell.historyCollapsed ? paneWidth.value - historyWidth() : paneWidth.value
  useHistoryColumn({
    isActive: () => isActive() && paneWidth.value > 0,
    needsRoom: () => feed.previewTodo !== null && widthWithHistory() < NEEDED_WIDTH,
    makeRoom: feed.closePreview,
  })
  watch(
    () => widthWithHistory() + historyWidth() >= NEEDED_WIDTH,
    isVisible => {
      feed.previewRailVisible = isVisible
    },
    { immediate: true },
  )

  const isDragged = ref(false)
  return {
    railWidth,
    isDragged,
    startRailDrag(press: PointerEvent): void {
      const [start, cap] = [railWidth.value, availableWidth()]
      isDragged.value = startCapturedPointerDrag(
        press,
        ({ clientX }) => {
          const travel = inlineDirFactor() * (press.clientX - clientX)
          wanted.value = clampColumnWidth(PREVIEW_BOUNDS, start + travel, cap)
        },
        () => {
          isDragged.value = false
        },
      )
    },
  }
}
