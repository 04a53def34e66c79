// Drags a category to another place in the list. A drop on a row puts it where that row stands.

import { shallowRef } from 'vue'
import { whenDragEnds } from '#renderer/components/drag-end.ts'
import { setDragImage } from '#renderer/components/drag-image.ts'
import type { Rows } from './category-rows.ts'

export const useCategoryDrag = (rows: () => Rows, move: (index: number, targetIndex: number) => void) => {
  const draggedKey = shallowRef<number | null>(null)
  const targetKey = shallowRef<number | null>(null)
  const indexOf = (key: number | null): number => rows().findIndex(row => row.key === key)

  const endDrag = (): void => {
    draggedKey.value = null
    targetKey.value = null
  }

  return {
    dragClass(key: number): string | undefined {
      if (key === draggedKey.value) return 'is-dragging'
      if (key !== targetKey.value) return undefined
      return indexOf(draggedKey.value) < indexOf(key) ? 'drop-after' : 'drop-before'
    },

    startDrag(key: number, label: string, { target, currentTarget, dataTransfer }: DragEvent): void {
      // Selected text can be dragged too.
      if (target !== currentTarget) return
      draggedKey.value = key
      whenDragEnds(endDrag)
      if (dataTransfer) dataTransfer.effectAllowed = 'move'
      // A picture of the whole row would hide the line that marks its new place.
      setDragImage(dataTransfer, label)
    },

    dragOver(key: number, event: DragEvent): void {
      if (draggedKey.value === null) return
      event.preventDefault()
      if (event.dataTransfer) event.dataTransfer.dropEffect = 'move'
      targetKey.value = key
    },

    /** The listener for the whole list. */
    dragLeave({ currentTarget, relatedTarget }: DragEvent): void {
      const isInside =
        currentTarget instanceof Node &&
        relatedTarget instanceof Node &&
        currentTarget.contains(relatedTarget)
      if (!isInside) targetKey.value = null
    },

    drop(key: number, event: DragEvent): void {
      if (draggedKey.value === null) return
      event.preventDefault()
      const from = indexOf(draggedKey.value)
      endDrag()
      if (from !== -1) move(from, indexOf(key))
    },
  }
}
