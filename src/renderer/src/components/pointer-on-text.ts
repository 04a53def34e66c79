import { ref } from 'vue'

/**
 * Tells whether the pointer is on text, for a row that can be dragged and holds text to write or to copy. Use
 * `followPointer` for the row's pointer moves.
 */
export const usePointerOnText = (textSelector = 'input, textarea') => {
  /**
   * Whether the mouse selects text instead of dragging. It still does so when it leaves the field with its button held.
   */
  const isPointerOnText = ref(false)
  return {
    isPointerOnText,
    followPointer({ target, buttons }: PointerEvent): void {
      if (buttons === 0)
        isPointerOnText.value = target instanceof Element && target.closest(textSelector) !== null
    },
  }
}
