// Whoever asks for a composer by key writes on at once. The letters that are faster than its field go into it.

import { useEventListener } from '@vueuse/core'
import { nextTick, watch } from 'vue'
import { belongsToInputMethod } from '#renderer/core/keymap/input-method.ts'
import { focusIsTextField } from '../mail-contexts.ts'

/**
 * `isComposerDue` is true from the key press until the composer goes. Its field gets no focus while the user is in another
 * mode, whose keys are not for it.
 */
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
    // The press that has asked for the composer comes here too.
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
    // It still fills itself. No key press comes in between.
    await nextTick()
    await nextTick()
    if (document.activeElement === target) document.execCommand('insertText', false, text)
  }

  useEventListener(window, 'keydown', onKeydown, { capture: true })
  useEventListener(window, 'focusin', event => void onFocusin(event))
}
