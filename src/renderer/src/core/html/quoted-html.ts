import DOMPurify, { type Config } from 'dompurify'
import { getDocumentPart, selectAll } from './dom-access.ts'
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
  const content = DOMPurify.sanitize(getDocumentPart(parsed, 'body').innerHTML, QUOTE_RULES)
  return scoped ? `<style>${scoped}</style>${content}` : content
}
