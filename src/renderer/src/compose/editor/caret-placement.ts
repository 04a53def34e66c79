// Puts the caret where the user expects it when they have not put it anywhere.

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

    /** Puts the caret where the user goes on writing: above the signature or the quote. */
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

/** The element that follows the user's own words. None for a block quote, below which text may follow. */
const findEndOfOwnWords = (body: Element): Element | undefined => {
  const signature = findSignature(body) ?? listSignatureBlocks(body)[0]
  if (signature) return signature
  const quote = findQuoteBoundary(body)
  return quote?.kind === 'foreign_container' ? undefined : quote?.element
}

/** Whether a node is an empty line. Blanks between two blocks count too. */
const isEmptyLine = (node: Node): boolean =>
  node instanceof Element
    ? node.matches('div, p') && /^(?:\s|<br[^>]*>)*$/.test(node.innerHTML)
    : !node.textContent?.trim()
