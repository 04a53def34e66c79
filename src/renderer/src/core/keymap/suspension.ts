// While something takes over the keyboard, such as a dialog or the recorder of a new shortcut, no shortcut runs.

import { refAutoReset } from '@vueuse/core'
import { computed, onScopeDispose, ref, type WatchSource, watch } from 'vue'

const suspensions = ref(0)

export const areShortcutsSuspended = computed(() => suspensions.value > 0)

/** Suspends all shortcuts and returns how to end that. They run again when everyone has ended their suspension. */
export const acquireShortcutSuspension = (): (() => void) => {
  let isHeld = true
  suspensions.value += 1
  return () => {
    if (!isHeld) return
    isHeld = false
    suspensions.value -= 1
  }
}

/** How long somebody may type on before they see that the screen has changed. */
const UNNOTICED_MS = 2000

/**
 * Set when the screen changes by itself and takes away a field. For a moment, or until the user clicks, keys count as
 * typed there and run no shortcut.
 */
export const hasFieldJustGone = refAutoReset(false, UNNOTICED_MS)

/** Suspends all shortcuts while a component is open that takes over the keyboard. */
export const useShortcutSuspension = (isOpen: WatchSource<boolean>): void => {
  let release: (() => void) | undefined
  const hold = (wanted: boolean) => {
    release?.()
    release = wanted ? acquireShortcutSuspension() : undefined
  }
  watch(isOpen, hold, { immediate: true, flush: 'sync' })
  onScopeDispose(() => hold(false))
}
