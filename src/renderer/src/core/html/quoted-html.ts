import DOMPurify, { type Config } from 'dompurify'
import {
  getAttribute,
  getDocumentPart,
  getInlineStyle,
  matchesSelector,
  selectAll,
  setAttribute,
} from './dom-access.ts'
import { limitDrawings } from './drawings.ts'
import { getLuminance, parseColor } from './email-colors.ts'
import { REFERENCE_MESSAGE_CLASS, scopeForEmbedding } from './scoped-styles.ts'

/**
 * Rules for quoted mail. The sanitizer's own lists already refuse every handler. Its rule for addresses must stay too:
 * with our attachment scheme allowed, a received mail could pull the files of other mails into a reply.
 */
const QUOTE_RULES: Config = {
  FORBID_TAGS: ['script', 'object', 'embed', 'applet', 'iframe', 'base', 'link', 'form', 'title'],
  FORBID_ATTR: ['action', 'formaction'],
  ALLOW_DATA_ATTR: false,
  // Otherwise the styles at the beginning are lost.
  FORCE_BODY: true,
}

/** The lowest brightness of a background on which black letters can still be read. */
const DARKEST_READABLE_PAPER = 110

/**
 * The body of a message, made fit for quoting in a reply or forward. Sheets of its head are scoped here; those of its
 * body by `normalizeEditorHtml`, which the result has to pass before it enters a page.
 */
export const sanitizeQuotedContent = (html: string | null | undefined): string => {
  if (!html) return ''
  if (!/^\s*<(?:!doctype\s|html)/i.test(html)) {
    const body = DOMPurify.sanitize(html, { ...QUOTE_RULES, RETURN_DOM: true })
    if (body) limitDrawings(body)
    return body?.innerHTML ?? ''
  }
  const parsed = new DOMParser().parseFromString(html, 'text/html')
  limitDrawings(getDocumentPart(parsed, 'documentElement'))
  const sheets = selectAll(getDocumentPart(parsed, 'head'), 'style').map(sheet => sheet.textContent)
  const css = sheets.join('\n')
  const scoped = scopeForEmbedding(css, REFERENCE_MESSAGE_CLASS)
  const rules = readStyleRules(css)
  writeParagraphMargins(getDocumentPart(parsed, 'body'), rules)
  const content = DOMPurify.sanitize(wrapBodyContent(parsed, rules), QUOTE_RULES)
  return scoped ? `<style>${scoped}</style>${content}` : content
}

const readStyleRules = (css: string): readonly CSSStyleRule[] => {
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(css)
  return [...sheet.cssRules].filter(rule => rule instanceof CSSStyleRule)
}

/**
 * Returns the content of the body. If it cannot be read without them, a block around it keeps the dark background of
 * light letters and the text direction.
 */
const wrapBodyContent = (parsed: Document, rules: readonly CSSStyleRule[]): string => {
  const [page, body] = [getDocumentPart(parsed, 'documentElement'), getDocumentPart(parsed, 'body')]
  const block = document.implementation.createHTMLDocument().createElement('div')
  const paper = readColor(body, rules, 'background-color', 'bgcolor').replace(/^black$/i, '#000000')
  const color = parseColor(paper)
  if (color && getLuminance(color) <= DARKEST_READABLE_PAPER) {
    block.style.backgroundColor = paper
    block.style.color = readColor(body, rules, 'color', 'text')
  }
  const direction = getAttribute(body, 'dir') ?? getAttribute(page, 'dir')
  if (direction?.toLowerCase() === 'rtl') block.dir = 'rtl'
  return block.attributes.length > 0
    ? block.outerHTML.replace('</div>', () => `${body.innerHTML}</div>`)
    : body.innerHTML
}

/** Reads a colour of the body, also from a rule for `body`, which would not apply in the quote. */
const readColor = (
  body: HTMLElement,
  rules: readonly CSSStyleRule[],
  property: string,
  attribute: string,
): string => {
  const inSheet = rules.findLast(
    ({ selectorText, style }) =>
      /(?:^|, )body(?:,|$)/i.test(selectorText) && style.getPropertyValue(property),
  )
  const written =
    getInlineStyle(body).getPropertyValue(property) ||
    inSheet?.style.getPropertyValue(property) ||
    (getAttribute(body, attribute) ?? '')
  // In attributes browsers also take hex digits without their "#".
  return written.trim().replace(/^[\da-f]{6}$/i, '#$&')
}

const PARAGRAPHS = /^(?:p|p?\.[\w-]+)$/
const PLAIN_SELECTORS = /^[\w-]*(?:\.[\w-]+)?(?:, [\w-]*(?:\.[\w-]+)?)*$/
const MARGINS = ['margin-top', 'margin-bottom']

/**
 * Writes the margins that style sheets give to paragraphs into the paragraphs. Many mail programs drop the sheets, and
 * each line of a mail from a word processor would then stand apart.
 */
const writeParagraphMargins = (body: HTMLElement, sheetRules: readonly CSSStyleRule[]): void => {
  const rules = new Map<string, CSSStyleDeclaration>()
  /** Selectors of other rules with margins. A margin written into the element would win over them. */
  const otherSelectors: string[] = []
  for (const { selectorText, style } of sheetRules) {
    const named = MARGINS.filter(name => style.getPropertyValue(name))
    if (named.length === 0) continue
    if (named.length < MARGINS.length || !PLAIN_SELECTORS.test(selectorText)) {
      // A selector with "&" or "|" may be valid only within its own sheet.
      if (!/[&|]/.test(selectorText)) otherSelectors.push(selectorText)
      continue
    }
    for (const selector of selectorText.split(', ')) if (PARAGRAPHS.test(selector)) rules.set(selector, style)
  }
  if (rules.size === 0) return
  const others = otherSelectors.join(', ')
  for (const paragraph of selectAll(body, 'p')) {
    const written = getAttribute(paragraph, 'style') ?? ''
    const classes = (getAttribute(paragraph, 'class') ?? '').split(/\s+/)
    const wanted = [...classes.flatMap(name => [`p.${name}`, `.${name}`]), 'p'].find(name => rules.has(name))
    const missing = MARGINS.filter(name => !getInlineStyle(paragraph).getPropertyValue(name))
    if (!wanted || missing.length === 0) continue
    if (others && matchesSelector(paragraph, others)) continue
    const margins = missing.map(name => `${name}: ${rules.get(wanted)?.getPropertyValue(name)};`)
    // As text: the browser would drop what only word processors know, such as the numbers of their lists.
    setAttribute(paragraph, 'style', [...margins, written].join(' ').trim())
  }
}
