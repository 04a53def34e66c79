// How the assistant's writing panel marks its place in the editor. What lies there is not the user's text.

import { elementAt } from '../editor/element-at.ts'

export const AI_WRITE_ANCHOR_SELECTOR = '[data-ai-edit-anchor="true"]'

export const AI_WRITE_BLOCK_CONTENT_SELECTOR =
  'address,article,aside,blockquote,dd,div,dl,dt,fieldset,figcaption,figure,footer,form,h1,h2,h3,h4,h5,h6,header,hr,li,main,nav,ol,p,pre,section,table,tbody,td,tfoot,th,thead,tr,ul'

/** Elements that begin or end a line. */
export const AI_WRITE_LINE_CONTENT_SELECTOR = `${AI_WRITE_BLOCK_CONTENT_SELECTOR},br`

/** The text that the assistant proposes, and below it the text that this would replace. */
export const AI_WRITE_GENERATED_SELECTOR = '[id^="ai-generated-"]'
export const AI_WRITE_REPLACED_SELECTOR = '[id^="ai-original-"]'
/** Marks the place of the next answer after one was taken away. */
export const AI_WRITE_PLACEHOLDER_SELECTOR = '[id="ai-regeneration-placeholder"]'
export const AI_WRITE_PREVIEW_SELECTOR = [
  AI_WRITE_GENERATED_SELECTOR,
  AI_WRITE_REPLACED_SELECTOR,
  AI_WRITE_PLACEHOLDER_SELECTOR,
].join()

export const isInsideAiWriteAnchor = (node: Node | null | undefined): boolean =>
  Boolean(elementAt(node)?.closest(AI_WRITE_ANCHOR_SELECTOR))

/** Whether a deletion would join the user's text with the panel or with a proposed text. */
export const reachesIntoAiWrite = (range: StaticRange, editor: Element): boolean => {
  const previewAt = (node: Node) => elementAt(node)?.closest(AI_WRITE_PREVIEW_SELECTOR)
  if (previewAt(range.startContainer) !== previewAt(range.endContainer)) return true
  const live = document.createRange()
  live.setStart(range.startContainer, range.startOffset)
  live.setEnd(range.endContainer, range.endOffset)
  return [...editor.querySelectorAll(AI_WRITE_ANCHOR_SELECTOR)].some(anchor => live.intersectsNode(anchor))
}
