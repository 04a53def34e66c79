import { AI_WRITE_ANCHOR_SELECTOR, isInsideAiWriteAnchor } from '../ai-write/marks.ts'

/**
 * Whether the user's own part of the editor shows text or a picture. The search stops at the first, so a long quote
 * costs nothing.
 */
export const hasBodyContent = (editor: HTMLElement): boolean => {
  const hasAnchor = editor.querySelector(AI_WRITE_ANCHOR_SELECTOR) !== null
  const isOwn = (node: Node) => !hasAnchor || !isInsideAiWriteAnchor(node)
  const texts = document.createTreeWalker(editor, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    if (texts.currentNode.nodeValue?.trim() && isOwn(texts.currentNode)) return true
  }
  return [...editor.querySelectorAll('img')].some(isOwn)
}

/** Whether a body that no editor shows yet has text or a picture. */
export const hasHtmlContent = (body: string): boolean =>
  /<img\b/i.test(body) || body.replace(/<[^>]*>/g, '').trim() !== ''
