import { useEventListener } from '@vueuse/core'
import { watch } from 'vue'
import { useScreenShown } from '#renderer/core/shell-host.ts'

/** The window or the screen shows again. Meanwhile the user can have changed things on another device. */
export const whenUserIsBack = (catchUp: () => void, isShown = useScreenShown()): void => {
  const catchUpIfShown = (): void => {
    if (isShown()) catchUp()
  }
  watch(isShown, catchUpIfShown)
  /** Whoever clicks into the frame of a message and back has not been away. */
  let isInFrame = false
  useEventListener('blur', () => {
    isInFrame = document.hasFocus()
  })
  useEventListener('focus', () => {
    if (!isInFrame) catchUpIfShown()
    isInFrame = false
  })
}
