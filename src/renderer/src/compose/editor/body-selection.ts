// Remembers what the user has selected in the body. A menu or another field takes the focus, and the selection is
// needed again afterwards.

import { useEventListener } from '@vueuse/core'
import { isInsideAiWriteAnchor } from '../ai-write/marks.ts'
import type { ComposerContext } from '../composer-context.ts'
import { captureRangeIn, restoreSelection } from './links/links.ts'

export const createBodySelection = ({ editor }: ComposerContext) => {
  let bodyRange: Range | null = null

  /** The last selection in the body, or null when its text is gone. */
  const lastBodyRange = (): Range | null =>
    bodyRange && editor.value?.contains(bodyRange.commonAncestorContainer) ? bodyRange.cloneRange() : null

  /** Remembers the present selection at once. The browser's event comes too late for code that gives the focus back. */
  const rememberBodyRange = (): void => {
    const range = editor.value && captureRangeIn(editor.value)
    if (range && !isInsideAiWriteAnchor(range.startContainer)) bodyRange = range
  }

  /** Moves the focus into the text, with the last selection there, if another field has it. */
  const focusBody = (): void => {
    const body = editor.value
    if (body && (document.activeElement !== body || !captureRangeIn(body)))
      restoreSelection(body, lastBodyRange())
  }

  useEventListener(document, 'selectionchange', rememberBodyRange)

  return { lastBodyRange, rememberBodyRange, focusBody }
}
