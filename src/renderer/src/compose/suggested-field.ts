import { useTimeoutFn } from '@vueuse/core'
import { ref } from 'vue'

/** Far more than a name and an address. With a whole document in it, a field takes seconds for each letter. */
export const MAX_TYPED_LENGTH = 1000

/** Whoever comes back into the field at once finds the suggestions still open. */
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

  /** A blank would match every name of two words, and Tab would then pick the first of them. */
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
    /** When a suggestion is picked: a close that is on its way no longer comes. */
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
