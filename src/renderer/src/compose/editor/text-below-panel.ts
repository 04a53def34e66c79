// Keeps caret and selection working below the assistant's panel, which stands above an answer. It is in the editor but
// not editable. The browser moves no caret over it, and edits only the end of a selection that begins before it, such
// as that of everything.

import { useEventListener } from '@vueuse/core'
import { parseEvent } from '#renderer/core/keymap/combo.ts'
import { isInsideAiWriteAnchor } from '../ai-write/marks.ts'
import type { ComposerContext } from '../composer-context.ts'
import type { createBodySelection } from './body-selection.ts'
import { captureRangeIn, restoreSelection } from './links/links.ts'

/** The place behind the panel, which is the first child. */
const TEXT_START = 1

export const createTextBelowPanel = (composer: ComposerContext<typeof createBodySelection>) => {
  const { editor, bodyArea, aiSession, actions } = composer
  const findBodyBelowPanel = (): HTMLElement | null =>
    aiSession.anchorEl && editor.value?.firstChild === aiSession.anchorEl ? editor.value : null

  useEventListener(document, 'selectionchange', () => {
    const [body, selection] = [findBodyBelowPanel(), getSelection()]
    // Scripts see such a selection as a caret at its end.
    if (!body || selection?.type !== 'Range' || !selection.isCollapsed) return
    const [range] = selection.getComposedRanges()
    if (range?.startContainer === body && range.startOffset < TEXT_START)
      selection.setBaseAndExtent(body, TEXT_START, range.endContainer, range.endOffset)
  })

  return {
    /** Moves the caret back into the text after a click on the panel beside its controls. */
    moveCaretOutOfPanel(): void {
      const body = editor.value
      const range = body && captureRangeIn(body)
      if (body && range?.collapsed && isInsideAiWriteAnchor(range.startContainer))
        restoreSelection(body, actions.lastBodyRange())
    },

    /** Handles the keys that select all text or move to its start. Returns whether this was one of them. */
    offerKeyToTextBelowPanel(event: KeyboardEvent): boolean {
      const { mod, shift, alt, key } = parseEvent(event)
      const isForAll = mod && !shift && key === 'a'
      const isForStart = (mod && key === 'home') || (event.metaKey && key === 'arrowup')
      const body = !alt && (isForAll || isForStart) ? findBodyBelowPanel() : null
      if (!body) return false
      const selection = getSelection()
      // Done at once, because the next key can come before the event of the selection.
      if (isForAll) selection?.setBaseAndExtent(body, TEXT_START, body, body.childNodes.length)
      else {
        selection?.[shift ? 'extend' : 'collapse'](body, TEXT_START)
        bodyArea.value?.scrollTo({ top: 0 })
      }
      return true
    },
  }
}
