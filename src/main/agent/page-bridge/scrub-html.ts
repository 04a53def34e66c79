// Removes from HTML whatever could run in the page that shows it.

import createPurifier from 'dompurify'
import { JSDOM } from 'jsdom'
import { type DefaultTreeAdapterTypes, parseFragment } from 'parse5'

/**
 * The greatest depth of nested elements. The purifier's time grows with its square: 20 s for a mail that contains only
 * opening tags.
 */
const MAX_DEPTH = 512

const ADDRESS_ATTRIBUTES: readonly string[] = ['href', 'src', 'action', 'formaction', 'xlink:href']
const SCRIPT_ADDRESS = /^\s*(?:javascript:|vbscript:|data:text\/html)/i

const purifier = createPurifier(new JSDOM().window)
purifier.addHook('uponSanitizeAttribute', (_element, attribute) => {
  if (!ADDRESS_ATTRIBUTES.includes(attribute.attrName)) return
  attribute.attrValue = attribute.attrValue.replace(SCRIPT_ADDRESS, 'blocked:')
})

/** Keeps styles, tables and pictures. Undefined for HTML that is nested too deeply. */
export const scrubBridgeHtml = (html: string, maxLength: number): string | undefined => {
  const source = html.slice(0, maxLength)
  if (isTooDeep(source)) return undefined
  let scrubbed = scrub(source)
  // The result can be longer than its source. If it were simply cut it could end inside an attribute, and what follows
  // it in the page would become part of that. So each cut is sanitised again.
  for (let end = maxLength; scrubbed.length > maxLength; end -= scrubbed.length - maxLength) {
    scrubbed = scrub(scrubbed.slice(0, end))
  }
  return scrubbed
}

/** Without `FORCE_BODY`, styles at the beginning would be lost. */
const scrub = (html: string): string =>
  purifier.sanitize(html, { FORCE_BODY: true, ALLOW_UNKNOWN_PROTOCOLS: true })

const isTooDeep = (html: string): boolean => {
  let level: readonly DefaultTreeAdapterTypes.ParentNode[] = [parseFragment(html)]
  for (let depth = 0; level.length > 0; depth++) {
    if (depth > MAX_DEPTH) return true
    level = level.flatMap(childrenOf)
  }
  return false
}

const childrenOf = (parent: DefaultTreeAdapterTypes.ParentNode): DefaultTreeAdapterTypes.ParentNode[] => {
  const children = parent.childNodes.filter(child => 'childNodes' in child)
  return 'content' in parent ? [...children, parent.content] : children
}
