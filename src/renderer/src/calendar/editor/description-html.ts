// Prepares an event's description for the editor. A provider's HTML comes from strangers, so it is copied node by node
// with only the formatting that an event needs: no pictures, colours or scripts, and only safe links.

import {
  getAttribute,
  getChildNodes,
  getDocumentPart,
  getInlineStyle,
  getLocalName,
} from '#renderer/core/html/dom-access.ts'
import { addLineBreaks, plainToHtml } from '#shared/mail/plain-html.ts'

const toSet = (words: string): ReadonlySet<string> => new Set(words.split(/\s+/))

/**
 * An element in neither set loses its tag but keeps its children.
 */
const SAFE_TAGS =
  toSet(`a b blockquote br code del div em font h1 h2 h3 h4 h5 h6 hr i ins li ol p pre s small span
  strike strong sub sup table tbody td tfoot th thead tr u ul`)
/**
 * These go together with their children, so a script's source never appears as text.
 */
const DROP_SUBTREE =
  toSet(`applet audio button canvas embed frame frameset head iframe link math meta noembed noframes
  noscript object script select style svg template textarea title video`)

/**
 * The match is anchored at the start, so a relative link or a scheme broken by a newline fails,
 * and the anchor stays without a target.
 */
const SAFE_LINK = /^(?:https?:|mailto:|tel:)/i
const BOLD = /^(?:bold|bolder|[6-9]00)$/i
const ITALIC = /^(?:italic|oblique)$/i
/**
 * Whole numbers from 1 to 99 in px or pt, or a keyword: "14px" passes, "0px", "100px" and "1.5em"
 * do not.
 */
const FONT_SIZE = /^(?:[1-9]\d?(?:px|pt)|xx-small|x-small|small|medium|large|x-large|xx-large|xxx-large)$/i
const ALIGNMENT = /^(?:left|center|right|justify)$/i

/** `contentType` is "text" for an event whose provider stores no formatting. */
export const calendarDescriptionEditorHtml = (
  description: string,
  html?: string | null,
  contentType?: string | null,
): string => {
  if (contentType === 'text' || !html?.trim()) return plainToHtml(description)
  // A document made by DOMParser runs no scripts, so the source can be walked before anything is
  // filtered.
  const parsed = new DOMParser().parseFromString(addLineBreaks(html), 'text/html')
  const container = document.createElement('div')
  // An element named "body" can shadow the property document.body, so the body is fetched through
  // a helper.
  for (const node of getChildNodes(getDocumentPart(parsed, 'body'))) copySafeNode(node, container)
  return container.innerHTML
}

/**
 * Nodes that are neither text nor elements, such as comments, add nothing.
 */
const copySafeNode = (source: Node, target: Element): void => {
  if (source instanceof Text) target.append(source.data)
  if (!(source instanceof Element)) return
  const name = getLocalName(source)
  if (DROP_SUBTREE.has(name)) return
  // For an unknown element the target itself is passed on, so its children land in the nearest
  // kept ancestor.
  const copy = SAFE_TAGS.has(name) ? copySafeElement(source, name, target.ownerDocument) : target
  for (const child of getChildNodes(source)) copySafeNode(child, copy)
  // An unwrapped element has no copy of its own, and appending the target to itself would throw.
  if (copy !== target) target.append(copy)
}

/**
 * The copy starts empty, so attributes such as onclick are lost without being listed.
 */
const copySafeElement = (source: Element, name: string, owner: Document): HTMLElement => {
  const copy = owner.createElement(name)
  copySafeFormatting(source, copy)
  const link = name === 'a' ? getAttribute(source, 'href')?.trim() : undefined
  if (link && SAFE_LINK.test(link)) copy.setAttribute('href', link)
  return copy
}

const copySafeFormatting = (source: Element, copy: HTMLElement): void => {
  const style = getInlineStyle(source)
  const name = getLocalName(source)
  const size = getAttribute(source, 'size')
  if (name === 'font' && size && /^[1-7]$/.test(size)) copy.setAttribute('size', size)

  if (BOLD.test(style.fontWeight)) copy.style.fontWeight = 'bold'
  if (ITALIC.test(style.fontStyle)) copy.style.fontStyle = 'italic'
  // Filtering a fixed list drops other words: "underline overline" becomes "underline".
  const decoration = (style.textDecorationLine || style.textDecoration).toLowerCase().split(/\s+/)
  const lines = ['underline', 'line-through'].filter(line => decoration.includes(line))
  if (lines.length > 0) copy.style.textDecoration = lines.join(' ')
  if (FONT_SIZE.test(style.fontSize)) copy.style.fontSize = style.fontSize
  if ((name === 'p' || name === 'div') && ALIGNMENT.test(style.textAlign))
    copy.style.textAlign = style.textAlign
}
