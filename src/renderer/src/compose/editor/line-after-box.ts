import { getInlineStyle, matchesSelector } from '#renderer/core/html/dom-access.ts'

/**
 * Adds an empty line below an inserted table, quote or program. Otherwise the user would go on typing in its last line,
 * and find none below it.
 */
export const addLineAfterBox = (content: HTMLElement, isOnOwnLine: boolean): void => {
  let last = content.lastChild
  while (last instanceof HTMLDivElement && !isBox(last)) last = last.lastChild
  if (!(last instanceof HTMLElement && isBox(last))) return
  // A box with a single line becomes a part of the sentence around it.
  const isBlock = matchesSelector(last, 'table') || last.querySelectorAll('br, div, p').length > 1
  if (!isOnOwnLine && !isBlock) return
  const line = document.createElement('div')
  line.append(document.createElement('br'))
  content.append(line)
}

/** Whether an element is drawn as a box. Only painted backgrounds are left at this point. */
const isBox = (element: HTMLElement): boolean =>
  matchesSelector(element, 'blockquote, pre, table') ||
  (matchesSelector(element, 'div, p') && getInlineStyle(element).backgroundColor !== '')
