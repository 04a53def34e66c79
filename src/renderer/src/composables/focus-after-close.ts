import { nextTick, type Ref, watch } from 'vue'

/** A column that was open from the start has nobody to give the focus back to. The button that opens it gets it then. */
export const useFocusAfterClose = (
  isOpen: () => boolean | undefined,
  opener: Readonly<Ref<HTMLElement | null>>,
): void => {
  watch(
    isOpen,
    async open => {
      if (open) return
      await nextTick()
      if (document.activeElement === document.body) opener.value?.focus()
    },
    { flush: 'post' },
  )
}
