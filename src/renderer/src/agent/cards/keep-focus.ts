import { nextTick, type Ref, type WatchSource, watch } from 'vue'

/** A control that goes takes the focus with it. The keyboard then goes on from the card, which can take the focus. */
export const useKeptFocus = (card: Readonly<Ref<HTMLElement | null>>, change: WatchSource): void => {
  watch(change, async () => {
    const hadFocus = card.value?.contains(document.activeElement)
    await nextTick()
    if (hadFocus && !card.value?.contains(document.activeElement)) card.value?.focus({ preventScroll: true })
  })
}
