// Makes HTML of other mail clients safe and stable to edit.

import DOMPurify from 'dompurify'
import { OWN_CONTAINER_SELECTOR, QUOTE_CONTAINER_SELECTOR } from '#shared/mail/quote-markers.ts'
import { isTemplate, parseCanonicalInert } from './canonical-parse.ts'
import {
  getLocalName,
  listAttributes,
  listElements,
  removeElement,
  selectAll,
  setAttribute,
} from './dom-access.ts'
import { collapseBlockGapWhitespace } from './html-newlines.ts'
import { _extractAndScopeForeignStyles } from './scoped-styles.ts'

export { parseCanonicalHtml, parseCanonicalTemplate } from './canonical-parse.ts'

/**
 * Elements that run or load something. `noscript` is one of them because a page with scripts reads its content
 * differently from the inert document in which it is scrubbed.
 */
const REMOVED_ELEMENTS = new Set(['script', 'iframe', 'base', 'link', 'meta', 'noscript'])
const ADDRESS_ATTRIBUTES = new Set(['href', 'xlink:href', 'src', 'action', 'formaction'])
/** Attributes with which a button opens an element above the whole window, where no container holds it. */
const OPENING_ATTRIBUTES = new Set(['popovertarget', 'commandfor'])
/** Elements whose name can hide a member of the document: `<img name=body>` takes the place of `document.body`. */
const ELEMENTS_NAMED_BY_DOCUMENT = new Set(['img', 'form', 'embed', 'object'])
const RUNNING_ADDRESS = /^(?:javascript:|vbscript:|data:text\/html(?:[:;,]|$))/i
/** The command for an indent writes a `blockquote` without a border, which is the user's own text. */
const QUOTED_REGIONS = [
  'blockquote:not([style*="border: none"])',
  QUOTE_CONTAINER_SELECTOR,
  OWN_CONTAINER_SELECTOR,
].join(', ')
/** Tags that can come with a style sheet. HTML without any of them is spared a parse. */
const SHEET_OR_DOCUMENT = /<(?:style|!doctype|html|head|body)/i
const MAX_ROUNDS = 5

/**
 * Makes HTML safe and stable to edit. A second pass changes nothing, so the result serves as the baseline that tells
 * whether a draft was edited.
 */
export const normalizeEditorHtml = (html: string | null | undefined): string => {
  // Misnested markup parses into another tree once it has been written out, and that tree has not been scrubbed.
  let current = html ?? ''
  for (let round = 0; round < MAX_ROUNDS; round++) {
    const next = normalizeOnce(current)
    if (next === current) return next
    current = next
  }
  return normalizeOnce(DOMPurify.sanitize(current, { FORBID_TAGS: ['style', 'form'] }))
}

/** Removes what runs or loads a document from everything below the root. */
export const scrubEditorDom = (root: Node): void => {
  for (const element of listElements(root)) {
    if (REMOVED_ELEMENTS.has(getLocalName(element))) removeElement(element)
    else scrubAttributes(element)
    if (isTemplate(element)) scrubEditorDom(element.content)
  }
}

const normalizeOnce = (html: string): string => {
  const source = replacePlaintext(html)
  const root = parseCanonicalInert(
    SHEET_OR_DOCUMENT.test(source) ? _extractAndScopeForeignStyles(source) : source,
  )
  scrubEditorDom(root)
  collapseBlockGapWhitespace(root)
  markQuotedRegionsUncheckable(root)
  return root.innerHTML
}

/** `plaintext` has no end tag: written out, it would swallow whatever follows it. */
const replacePlaintext = (html: string): string => html.replace(/<plaintext(?=[\s/>])/gi, '<xmp')

const scrubAttributes = (element: Element): void => {
  const isNamedByDocument = ELEMENTS_NAMED_BY_DOCUMENT.has(getLocalName(element))
  for (const attribute of listAttributes(element)) {
    const { name, value } = attribute
    const hidesMember = isNamedByDocument && /^(?:name|id)$/.test(name) && value in Document.prototype
    if (/^on[a-z]+$/i.test(name) || OPENING_ATTRIBUTES.has(name) || hidesMember)
      Element.prototype.removeAttributeNode.call(element, attribute)
    if (!ADDRESS_ATTRIBUTES.has(name)) continue
    const address = value.replace(/[^!-~\u0080-\uffff]/g, '')
    if (RUNNING_ADDRESS.test(address)) attribute.value = address.replace(RUNNING_ADDRESS, 'blocked:')
  }
}

const markQuotedRegionsUncheckable = (root: Element): void => {
  for (const region of selectAll(root, QUOTED_REGIONS)) setAttribute(region, 'spellcheck', 'false')
}
