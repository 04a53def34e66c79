// Moves the focus on when the focused control is removed. Without a focus, keys would do nothing.

import { nextTick, type Ref, type WatchSource, watch } from 'vue'

type Place = Readonly<Ref<HTMLElement | null>>

/** Focuses the fallback if an action has removed the button that was pressed. */
export const keepFocus = async (
  fallback: () => Readonly<{ focus: (options?: FocusOptions) => void }> | null | undefined,
  options?: FocusOptions,
): Promise<void> => {
  await nextTick()
  if (document.activeElement === document.body) fallback()?.focus(options)
}

/** Focuses an element, and scrolls to it only for people who use the keyboard. */
export const focusInPlace = (element: HTMLElement): void => {
  element.focus({ preventScroll: true })
  if (element.matches(':focus-visible')) element.scrollIntoView({ block: 'nearest', inline: 'nearest' })
}

/**
 * Keeps the focus in a place whose content changes, perhaps by itself: `next` gets the focus if the focused control is
 * removed.
 */
export const useKeptFocus = (place: Place, change: WatchSource, next = place): void => {
  watch(change, async () => {
    const hadFocus = place.value?.contains(document.activeElement)
    const dialog = place.value?.closest<HTMLElement>('[role="dialog"]')
    await nextTick()
    // The host may have given the focus to the place where the user goes on.
    if (!hadFocus || document.activeElement !== document.body) return
    // The place itself can be removed, such as a list with its last row.
    const target = next.value ?? dialog
    target?.focus({ preventScroll: true })
  })
}
