import { type Ref, watch } from 'vue'
import { keepFocus } from './kept-focus.ts'

/** A column that was open from the start has nobody to give the focus back to. The button that opens it gets it then. */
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
