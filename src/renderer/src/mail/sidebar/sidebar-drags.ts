// Handles what is dragged over the folders: mail to move, or a folder to reorder.

import { useEventListener, useIntervalFn } from '@vueuse/core'
import type { Ref } from 'vue'
import { isRowDraggable, useFolderReorder } from './folder-reorder.ts'
import { type EmailDrop, useMailDrop } from './mail-drop.ts'
import type { FolderRow } from './sidebar-rows.ts'

// More than the height of the heading and of the refresh button, which cover the first and the last rows.
const AUTOSCROLL_EDGE_PX = 52
const AUTOSCROLL_INTERVAL_MS = 16
const STEP_PX = 4

export const useSidebarDrags = (
  tree: Readonly<Ref<HTMLElement | null>>,
  onEmailDrop: (drop: EmailDrop) => void,
) => {
  const { isMailDragged, isMailDropTarget, leaveMailRows, onMailDragOver, onMailDrop } =
    useMailDrop(onEmailDrop)
  const { leaveFolderRows, folderRowDropClass, onFolderDragStart, onFolderDragOver, onFolderDrop } =
    useFolderReorder()
  const { stopAutoscroll, onTreeDragOver } = useTreeAutoscroll(tree)

  const endDragVisuals = (): void => {
    leaveMailRows()
    leaveFolderRows()
    stopAutoscroll()
  }
  useEventListener(window, ['dragend', 'drop'], endDragVisuals)

  // On X11, the browser allows a drop by what it has learned at the pointer's position before. After one long jump onto a
  // folder, that was outside the folders. Mail that is dropped there stays where it is.
  useEventListener(window, ['dragenter', 'dragover'], (event: DragEvent) => {
    if (isMailDragged() && !tree.value?.contains(event.target as Node)) event.preventDefault()
  })

  return {
    isRowDraggable,
    onFolderDragStart,
    onTreeDragOver,

    rowDropClass: (row: FolderRow): string | undefined =>
      isMailDropTarget(row) ? 'is-drop-target' : folderRowDropClass(row),

    onRowDragOver(row: FolderRow, event: DragEvent): void {
      if (isMailDragged()) onMailDragOver(row, event)
      else onFolderDragOver(row, event)
    },

    onRowDrop(row: FolderRow, event: DragEvent): void {
      if (isMailDragged()) onMailDrop(row, event)
      else void onFolderDrop(row, event)
    },

    /** Needed for cancelled drags too: if the dragged line is gone, no `dragend` event comes. */
    onTreeDragLeave({ relatedTarget }: DragEvent): void {
      if (!(relatedTarget instanceof Node && tree.value?.contains(relatedTarget))) endDragVisuals()
    },
  }
}

/** Scrolls the folders while something is dragged along their top or bottom edge. */
const useTreeAutoscroll = (tree: Readonly<Ref<HTMLElement | null>>) => {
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
