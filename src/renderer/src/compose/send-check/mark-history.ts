// Marks whatever a body quotes with one pair of classes, also where the quoting program has put no element round it.

import { getAttribute, selectAll, setAttribute } from '#renderer/core/html/dom-access.ts'
import {
  FOREIGN_SEPARATOR_SELECTOR,
  OWN_ANCHOR_SELECTOR,
  QUOTE_CONTAINER_SELECTOR,
} from '#shared/mail/quote-markers.ts'
import { wrapQuotedTails } from '../quote-boundary.ts'

/** Everything after such an element is quoted. */
const QUOTE_TAIL = `${OWN_ANCHOR_SELECTOR}, ${FOREIGN_SEPARATOR_SELECTOR}`

/** Of a parsed document that is in no window. */
export const markSendCheckHistory = (body: Element): void => {
  for (const part of selectAll(body, '.quoted-content, .quoted-content-header')) addClass(part, 'gmail_quote')
  wrapQuotedTails(body, QUOTE_TAIL, QUOTE_CONTAINER_SELECTOR)
  for (const quote of selectAll(body, QUOTE_CONTAINER_SELECTOR)) addClass(quote, 'quoted-content')
}

const addClass = (element: Element, name: string): void =>
  setAttribute(element, 'class', `${getAttribute(element, 'class') ?? ''} ${name}`)
