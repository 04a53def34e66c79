// Keeps the letters that a user types before the requested composer is ready, and puts them into its first field.

import { useEventListener } from '@vueuse/core'
import { nextTick, watch } from 'vue'
import { belongsToInputMethod } from '#renderer/core/keymap/input-method.ts'
import { focusIsTextField } from '../mail-contexts.ts'

/** `isComposerDue` is true from the key press until the composer closes. Only keys in the mail screen are kept. */
export const keepEarlyTyping = (isComposerDue: () => boolean, isMailShown: () => boolean): void => {
  let typed = ''
  let hasComposerTaken = false
  watch(
    isComposerDue,
    () => {
      typed = ''
      hasComposerTaken = false
    },
    { flush: 'sync' },
  )

  const onKeydown = (event: KeyboardEvent): void => {
    const { key, ctrlKey, metaKey, altKey } = event
    // The key press that has requested the composer is handled already, and must not be kept.
    if (event.defaultPrevented || !isComposerDue() || hasComposerTaken || focusIsTextField()) return
    if (!isMailShown()) return
    if (ctrlKey || metaKey || altKey || belongsToInputMethod(event)) return
    if (key === 'Backspace') typed = typed.slice(0, -1)
    else if (key.length === 1) typed += key
    else return
    event.preventDefault()
    event.stopImmediatePropagation()
  }

  const onFocusin = async ({ target }: FocusEvent): Promise<void> => {
    if (!isComposerDue() || hasComposerTaken) return
    if (!(target instanceof Element && target.closest('.composer-pane'))) return
    hasComposerTaken = true
    const text = typed
    if (!text) return
    // The field is still being filled. No key press comes in between.
    await nextTick()
    await nextTick()
    if (document.activeElement === target) document.execCommand('insertText', false, text)
  }

  useEventListener(window, 'keydown', onKeydown, { capture: true })
  useEventListener(window, 'focusin', event => void onFocusin(event))
}
