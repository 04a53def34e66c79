// Parses HTML with every newline of the source in place. A plain parse drops the one after `<pre>`, and the serializer
// does not put it back, so each pass through the editor would lose a line.

import { getLocalName, isHtmlElement, listAttributes, listElements, listNodes } from './dom-access.ts'

/** Parses into a new document without a window, in which nothing loads or runs. */
export const parseCanonicalDocument = (html: string): Document =>
  parseCanonicalRoot(html, source => new DOMParser().parseFromString(source, 'text/html'))

/**
 * Parses into a detached container, as if the HTML stood at the start of `range`. If `owner` has a window, pictures
 * load at once and their handlers run: give it scrubbed HTML only.
 */
export const parseCanonicalHtml = (html: string, owner: Document, range?: Range): HTMLElement =>
  parseCanonicalRoot(html, source => {
    const start = range?.startContainer
    const around = start instanceof Element ? start : start?.parentElement
    const context = owner.createElement(around ? getLocalName(around) : 'div')
    context.innerHTML = source
    if (!around) return context
    const container = owner.createElement('div')
    container.append(...context.childNodes)
    return container
  })

/** Parses into a template. Nothing in it loads or runs, whatever its document. */
export const parseCanonicalTemplate = (html: string, owner: Document): HTMLTemplateElement => {
  const template = owner.createElement('template')
  parseCanonicalRoot(html, source => Object.assign(template, { innerHTML: source }).content)
  return template
}

/** Parses into a detached container in a document of its own, in which nothing loads or runs. */
export const parseCanonicalInert = (html: string): HTMLElement =>
  parseCanonicalHtml(html, document.implementation.createHTMLDocument(''))

export const isTemplate = (element: Element): element is HTMLTemplateElement =>
  getLocalName(element) === 'template' && isHtmlElement(element)

/** The start tags after which a parser drops a newline. Most mail has none of them, and is spared the markers. */
const NEWLINE_DROPPING_TAG = /<(?:pre|listing|textarea)[\s/>]/i

const parseCanonicalRoot = <Root extends Node>(html: string, parse: (source: string) => Root): Root => {
  const source = html.replace(/\r\n?/g, '\n')
  if (!source.includes('\n')) return parse(source)
  if (!NEWLINE_DROPPING_TAG.test(source)) {
    const root = parse(source)
    // A text of more than 64 KB comes in pieces.
    Node.prototype.normalize.call(root)
    return root
  }
  const marker = drawNewlineMarker()
  const root = parse(source.replaceAll('\n', marker))
  restoreNewlines(root, marker)
  return root
}

/** Makes a marker of white space, which parses as a newline does, and random, so that no source contains it. */
const drawNewlineMarker = (): string => {
  const bits = [...crypto.getRandomValues(new Uint8Array(8))]
    .map(byte => byte.toString(2).padStart(8, '0'))
    .join('')
  return `${bits.replaceAll('0', ' ').replaceAll('1', '\t')}\n`
}

const restoreNewlines = (root: Node, marker: string): void => {
  const restore = (node: Node): void => {
    if (node.nodeValue?.includes(marker)) node.nodeValue = node.nodeValue.replaceAll(marker, '\n')
  }
  Node.prototype.normalize.call(root)
  listNodes(root, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_COMMENT).forEach(restore)
  for (const element of listElements(root)) {
    listAttributes(element).forEach(restore)
    if (isTemplate(element)) restoreNewlines(element.content, marker)
  }
}
