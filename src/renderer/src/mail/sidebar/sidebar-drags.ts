// What is dragged over the folders: mail to move, or a folder that changes its place.

import { useEventListener } from '@vueuse/core'
import type { Ref } from 'vue'
import { isRowDraggable, useFolderReorder } from './folder-reorder.ts'
import { type EmailDrop, useMailDrop } from './mail-drop.ts'
import type { FolderRow } from './sidebar-rows.ts'
import { useTreeAutoscroll } from './tree-autoscroll.ts'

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

    /** Also when a drag is cancelled: the dragged line may be gone, and then its end is heard by nobody. */
    onTreeDragLeave({ relatedTarget }: DragEvent): void {
      if (!(relatedTarget instanceof Node && tree.value?.contains(relatedTarget))) endDragVisuals()
    },
  }
}
