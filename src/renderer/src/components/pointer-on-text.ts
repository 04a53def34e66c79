import { ref } from 'vue'

/** For a row that can be dragged, and holds texts to write or to copy. Give it `followPointer` for its pointer moves. */
export const usePointerOnText = (textSelector = 'input, textarea') => {
  /** There the mouse selects text, and does so also when it leaves the field with its button held. */
  const isPointerOnText = ref(false)
  return {
    isPointerOnText,
    followPointer({ target, buttons }: PointerEvent): void {
      if (buttons === 0)
        isPointerOnText.value = target instanceof Element && target.closest(textSelector) !== null
    },
  }
}
