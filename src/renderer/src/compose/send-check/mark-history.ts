// Marks whatever a body quotes with one pair of classes, also where the quoting program has put no element round it.

import {
  getAttribute,
  getChildNodes,
  getLocalName,
  getOwnerDocument,
  getParentElement,
  listAncestors,
  selectAll,
  setAttribute,
} from '#renderer/core/html/dom-access.ts'
import {
  FOREIGN_SEPARATOR_SELECTOR,
  OWN_ANCHOR_SELECTOR,
  QUOTE_CONTAINER_SELECTOR,
} from '#shared/mail/quote-markers.ts'
import { isNestedInQuoteRoot } from '../quote-boundary.ts'

/** Everything after such an element is quoted. */
const QUOTE_TAIL = `${OWN_ANCHOR_SELECTOR}, ${FOREIGN_SEPARATOR_SELECTOR}`

/** Of a parsed document that is in no window. */
export const markSendCheckHistory = (body: Element): void => {
  for (const part of selectAll(body, '.quoted-content, .quoted-content-header')) addClass(part, 'gmail_quote')
  for (const start of selectAll(body, QUOTE_TAIL)) {
    if (!isNestedInQuoteRoot(start, body, QUOTE_CONTAINER_SELECTOR)) wrapFrom(start, body)
  }
  for (const quote of selectAll(body, QUOTE_CONTAINER_SELECTOR)) addClass(quote, 'quoted-content')
}

/** A block quote ends what is quoted in it: text may follow below. */
const wrapFrom = (start: Element, body: Element): void => {
  const scope = listAncestors(start, body).find(ancestor => getLocalName(ancestor) === 'blockquote') ?? body
  const quoted = [start, ...[start, ...listAncestors(start, scope)].flatMap(listFollowing)]
  const wrapper = getOwnerDocument(start).createElement('div')
  wrapper.className = 'gmail_quote quoted-content'
  for (const node of quoted) wrapper.append(node)
  Element.prototype.append.call(scope, wrapper)
}

const listFollowing = (node: Element): readonly Node[] => {
  const parent = getParentElement(node)
  const siblings = parent ? getChildNodes(parent) : []
  return siblings.slice(siblings.indexOf(node) + 1)
}

const addClass = (element: Element, name: string): void =>
  setAttribute(element, 'class', `${getAttribute(element, 'class') ?? ''} ${name}`)
