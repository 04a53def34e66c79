import { type Ref, watch } from 'vue'
import { keepFocus } from './kept-focus.ts'

/**
 * Gives the focus to the button that opens a column when the column closes. One that was open from the start has no
 * earlier focus to give back.
 */
export const useFocusAfterClose = (
  isOpen: () => boolean | undefined,
  opener: Readonly<Ref<HTMLElement | null>>,
): void => {
  watch(
    isOpen,
    open => {
      if (!open) void keepFocus(() => opener.value)
    },
    { flush: 'post' },
  )
}
