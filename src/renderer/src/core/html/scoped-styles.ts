// Confines the style sheets of foreign HTML to a container, so that they restyle neither the application nor the rest
// of the message.

import { DEFAULT_FONT_STACK } from '../writing-font.ts'
import { parseCanonicalDocument, parseCanonicalInert } from './canonical-parse.ts'
import { getAttribute, getDocumentPart, selectAll } from './dom-access.ts'

/** The classes of containers with foreign styles. Stored drafts and sent mail hold both names. */
export const FOREIGN_STYLE_SCOPE_CLASS = 'vedovud-foreign-style'
export const REFERENCE_MESSAGE_CLASS = 'vedovud-reference-message'

const SCOPE_CLASSES = [FOREIGN_STYLE_SCOPE_CLASS, REFERENCE_MESSAGE_CLASS]
const SCOPE_CONTAINERS = SCOPE_CLASSES.map(name => `.${name}`).join(', ')

/** Gathers loose sheets in one container round the content. A sheet that lies in a container is scoped where it is. */
export const _extractAndScopeForeignStyles = (html: string): string => {
  const { sheets, body } = parseContent(html)
  const looseTexts: string[] = []
  for (const sheet of sheets) {
    const text = sheet.textContent.replace(/<!--|-->/g, '')
    const scopeClass = findNearestScopeClass(sheet)
    if (!scopeClass) looseTexts.push(text)
    const scoped = scopeClass ? scopeForEmbedding(text, scopeClass) : ''
    if (scoped) sheet.textContent = scoped
    else sheet.remove()
  }
  const scoped = scopeForEmbedding(looseTexts.join('\n'), FOREIGN_STYLE_SCOPE_CLASS)
  if (!scoped) return body.innerHTML
  return `<div class="${FOREIGN_STYLE_SCOPE_CLASS}"><style>${scoped}</style>${body.innerHTML}</div>`
}

/** The text for a `style` element; empty where the sheet has no rule or would end the element early. */
export const scopeForEmbedding = (css: string, scopeClass: string): string => {
  const scoped = _scopeStyles(css, `.${scopeClass}`)
  return /<\/style/i.test(scoped) ? '' : scoped
}

export const _scopeStyles = (css: string, scope: string): string => {
  // A constructed sheet ignores `@import`, and loads nothing.
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(css)
  try {
    return scopeRules(sheet.cssRules, scope).join('\n')
  } catch {
    // Groups nested some thousand deep exhaust the stack. The mail shows without its sheet.
    return ''
  }
}

const parseContent = (html: string): Readonly<{ sheets: Element[]; body: HTMLElement }> => {
  const afterComments = html.replace(/\s+|<!--.*?-->/gsy, '')
  if (!/^<(?:!doctype|html|head|body)[\s/>]/i.test(afterComments)) {
    const body = parseCanonicalInert(html)
    return { sheets: selectAll(body, 'style'), body }
  }
  const parsed = parseCanonicalDocument(html)
  const body = getDocumentPart(parsed, 'body')
  // Only the body's content is kept, so neither it nor the root can serve as a container.
  body.removeAttribute('class')
  body.parentElement?.removeAttribute('class')
  return { sheets: [getDocumentPart(parsed, 'head'), body].flatMap(part => selectAll(part, 'style')), body }
}

const findNearestScopeClass = (sheet: Element): string | undefined => {
  const container = sheet.closest(`:is(${SCOPE_CONTAINERS}):not(style)`)
  const classes = (container && getAttribute(container, 'class'))?.split(/\s+/)
  return SCOPE_CLASSES.find(name => classes?.includes(name))
}

const scopeRules = (rules: CSSRuleList, scope: string): string[] =>
  [...rules].map(rule => scopeRule(rule, scope)).filter(text => text !== '')

/**
 * Confines a rule to `scope`. What is not named here is dropped: nested rules, `@scope` and `@property` all reach
 * beyond the container.
 */
const scopeRule = (rule: CSSRule, scope: string): string => {
  if (rule instanceof CSSStyleRule) {
    // In `:is()` the browser keeps any invalid text that holds "&". A bracket in it would hide the commas that follow.
    if (rule.selectorText.includes('&')) return ''
    const selectors = splitTopLevelCommas(rule.selectorText).map(selector =>
      scopeSelector(selector.trim(), scope),
    )
    return `${selectors.join(', ')} { ${rule.style.cssText} }`
  }
  if (rule instanceof CSSMediaRule) return scopeGroup(`@media ${rule.conditionText}`, rule, scope)
  if (rule instanceof CSSSupportsRule) return scopeGroup(`@supports ${rule.conditionText}`, rule, scope)
  if (rule instanceof CSSContainerRule) return scopeGroup(`@container ${rule.conditionText}`, rule, scope)
  if (rule instanceof CSSLayerBlockRule) return scopeGroup(`@layer ${rule.name}`, rule, scope)
  const isKept =
    (rule instanceof CSSFontFaceRule && !isFontOfPage(rule.style.getPropertyValue('font-family'))) ||
    (rule instanceof CSSKeyframesRule && !isAnimationOfPage(rule.name)) ||
    rule instanceof CSSPageRule
  return isKept ? rule.cssText : ''
}

const FONT_TOKENS = ['--font-ui', '--font-mono']

/**
 * A font face and key frames hold for the whole page, wherever their sheet stands. Under a name that the page uses
 * itself, those of a mail would redraw the application.
 */
const isFontOfPage = (family: string): boolean => {
  const tokens = getComputedStyle(getDocumentPart(document, 'documentElement'))
  const stacks = [DEFAULT_FONT_STACK, ...FONT_TOKENS.map(token => tokens.getPropertyValue(token))]
  return stacks.join().split(',').map(toFamilyName).includes(toFamilyName(family))
}

const isAnimationOfPage = (name: string): boolean => {
  const head = getDocumentPart(document, 'head')
  return [...document.styleSheets]
    .filter(({ ownerNode }) => head.contains(ownerNode))
    .some(({ cssRules }) =>
      [...cssRules].some(rule => rule instanceof CSSKeyframesRule && rule.name === name),
    )
}

const toFamilyName = (family: string): string => family.replace(/["']/g, '').trim().toLowerCase()

const scopeGroup = (prelude: string, group: CSSGroupingRule, scope: string): string => {
  const inner = scopeRules(group.cssRules, scope).join(' ')
  return inner && `${prelude} { ${inner} }`
}

/**
 * Confines a selector to `scope`. It is not enough that it begins with it: `.scope ~ *` selects what follows the
 * container.
 */
const scopeSelector = (selector: string, scope: string): string => {
  const staysInside = selector.startsWith(scope) && /^(?:$| [^+~])/.test(selector.slice(scope.length))
  return staysInside ? selector : `${scope} ${selector}`
}

const splitTopLevelCommas = (selectors: string): string[] => {
  const pieces: string[] = []
  let start = 0
  let depth = 0
  // Escapes and strings are matched whole, so that nothing in them counts.
  for (const { 0: token, index } of selectors.matchAll(
    /\\.|"(?:\\.|[^"\\])*"|'(?:\\.|[^'\\])*'|[()[\],]/gs,
  )) {
    if (token === '(' || token === '[') depth++
    else if (token === ')' || token === ']') depth = Math.max(0, depth - 1)
    else if (token === ',' && depth === 0) {
      pieces.push(selectors.slice(start, index))
      start = index + 1
    }
  }
  return [...pieces, selectors.slice(start)]
}
