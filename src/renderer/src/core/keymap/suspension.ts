// While something takes over the keyboard, such as a dialog or the recorder of a new shortcut, no shortcut runs.

import { refAutoReset } from '@vueuse/core'
import { computed, onScopeDispose, ref, type WatchSource, watch } from 'vue'

const suspensions = ref(0)

export const areShortcutsSuspended = computed(() => suspensions.value > 0)

/** Answers how to end the suspension. Shortcuts run again when everyone has ended theirs. */
export const acquireShortcutSuspension = (): (() => void) => {
  let isHeld = true
  suspensions.value += 1
  return () => {
    if (!isHeld) return
    isHeld = false
    suspensions.value -= 1
  }
}

/** So long somebody may type on before they see that the screen has changed. */
const UNNOTICED_MS = 2000

/** Set it when the screen changes by itself under a field. Keys then count as typed there, until the user clicks. */
export const hasFieldJustGone = refAutoReset(false, UNNOTICED_MS)

/** For a component that takes over the keyboard while it is open. */
export const useShortcutSuspension = (isOpen: WatchSource<boolean>): void => {
  let release: (() => void) | undefined
  const hold = (wanted: boolean) => {
    release?.()
    release = wanted ? acquireShortcutSuspension() : undefined
  }
  watch(isOpen, hold, { immediate: true, flush: 'sync' })
  onScopeDispose(() => hold(false))
}
