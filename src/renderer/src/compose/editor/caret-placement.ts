// Where the caret goes when the user has not put it anywhere.

import { findQuoteBoundary } from '../body/quote-boundary.ts'
import type { ComposerContext } from '../composer-context.ts'
import { findSignature, listSignatureBlocks } from '../signatures/signature-placement.ts'
import { captureRangeIn, rangeAtEnd, restoreSelection } from './links/links.ts'

export const createCaretPlacement = ({ editor }: Pick<ComposerContext, 'editor'>) => {
  /** Puts a caret at the end of the body if it has the focus without one. */
  const ensureSelectionAnchoredInEditor = (): void => {
    const body = editor.value
    if (body && document.activeElement === body && !captureRangeIn(body))
      restoreSelection(body, rangeAtEnd(body))
  }

  return {
    ensureSelectionAnchoredInEditor,

    /** Where the user goes on writing. */
    parkCaretBeforeSignature(): void {
      const end = editor.value && findEndOfOwnWords(editor.value)
      if (!end) {
        ensureSelectionAnchoredInEditor()
        return
      }
      let first: Node = end
      while (first.previousSibling && isEmptyLine(first.previousSibling)) first = first.previousSibling
      const caret = document.createRange()
      caret.setStartBefore(first)
      getSelection()?.removeAllRanges()
      getSelection()?.addRange(caret)
    },
  }
}

/** Text may follow below a block quote, but not below the message that is answered. */
const findEndOfOwnWords = (body: Element): Element | undefined => {
  const signature = findSignature(body) ?? listSignatureBlocks(body)[0]
  if (signature) return signature
  const quote = findQuoteBoundary(body)
  return quote?.kind === 'foreign_container' ? undefined : quote?.element
}

/** Blanks between two blocks count too, but no text that lies in no block. */
const isEmptyLine = (node: Node): boolean =>
  node instanceof Element
    ? node.matches('div, p') && /^(?:\s|<br[^>]*>)*$/.test(node.innerHTML)
    : !node.textContent?.trim()
