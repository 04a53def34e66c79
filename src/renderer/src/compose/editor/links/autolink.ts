import { findStrictLinks } from '#renderer/core/html/link-detection.ts'
import { CONTINUES_ADDRESS, showsOwnAddress } from './address-links.ts'
import { captureRangeIn, findAnchorInRange } from './links.ts'

/** Turns the web address that ends at the caret into a link, in one step of undo. The caret stays where it is. */
export const autolinkBeforeCaret = (editor: HTMLElement): void => {
  const caret = captureRangeIn(editor)
  const selection = editor.ownerDocument.getSelection()
  if (!selection || !caret?.collapsed || findAnchorInRange(caret)) return
  const { startContainer: text, startOffset: end } = caret
  if (!(text instanceof Text)) return
  const word =
    text.data
      .slice(0, end)
      .split(/[\s<>"']/)
      .at(-1) ?? ''
  const earlier = word.length === end && CONTINUES_ADDRESS.test(word) ? findLinkBefore(text) : null
  const earlierText = earlier?.textContent ?? ''
  const [link] = findStrictLinks(earlierText + word)
  if (!link || link.length <= earlierText.length) return

  const start = end - word.length + link.index
  const linkEnd = start + link.length - earlierText.length
  selection.setBaseAndExtent(earlier ?? text, start, text, linkEnd)
  editor.ownerDocument.execCommand('createLink', false, link.href)
  const anchor = findAnchorInRange(selection.getRangeAt(0))
  anchor?.setAttribute('rel', 'noopener noreferrer')
  // Punctuation behind the address is no part of the link, and the caret stands behind it.
  const next = anchor?.nextSibling
  if (next instanceof Text) selection.collapse(next, end - linkEnd)
  else selection.collapseToEnd()
}

/** A link whose address goes on in this text. */
const findLinkBefore = ({ previousSibling }: Text): HTMLAnchorElement | null =>
  previousSibling instanceof HTMLAnchorElement && showsOwnAddress(previousSibling) ? previousSibling : null
