// A setting that was asked for by name comes into view, and its first control gets the focus.

import { nextTick, type Ref, watch } from 'vue'

export type FocusRequest = Readonly<{ target: string }>

/** A page is made anew each time it shows, but answers a request once. */
const answered = new WeakSet<FocusRequest>()

export const useFocusOnOpen = (
  request: () => FocusRequest | null,
  target: string,
  group: Readonly<Ref<HTMLElement | null>>,
): void => {
  const focusGroup = async (asked: FocusRequest | null) => {
    if (asked?.target !== target || answered.has(asked)) return
    answered.add(asked)
    // The dialog takes the focus when it opens.
    await nextTick()
    group.value?.scrollIntoView({ block: 'center' })
    group.value?.querySelector('button')?.focus({ preventScroll: true })
  }
  watch(request, focusGroup, { immediate: true, flush: 'post' })
}
