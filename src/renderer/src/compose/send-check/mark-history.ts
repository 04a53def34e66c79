// Marks whatever a body quotes with the same classes, also where the quoting program has put no element around it.

import { getAttribute, selectAll, setAttribute } from '#renderer/core/html/dom-access.ts'
import { ANY_QUOTE_CONTAINER, wrapQuotedTails } from '../body/quote-boundary.ts'

/** Changes a parsed document that is in no window. */
export const markSendCheckHistory = (body: Element): void => {
  for (const part of selectAll(body, '.quoted-content, .quoted-content-header')) addClass(part, 'gmail_quote')
  wrapQuotedTails(body)
  for (const quote of selectAll(body, ANY_QUOTE_CONTAINER)) addClass(quote, 'quoted-content')
}

const addClass = (element: Element, name: string): void =>
  setAttribute(element, 'class', `${getAttribute(element, 'class') ?? ''} ${name}`)
