// Scrolls the folders while something is dragged along their top or bottom edge.

import { useIntervalFn } from '@vueuse/core'
import type { Ref } from 'vue'

// More than the heading and the refresh button, which lie over the first and the last rows.
const AUTOSCROLL_EDGE_PX = 52
const AUTOSCROLL_INTERVAL_MS = 16
const STEP_PX = 4

export const useTreeAutoscroll = (tree: Readonly<Ref<HTMLElement | null>>) => {
  let stepPx = 0
  const timer = useIntervalFn(() => tree.value?.scrollBy(0, stepPx), AUTOSCROLL_INTERVAL_MS, {
    immediate: false,
  })

  return {
    stopAutoscroll: timer.pause,

    onTreeDragOver({ clientY }: DragEvent): void {
      if (!tree.value) return
      const { top, bottom } = tree.value.getBoundingClientRect()
      const isAtTop = clientY < top + AUTOSCROLL_EDGE_PX
      const isAtBottom = clientY > bottom - AUTOSCROLL_EDGE_PX
      stepPx = isAtTop ? -STEP_PX : STEP_PX
      if (!isAtTop && !isAtBottom) timer.pause()
      else if (!timer.isActive.value) timer.resume()
    },
  }
}
