import { useTimeoutFn } from '@vueuse/core'
import { ref } from 'vue'

/** Far longer than a name and an address. A field that holds a whole document takes seconds for each letter. */
export const MAX_TYPED_LENGTH = 1000

/** When the focus returns to the field at once, the suggestions are still open. */
const CLOSE_AFTER_BLUR_MS = 150

export type SuggestedField = ReturnType<typeof useSuggestedField>

/** The text of a field that suggests people, and whether the suggestions are to show. */
export const useSuggestedField = () => {
  const text = ref('')
  const showsSuggestions = ref(false)

  const closeSuggestions = (): void => {
    showsSuggestions.value = false
  }
  const closing = useTimeoutFn(closeSuggestions, CLOSE_AFTER_BLUR_MS, { immediate: false })
  const keepOpen = (): void => closing.stop()

  /**
   * Shows the suggestions for a text, but not for a blank: that matches every name of two words, and Tab would pick the
   * first.
   */
  const suggest = (): void => {
    showsSuggestions.value = text.value.trim() !== ''
  }

  return {
    text,
    showsSuggestions,
    closeSuggestions,
    setText(value: string): void {
      text.value = value
      suggest()
    },
    /** Call it when a suggestion is picked: the list stays open although the field has lost the focus. */
    keepOpen,
    onFocus(): void {
      keepOpen()
      suggest()
    },
    onBlur(): void {
      closing.start()
    },
  }
}
