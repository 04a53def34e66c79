// Handles Enter in the text field: it sends the prompt or begins a new line.

import { belongsToInputMethod } from '#renderer/core/keymap/input-method.ts'

/** A text that is scrolled to within this distance of its end stays at the end. */
const NEAR_END_PX = 50

export const createTextKeys = (send: () => void) => {
  /** Some input methods end with an Enter that is no longer marked as theirs. */
  let isComposing = false

  return {
    onCompositionStart(): void {
      isComposing = true
    },
    onCompositionEnd(): void {
      isComposing = false
    },
    onKeydown(event: KeyboardEvent): void {
      // A menu has already handled the key.
      if (event.key !== 'Enter' || event.defaultPrevented || isComposing || belongsToInputMethod(event))
        return
      event.preventDefault()
      if (event.shiftKey || event.ctrlKey || event.metaKey)
        insertLineBreak(event.currentTarget as HTMLTextAreaElement)
      // Ignores a key that is still held since it chose something in a menu, or opened this screen.
      else if (!event.repeat) send()
    },
  }
}

/** Inserts a line break, and keeps the scroll position in a long text. */
const insertLineBreak = (target: HTMLTextAreaElement): void => {
  const { scrollTop, scrollHeight, clientHeight } = target
  const isNearEnd = scrollHeight - clientHeight - scrollTop < NEAR_END_PX
  // Can be undone, unlike setting a new value.
  document.execCommand('insertText', false, '\n')
  target.scrollTop = isNearEnd ? target.scrollHeight : scrollTop
}
