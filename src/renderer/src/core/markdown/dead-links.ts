// Takes out of rendered Markdown what the window that shows it cannot follow or must not load.

import { parseInertBody } from '../html/dom-access.ts'

const OPENABLE_HREF_RE = /^https?:\/\//i
/** Finds a link that does not lead to the web. */
const ANCHOR_NOT_HTTP_RE = /<a\b(?![^>]*\shref="https?:\/\/)/i

/** Leaves only links that the user's browser opens. The others become their text. */
export const unwrapDeadAnchors = (html: string): string => {
  // An answer is rendered again with each word that arrives, and most have no such link.
  if (!ANCHOR_NOT_HTTP_RE.test(html)) return html
  const body = parseInertBody(html)
  for (const anchor of body.querySelectorAll('a')) {
    if (!OPENABLE_HREF_RE.test(anchor.getAttribute('href') ?? '')) unwrap(anchor)
  }
  return body.innerHTML
}

/** Removes all pictures but those that the text itself contains. */
export const stripRemoteImages = (html: string): string => {
  if (!html.includes('<img')) return html
  const body = parseInertBody(html)
  for (const image of body.querySelectorAll('img')) {
    const isOwn = /^data:image\//i.test(image.getAttribute('src') ?? '') && !image.hasAttribute('srcset')
    const alt = image.getAttribute('alt')
    if (!isOwn) image.replaceWith(alt ? `[${alt}]` : '')
  }
  return body.innerHTML
}

/** Removes buttons, and turns links into their text. */
export const stripInteractive = (html: string): string => {
  const body = parseInertBody(html)
  for (const anchor of body.querySelectorAll('a')) unwrap(anchor)
  for (const button of body.querySelectorAll('button')) button.remove()
  return body.innerHTML
}

const unwrap = (element: Element): void => element.replaceWith(...element.childNodes)
