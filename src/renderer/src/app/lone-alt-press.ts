import { useEventListener } from '@vueuse/core'

/** Calls back when Alt is pressed and released with nothing in between, which opens the menu of the application. */
export const useLoneAltPress = (pressed: () => void): void => {
  let lonePress: KeyboardEvent | null = null
  const stop = (): void => {
    lonePress = null
  }
  useEventListener(
    'keydown',
    event => {
      const { key, repeat, ctrlKey, metaKey, shiftKey } = event
      const isLone = key === 'Alt' && (lonePress || !repeat) && !ctrlKey && !metaKey && !shiftKey
      lonePress = isLone ? event : null
    },
    { capture: true },
  )
  useEventListener(['pointerdown', 'wheel', 'blur'], stop, { capture: true, passive: true })
  useEventListener(
    'keyup',
    event => {
      if (event.key !== 'Alt' || !lonePress) return
      // A recorder of new shortcuts uses this key too.
      const isTaken = lonePress.defaultPrevented
      stop()
      // Otherwise the browser would move the focus to a menu of its own.
      event.preventDefault()
      if (!isTaken) pressed()
    },
    { capture: true },
  )
}
