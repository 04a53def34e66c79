import { useEventListener } from '@vueuse/core'
import { watch } from 'vue'
import { useScreenShown } from '#renderer/core/shell-host.ts'

const SHORT_STAY_MS = 60_000

/**
 * Runs when the user comes back to the window or the screen. Meanwhile they can have changed things on another device.
 */
export const whenUserIsBack = (catchUp: () => void, isShown = useScreenShown()): void => {
  const catchUpIfShown = (): void => {
    if (isShown()) catchUp()
  }
  watch(isShown, catchUpIfShown)
  /**
   * When the window lost the focus to a frame, such as the body of a message. A user who is soon back from there has
   * not been away. Later they may have been: a window that is left from the frame does not tell.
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
