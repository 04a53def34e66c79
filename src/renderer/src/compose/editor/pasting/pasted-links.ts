// Handles links that are pasted into the text of another link. The recipient's mail program would end the outer one
// there.

import { AI_WRITE_BLOCK_CONTENT_SELECTOR } from '../../ai-write/marks.ts'
import { elementAt } from '../element-at.ts'
import { EMPHASIS, writeFontIn } from '../inserted-font.ts'
import { captureRangeIn, restoreSelection } from '../links/links.ts'

/**
 * Appends the rest of the link at `place` to `content`, as a link of its own, and selects the old text. Returns whether
 * there was any.
 */
export const appendRestOfLink = (editor: HTMLElement, place: Range, content: HTMLElement): boolean => {
  const link = elementAt(place.commonAncestorContainer)?.closest('a[href]')
  // For whole lines the browser does this itself.
  const isWithinLine = content.querySelector(AI_WRITE_BLOCK_CONTENT_SELECTOR) === null
  if (!link || !isWithinLine || !content.querySelector('a[href]')) return false
  const rest = new Range()
  rest.selectNodeContents(link)
  rest.setStart(place.endContainer, place.endOffset)
  const words = rest.cloneContents()
  // The browser would put a line or a picture of the rest behind the paragraph.
  if (words.textContent === '' || words.querySelector('br, img')) return false
  const restOfLink = link.cloneNode() as Element
  restOfLink.append(words)
  // Bold text around the link ends before what is pasted.
  writeFontIn(restOfLink, link, editor, EMPHASIS)
  content.append(restOfLink)
  const replaced = place.cloneRange()
  replaced.setEnd(rest.endContainer, rest.endOffset)
  restoreSelection(editor, replaced)
  return true
}

/** Puts the caret before the rest of the link, once all of it is in the text. */
export const putCaretBeforeRestOfLink = (editor: HTMLElement): void => {
  const caret = captureRangeIn(editor)
  const before = caret?.startContainer.childNodes[caret.startOffset - 1]
  const link = elementAt(caret?.startContainer)?.closest('a') ?? before
  if (!link) return
  const place = new Range()
  place.setStartBefore(link)
  restoreSelection(editor, place)
}
