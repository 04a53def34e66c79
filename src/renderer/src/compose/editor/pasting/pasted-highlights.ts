import { getAttribute, selectAll, setAttribute } from '#renderer/core/html/dom-access.ts'

/**
 * Replaces `mark` elements by styled text. The browser's editing commands leave a `mark` as it is, so its colour could
 * not be removed.
 */
export const replaceHighlights = (content: HTMLElement): void => {
  for (const mark of selectAll(content, 'mark')) {
    const text = document.createElement('span')
    const ownStyle = getAttribute(mark, 'style') ?? ''
    setAttribute(text, 'style', `background-color: yellow; color: black; ${ownStyle}`)
    text.append(...mark.childNodes)
    mark.replaceWith(text)
  }
}
