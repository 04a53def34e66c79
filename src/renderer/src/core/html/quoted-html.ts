import DOMPurify, { type Config } from 'dompurify'
import { getAttribute, getDocumentPart, getInlineStyle, selectAll } from './dom-access.ts'
import { getLuminance, parseColor } from './email-colors.ts'
import { REFERENCE_MESSAGE_CLASS, scopeForEmbedding } from './scoped-styles.ts'

/**
 * The sanitiser's own lists already refuse every handler. Its rule for addresses must stay too: with our attachment
 * scheme allowed, a received mail could pull the files of other mails into a reply.
 */
const QUOTE_RULES: Config = {
  FORBID_TAGS: ['script', 'object', 'embed', 'applet', 'iframe', 'base', 'link', 'form', 'title'],
  FORBID_ATTR: ['action', 'formaction'],
  ALLOW_DATA_ATTR: false,
  // Otherwise the styles at the beginning are lost.
  FORCE_BODY: true,
}

/** A brightness on which black letters can still be read. */
const DARKEST_READABLE_PAPER = 110

/**
 * The body of a message, made fit for quoting in a reply or forward. Sheets of its head are scoped here; those of its
 * body by `normalizeEditorHtml`, which the result has to pass before it enters a page.
 */
export const sanitizeQuotedContent = (html: string | null | undefined): string => {
  if (!html) return ''
  if (!/^\s*<(?:!doctype\s|html)/i.test(html)) return DOMPurify.sanitize(html, QUOTE_RULES)
  const parsed = new DOMParser().parseFromString(html, 'text/html')
  const sheets = selectAll(getDocumentPart(parsed, 'head'), 'style').map(sheet => sheet.textContent)
  const scoped = scopeForEmbedding(sheets.join('\n'), REFERENCE_MESSAGE_CLASS)
  const content = DOMPurify.sanitize(bodyOnItsPaper(getDocumentPart(parsed, 'body')), QUOTE_RULES)
  return scoped ? `<style>${scoped}</style>${content}` : content
}

/** A dark mail takes its paper along: on a white one nobody could read its light letters. */
const bodyOnItsPaper = (body: HTMLElement): string => {
  const readColor = (property: string, attribute: string) => {
    const written = getInlineStyle(body).getPropertyValue(property) || (getAttribute(body, attribute) ?? '')
    // In attributes browsers also take hex digits without their "#".
    return written.trim().replace(/^[\da-f]{6}$/i, '#$&')
  }
  const paper = readColor('background-color', 'bgcolor').replace(/^black$/i, '#000000')
  const color = parseColor(paper)
  if (!color || getLuminance(color) > DARKEST_READABLE_PAPER) return body.innerHTML
  const sheet = document.implementation.createHTMLDocument().createElement('div')
  sheet.style.backgroundColor = paper
  sheet.style.color = readColor('color', 'text')
  return sheet.outerHTML.replace('</div>', () => `${body.innerHTML}</div>`)
}
