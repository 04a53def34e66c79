import { removeClipboardComments } from '#renderer/core/html/clipboard-comments.ts'
import {
  listElements,
  parseInertBody,
  removeAttribute,
  removeElement,
  selectAll,
} from '#renderer/core/html/dom-access.ts'
import { normalizeEditorHtml } from '#renderer/core/html/editor-html.ts'
import { convertForeignNewlines } from '#renderer/core/html/html-newlines.ts'
import { scrubHtml } from '#renderer/core/html/scrub-html.ts'
import { removeIdleSpans } from '../editor/idle-spans.ts'
import { addLineAfterBox } from '../editor/line-after-box.ts'
import { replaceEmojiPictures } from '../editor/pasting/pasted-emoji.ts'
import { replaceHighlights } from '../editor/pasting/pasted-highlights.ts'
import { removePageLayout } from '../editor/pasting/pasted-layout.ts'
import { unmarkSignatures } from './signature-placement.ts'

const REMOVED = 'script, style, iframe, object, embed, form, input, link, meta'

/**
 * Cleans pasted HTML: it keeps the text, its structure and its links, but not the look that it had elsewhere. `text` is
 * the same content as plain text, if there is any.
 */
export const cleanPastedHtml = (html: string, text: string, allowImages: boolean): string => {
  const body = parseInertBody(scrubHtml(html))
  unmarkSignatures(body)
  removePageLayout(body)
  replaceEmojiPictures(body)
  replaceHighlights(body)
  for (const element of selectAll(body, allowImages ? REMOVED : `${REMOVED}, img`)) removeElement(element)
  removeClipboardComments(body)
  for (const element of listElements(body)) {
    removeAttribute(element, 'style')
    removeAttribute(element, 'class')
  }
  removeIdleSpans(body)
  convertForeignNewlines(body, html, text)
  addLineAfterBox(body, false)
  return normalizeEditorHtml(body.innerHTML)
}
