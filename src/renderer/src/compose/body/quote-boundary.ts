// Finds where the part of a body that the user writes ends, and the quoted message begins.

import { parseCanonicalInert } from '#renderer/core/html/canonical-parse.ts'
import {
  getChildNodes,
  getLocalName,
  getOwnerDocument,
  getParentElement,
  listAncestors,
  matchesSelector,
  selectAll,
} from '#renderer/core/html/dom-access.ts'
import {
  FOREIGN_SEPARATOR_SELECTOR,
  OWN_ANCHOR_SELECTOR,
  OWN_CONTAINER_SELECTOR,
  OWN_SEPARATOR_SELECTOR,
  QUOTE_CONTAINER_SELECTOR,
} from '#shared/mail/quote-markers.ts'

/**
 * How the quote begins. Everything after our own start or a foreign separator is quoted; of a foreign container only
 * its inside.
 */
export type QuoteBoundaryKind = 'own_top' | 'foreign_separator' | 'foreign_container'

export type QuoteBoundary = Readonly<{ element: Element; kind: QuoteBoundaryKind }>

/** Elements that begin a quote without enclosing it. */
const QUOTE_SEPARATOR = `${OWN_SEPARATOR_SELECTOR}, ${FOREIGN_SEPARATOR_SELECTOR}`
const QUOTE_STARTS = [OWN_ANCHOR_SELECTOR, FOREIGN_SEPARATOR_SELECTOR, QUOTE_CONTAINER_SELECTOR].join(', ')
/**
 * Elements that enclose a quote. Our own container is among them: a quote that the user pasted may stand above it and
 * be the boundary.
 */
export const ANY_QUOTE_CONTAINER = [OWN_CONTAINER_SELECTOR, QUOTE_CONTAINER_SELECTOR].join(', ')

export const findQuoteBoundary = (root: Element): QuoteBoundary | null => {
  // The first element in document order lies in no container, since that would have come before it.
  const [element] = selectAll(root, QUOTE_STARTS)
  return element ? { element, kind: classifyElement(element) } : null
}

export const classifyQuoteBoundary = (body: string): QuoteBoundaryKind | null =>
  findQuoteBoundary(parseCanonicalInert(body))?.kind ?? null

export const hasQuoteAnchor = (body: string): boolean => classifyQuoteBoundary(body) !== null

export const isQuotedNode = (node: Node, boundary: QuoteBoundary | null, root: Element): boolean => {
  if (isNestedInQuoteRoot(node, root) || node === boundary?.element) return true
  return boundary !== null && boundary.kind !== 'foreign_container' && comesAfter(node, boundary.element)
}

export const isNestedInQuoteRoot = (node: Node, root: Element): boolean =>
  listAncestors(node, root).some(ancestor => matchesSelector(ancestor, ANY_QUOTE_CONTAINER))

/**
 * Puts an element around each quote that begins with a separator, as other quotes have one. For a parsed document that
 * is in no window.
 */
export const wrapQuotedTails = (root: Element): void => {
  for (const start of selectAll(root, QUOTE_SEPARATOR))
    if (!isNestedInQuoteRoot(start, root)) wrapFrom(start, root)
}

/** Wraps a quote from its first element on. Inside a block quote it ends with that: text may follow below. */
const wrapFrom = (start: Element, root: Element): void => {
  const scope = listAncestors(start, root).find(ancestor => getLocalName(ancestor) === 'blockquote') ?? root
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

const classifyElement = (element: Element): QuoteBoundaryKind => {
  if (matchesSelector(element, OWN_ANCHOR_SELECTOR)) return 'own_top'
  return matchesSelector(element, FOREIGN_SEPARATOR_SELECTOR) ? 'foreign_separator' : 'foreign_container'
}

const comesAfter = (node: Node, other: Node): boolean =>
  Boolean(Node.prototype.compareDocumentPosition.call(other, node) & Node.DOCUMENT_POSITION_FOLLOWING)
