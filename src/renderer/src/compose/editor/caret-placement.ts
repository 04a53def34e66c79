// Where the caret goes when the user has not put it anywhere.

import type { ComposerContext } from '../composer-context.ts'
import { findSignature } from '../signatures/signature-placement.ts'
import { captureRangeIn, rangeAtEnd, restoreSelection } from './links.ts'

export const createCaretPlacement = ({ editor }: Pick<ComposerContext, 'editor'>) => {
  const ensureSelectionAnchoredInEditor = (): void => {
    const body = editor.value
    if (body && document.activeElement === body && !captureRangeIn(body))
      restoreSelection(body, rangeAtEnd(body))
  }

  return {
    ensureSelectionAnchoredInEditor,

    parkCaretBeforeSignature(): void {
      const signature = editor.value && findSignature(editor.value)
      if (!signature) {
        ensureSelectionAnchoredInEditor()
        return
      }
      let first = signature
      while (first.previousElementSibling && isEmptyLine(first.previousElementSibling))
        first = first.previousElementSibling
      const caret = document.createRange()
      caret.setStartBefore(first)
      getSelection()?.removeAllRanges()
      getSelection()?.addRange(caret)
    },
  }
}

const isEmptyLine = (element: Element): boolean =>
  element.matches('div, p') && /^(?:\s|<br[^>]*>)*$/.test(element.innerHTML)
