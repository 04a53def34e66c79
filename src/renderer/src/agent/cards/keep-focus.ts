import { nextTick, type Ref, type WatchSource, watch } from 'vue'

/** A control that goes takes the focus with it. The keyboard then goes on from the card, which can take the focus. */
export const useKeptFocus = (card: Readonly<Ref<HTMLElement | null>>, change: WatchSource): void => {
  watch(change, async () => {
    const hadFocus = card.value?.contains(document.activeElement)
    await nextTick()
    // The host may have given it to the place where the user goes on.
    if (hadFocus && document.activeElement === document.body) card.value?.focus({ preventScroll: true })
  })
}
