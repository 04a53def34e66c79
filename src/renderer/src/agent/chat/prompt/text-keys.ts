// What Enter does in the box: it sends, or begins a new line.

import { belongsToInputMethod } from '#renderer/core/keymap/input-method.ts'

/** Within this distance of its end, a long text stays at its end. */
const NEAR_END_PX = 50

export const createTextKeys = (send: () => void) => {
  /** Some input methods end with an Enter that no longer says that it is theirs. */
  let isComposing = false

  return {
    onCompositionStart(): void {
      isComposing = true
    },
    onCompositionEnd(): void {
      isComposing = false
    },
    onKeydown(event: KeyboardEvent): void {
      // A menu has taken the key.
      if (event.key !== 'Enter' || event.defaultPrevented || isComposing || belongsToInputMethod(event))
        return
      event.preventDefault()
      if (event.shiftKey || event.ctrlKey || event.metaKey)
        insertLineBreak(event.currentTarget as HTMLTextAreaElement)
      // The press that has chosen something in a menu, or has led here, can still be held.
      else if (!event.repeat) send()
    },
  }
}

/** Like Enter in any other text, but the place in a long text stays in sight. */
const insertLineBreak = (target: HTMLTextAreaElement): void => {
  const { scrollTop, scrollHeight, clientHeight } = target
  const isNearEnd = scrollHeight - clientHeight - scrollTop < NEAR_END_PX
  // Unlike a new value, this can be undone.
  document.execCommand('insertText', false, '\n')
  target.scrollTop = isNearEnd ? target.scrollHeight : scrollTop
}
