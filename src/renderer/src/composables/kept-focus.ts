// A control that goes takes the focus with it. Without a focus, keys would do nothing.

import { nextTick, type Ref, type WatchSource, watch } from 'vue'

type Place = Readonly<Ref<HTMLElement | null>>

/** After an action that may have removed the button which was pressed. */
export const keepFocus = async (
  fallback: () => Readonly<{ focus: (options?: FocusOptions) => void }> | null | undefined,
  options?: FocusOptions,
): Promise<void> => {
  await nextTick()
  if (document.activeElement === document.body) fallback()?.focus(options)
}

/** Comes into view only for whoever uses the keyboard. What others look at stands still. */
export const focusInPlace = (element: HTMLElement): void => {
  element.focus({ preventScroll: true })
  if (element.matches(':focus-visible')) element.scrollIntoView({ block: 'nearest', inline: 'nearest' })
}

/** For a change that may come from elsewhere. The keyboard goes on from `next`, which can take the focus. */
export const useKeptFocus = (place: Place, change: WatchSource, next = place): void => {
  watch(change, async () => {
    const hadFocus = place.value?.contains(document.activeElement)
    const dialog = place.value?.closest<HTMLElement>('[role="dialog"]')
    await nextTick()
    // The host may have given it to the place where the user goes on.
    if (!hadFocus || document.activeElement !== document.body) return
    // The place itself can go, such as a list with its last row.
    const target = next.value ?? dialog
    target?.focus({ preventScroll: true })
  })
}
