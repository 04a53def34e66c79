// Links that are pasted into the text of another one. The recipient's mail program would end the outer one there.

import { AI_WRITE_BLOCK_CONTENT_SELECTOR } from '../../ai-write/marks.ts'
import { elementAt } from '../element-at.ts'
import { EMPHASIS, nameFontIn } from '../inserted-font.ts'
import { captureRangeIn, restoreSelection } from '../links/links.ts'

/**
 * What follows in the link at `place` becomes a link of its own, at the end of `content`, and the old text is selected.
 * Answers whether there was any.
 */
export const takeRestOfLink = (editor: HTMLElement, place: Range, content: HTMLElement): boolean => {
  const link = elementAt(place.commonAncestorContainer)?.closest('a[href]')
  // For whole lines the browser does it by itself.
  const isWithinLine = content.querySelector(AI_WRITE_BLOCK_CONTENT_SELECTOR) === null
  if (!link || !isWithinLine || !content.querySelector('a[href]')) return false
  const rest = new Range()
  rest.selectNodeContents(link)
  rest.setStart(place.endContainer, place.endOffset)
  const words = rest.cloneContents()
  // The browser would put a line or a picture of it behind the paragraph.
  if (words.textContent === '' || words.querySelector('br, img')) return false
  const restOfLink = link.cloneNode() as Element
  restOfLink.append(words)
  // Bold text around the link ends before what is pasted.
  nameFontIn(restOfLink, link, editor, EMPHASIS)
  content.append(restOfLink)
  const replaced = place.cloneRange()
  replaced.setEnd(rest.endContainer, rest.endOffset)
  restoreSelection(editor, replaced)
  return true
}

/** Once all of it is in the text: typing goes on before that link. */
export const leaveRestOfLink = (editor: HTMLElement): void => {
  const caret = captureRangeIn(editor)
  const before = caret?.startContainer.childNodes[caret.startOffset - 1]
  const link = elementAt(caret?.startContainer)?.closest('a') ?? before
  if (!link) return
  const place = new Range()
  place.setStartBefore(link)
  restoreSelection(editor, place)
}
