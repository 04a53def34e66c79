// Removes elements without an effect from what is inserted. The browser would remove them one by one and lay out the
// whole text again after each, so that a long document or program froze the window for minutes.

import {
  getChildNodes,
  getInlineStyle,
  getLocalName,
  getParentElement,
  listAttributes,
  listElements,
} from '#renderer/core/html/dom-access.ts'

const INHERITED = ['color', 'font-family', 'font-size', 'font-style', 'font-weight', 'white-space']
/** Elements to which the browser gives no font and colour of their own. */
const PLAIN_ELEMENTS = new Set(['div', 'li', 'ol', 'p', 'span', 'ul'])
/** A value that means something else in each element. */
const RELATIVE_VALUE = /%|em$|er$/

export const removeIdleSpans = (content: HTMLElement): void => {
  const looks = new Map<Element | null, ReadonlyMap<string, string>>()
  for (const element of listElements(content)) {
    const name = getLocalName(element)
    const style = getInlineStyle(element)
    const look = new Map(PLAIN_ELEMENTS.has(name) ? looks.get(getParentElement(element)) : [])
    for (const property of INHERITED) {
      const value = style.getPropertyValue(property)
      if (!value) continue
      if (name === 'span' && value === look.get(property) && !RELATIVE_VALUE.test(value))
        style.removeProperty(property)
      look.set(property, value)
    }
    looks.set(element, look)
  }
  for (const element of listElements(content))
    if (isIdle(element)) element.replaceWith(...getChildNodes(element))
}

const isIdle = (element: Element): boolean =>
  ['font', 'span'].includes(getLocalName(element)) &&
  listAttributes(element).every(({ name }) => name === 'style') &&
  getInlineStyle(element).length === 0
