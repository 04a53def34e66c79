// Takes out of a stranger's HTML whatever would run in the page that gets it.

import createPurifier from 'dompurify'
import { JSDOM } from 'jsdom'
import { type DefaultTreeAdapterTypes, parseFragment } from 'parse5'

/** The purifier takes a time that grows with the square of the depth: 20 s for a mail of nothing but opening tags. */
const MAX_DEPTH = 512

const ADDRESS_ATTRIBUTES: readonly string[] = ['href', 'src', 'action', 'formaction', 'xlink:href']
const SCRIPT_ADDRESS = /^\s*(?:javascript:|vbscript:|data:text\/html)/i

const purifier = createPurifier(new JSDOM().window)
purifier.addHook('uponSanitizeAttribute', (_element, attribute) => {
  if (!ADDRESS_ATTRIBUTES.includes(attribute.attrName)) return
  attribute.attrValue = attribute.attrValue.replace(SCRIPT_ADDRESS, 'blocked:')
})

/** Styles, tables and pictures stay. Nothing for HTML whose elements are nested too deeply. */
export const scrubBridgeHtml = (html: string, maxLength: number): string | undefined => {
  const source = html.slice(0, maxLength)
  if (isTooDeep(source)) return undefined
  let scrubbed = scrub(source)
  // It can be longer than its source. Cut anywhere, it could end in an attribute, and what follows it in the page would
  // become attributes too; so each cut is completed again.
  for (let end = maxLength; scrubbed.length > maxLength; end -= scrubbed.length - maxLength) {
    scrubbed = scrub(scrubbed.slice(0, end))
  }
  return scrubbed
}

/** Without `FORCE_BODY` the styles at the beginning are lost. */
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
