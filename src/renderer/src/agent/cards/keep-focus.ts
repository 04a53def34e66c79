import { nextTick, type Ref, type WatchSource, watch } from 'vue'

type Place = Readonly<Ref<HTMLElement | null>>

/** A control that goes takes the focus with it. The keyboard then goes on from `next`, which can take the focus. */
export const useKeptFocus = (card: Place, change: WatchSource, next = card): void => {
  watch(change, async () => {
    const hadFocus = card.value?.contains(document.activeElement)
    await nextTick()
    // The host may have given it to the place where the user goes on.
    if (hadFocus && document.activeElement === document.body) next.value?.focus({ preventScroll: true })
  })
}
