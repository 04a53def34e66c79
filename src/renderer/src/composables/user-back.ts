import { useEventListener } from '@vueuse/core'
import { watch } from 'vue'
import { useScreenShown } from '#renderer/core/shell-host.ts'

const SHORT_STAY_MS = 60_000

/** The window or the screen shows again. Meanwhile the user can have changed things on another device. */
export const whenUserIsBack = (catchUp: () => void, isShown = useScreenShown()): void => {
  const catchUpIfShown = (): void => {
    if (isShown()) catchUp()
  }
  watch(isShown, catchUpIfShown)
  /**
   * Whoever clicks into the frame of a message and soon back has not been away. Later they may have: a window that is left
   * from the frame does not tell.
   */
  let enteredFrameMs = -Infinity
  useEventListener('blur', () => {
    enteredFrameMs = document.hasFocus() ? Date.now() : -Infinity
  })
  useEventListener('focus', () => {
    if (Date.now() - enteredFrameMs > SHORT_STAY_MS) catchUpIfShown()
    enteredFrameMs = -Infinity
  })
}
