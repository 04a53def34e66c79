// While something takes over the keyboard, such as a dialog or the recorder of a new shortcut, no shortcut runs.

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
