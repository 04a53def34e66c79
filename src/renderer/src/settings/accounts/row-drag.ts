// Puts the accounts in another order, with the mouse or with the arrow keys. The rows move at once.

import { useEventListener } from '@vueuse/core'
import { nextTick, onScopeDispose, ref, watch } from 'vue'
import type { AccountList } from './account-list.ts'

export const useRowDrag = (list: AccountList) => {
  const { accounts } = list
  const draggedId = ref<string | null>(null)
  const indexOf = (accountId: string | null): number => accounts.value.findIndex(({ id }) => id === accountId)

  const endDrag = (event?: DragEvent): void => {
    if (draggedId.value === null) return
    draggedId.value = null
    // Escape ends a drag like this, and so does leaving the window.
    if (!event || event.dataTransfer?.dropEffect === 'none') list.cancelAccountDrag()
    else list.onAccountDragEnd()
  }
  onScopeDispose(endDrag)
  // A removed row gets no event when its drag ends.
  watch(accounts, () => indexOf(draggedId.value) === -1 && endDrag())

  /** Lets a row be dropped anywhere in the window. After a long jump of the pointer, only "dragenter" comes. */
  const acceptRow = (event: DragEvent): void => {
    if (draggedId.value === null) return
    event.preventDefault()
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'move'
  }
  useEventListener(window, ['dragenter', 'dragover', 'drop'], acceptRow)

  return {
    draggedId,
    endDrag,

    startDrag({ target, currentTarget, dataTransfer }: DragEvent, accountId: string): void {
      // Selected text can be dragged too.
      if (target !== currentTarget) return
      if (dataTransfer) dataTransfer.effectAllowed = 'move'
      draggedId.value = accountId
      list.onAccountDragStart()
    },

    /** Handles the pointer over another row: the dragged one takes its place once the pointer has passed its middle. */
    dragOver(event: DragEvent, rowIndex: number): void {
      const from = indexOf(draggedId.value)
      if (from === -1 || rowIndex === from || !(event.currentTarget instanceof Element)) return
      const { top, height } = event.currentTarget.getBoundingClientRect()
      const isInLowerHalf = event.clientY > top + height / 2
      const gap = isInLowerHalf ? rowIndex + 1 : rowIndex
      const to = gap > from ? gap - 1 : gap
      if (draggedId.value !== null && to !== from) list.moveAccount(draggedId.value, to)
    },

    async moveByKey(accountId: string, step: 1 | -1): Promise<void> {
      const to = indexOf(accountId) + step
      if (to < 0 || to >= accounts.value.length) return
      const grip = document.activeElement
      list.onAccountDragStart()
      list.moveAccount(accountId, to)
      list.onAccountDragEnd()
      await nextTick()
      if (grip instanceof HTMLElement) grip.focus()
    },
  }
}
