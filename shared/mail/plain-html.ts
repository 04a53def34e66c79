// Turns plain text into HTML.

const ENTITIES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
}

/** Escapes text for HTML, also for the quoted value of an attribute. */
export const escapeHtml = (text: string): string =>
  text.replace(/[&<>"']/g, character => ENTITIES[character] ?? character)

export const plainToHtml = (text: string): string => escapeHtml(text).replace(/\r\n?|\n/g, '<br>')

/**
 * Turns the text of a whole message into HTML. Its columns and indentations rest on blanks, of which HTML
 * would show one for many.
 */
export const plainBodyToHtml = (text: string): string =>
  plainToHtml(text.replaceAll('\t', '    ').replace(/^ | (?= )/gm, '\u00a0'))

/** Tags of authors who know that HTML does not keep line breaks. */
const LINE_TAG = /<(?:html|head|body|meta|style|br|div|p|li|tr|h[1-6]|pre|blockquote|center|section)\b/i

/**
 * Adds line breaks to HTML that ends its lines as in plain text. Some calendars write it so, and a browser
 * would show it as one line.
 */
export const addLineBreaks = (html: string): string =>
  LINE_TAG.test(html)
    ? html
    : html.replace(/<[^<>]*>|\r\n?|\n/g, found => (found.startsWith('<') ? found : '<br>'))

/** Whether a body that arrived as HTML holds no markup at all. */
export const isPlainTextContent = (content: string): boolean =>
  content !== '' && !/<[a-z][a-z0-9]*[\s>/]|<!doctype|<html/i.test(content)
