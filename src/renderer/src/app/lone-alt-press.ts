import { useEventListener } from '@vueuse/core'

/** Calls back when Alt is pressed and released with nothing between, which asks for the menu of the application. */
export const useLoneAltPress = (pressed: () => void): void => {
  let isLone = false
  const stop = (): void => {
    isLone = false
  }
  useEventListener(
    'keydown',
    ({ key, repeat, ctrlKey, metaKey, shiftKey }) => {
      isLone = key === 'Alt' && (isLone || !repeat) && !ctrlKey && !metaKey && !shiftKey
    },
    { capture: true },
  )
  useEventListener(['pointerdown', 'wheel', 'blur'], stop, { capture: true, passive: true })
  useEventListener(
    'keyup',
    event => {
      if (event.key !== 'Alt' || !isLone) return
      stop()
      // The browser would take the focus to a menu of its own.
      event.preventDefault()
      pressed()
    },
    { capture: true },
  )
}
