import { matchesSelector, setAttribute } from './dom-access.ts'

const SHORT_TEXT_LENGTH = 30_000

/**
 * Returns a value for `dir`. With "auto" the browser looks for the first letter again after each element that it
 * parses: when thousands come before it, as in a table of numbers, the window would freeze for seconds.
 */
export const findTextDirection = (html: string): 'auto' | 'ltr' | 'rtl' => {
  if (html.length < SHORT_TEXT_LENGTH) return 'auto'
  const element = document.implementation.createHTMLDocument('').createElement('div')
  element.innerHTML = html
  return readTextDirection(element)
}

/** Reads the direction from the first letter, whatever direction the element has. */
export const readTextDirection = (element: HTMLElement): 'ltr' | 'rtl' => {
  setAttribute(element, 'dir', 'auto')
  return matchesSelector(element, ':dir(rtl)') ? 'rtl' : 'ltr'
}
