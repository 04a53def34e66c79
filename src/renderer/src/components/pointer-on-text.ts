import { ref } from 'vue'

/** For a row that can be dragged, and holds text fields. Give it `followPointer` for its pointer moves. */
export const usePointerOnText = () => {
  /** There the mouse selects text, and does so also when it leaves the field with its button held. */
  const isPointerOnText = ref(false)
  return {
    isPointerOnText,
    followPointer({ target, buttons }: PointerEvent): void {
      if (buttons === 0)
        isPointerOnText.value = target instanceof Element && target.matches('input, textarea')
    },
  }
}
