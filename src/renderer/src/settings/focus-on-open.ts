// Scrolls to a setting that was requested by name, and focuses its first control.

import { nextTick, type Ref, watch } from 'vue'

export type FocusRequest = Readonly<{ target: string }>

/** The requests that have been handled. A page is mounted each time it shows, but handles a request once. */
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
