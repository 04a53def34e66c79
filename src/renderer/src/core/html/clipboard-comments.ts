import { listNodes } from './dom-access.ts'

/**
 * Removes the comments of pasted HTML: those that mark the copied fragment, and those in which word processors hide
 * styles. On Windows a line break stands on either side of the fragment and would become a blank around each pasted
 * word.
 */
export const removeClipboardComments = (content: HTMLElement): void => {
  for (const comment of listNodes(content, NodeFilter.SHOW_COMMENT)) {
    const outside = comment.nodeValue === 'StartFragment' ? comment.previousSibling : comment.nextSibling
    const isMark = /^(?:Start|End)Fragment$/.test(comment.nodeValue ?? '')
    if (isMark && outside instanceof Text && outside.data.trim() === '') outside.remove()
    comment.parentNode?.removeChild(comment)
  }
}
