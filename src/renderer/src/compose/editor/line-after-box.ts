import { getInlineStyle, matchesSelector } from '#renderer/core/html/dom-access.ts'

/**
 * For what is put into a text. Whoever types on would write into its last cell, quote or program, and find no line below
 * it.
 */
export const addLineAfterBox = (content: HTMLElement, isOnOwnLine: boolean): void => {
  let last = content.lastChild
  while (last instanceof HTMLDivElement && !isBox(last)) last = last.lastChild
  if (!(last instanceof HTMLElement && isBox(last))) return
  // A single line becomes a part of the sentence around it.
  const isBlock = matchesSelector(last, 'table') || last.querySelectorAll('br, div, p').length > 1
  if (!isOnOwnLine && !isBlock) return
  const line = document.createElement('div')
  line.append(document.createElement('br'))
  content.append(line)
}

/** A background that is still there has been painted. */
const isBox = (element: HTMLElement): boolean =>
  matchesSelector(element, 'blockquote, pre, table') ||
  (matchesSelector(element, 'div, p') && getInlineStyle(element).backgroundColor !== '')
