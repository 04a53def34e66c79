// Plain text where HTML is expected.

const ENTITIES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
}

/** Safe as text and as the quoted value of an attribute. */
export const escapeHtml = (text: string): string =>
  text.replace(/[&<>"']/g, character => ENTITIES[character] ?? character)

export const plainToHtml = (text: string): string => escapeHtml(text).replace(/\r\n?|\n/g, '<br>')

/** The same for a whole message: its columns and indentations rest on blanks, of which HTML shows one for many. */
export const plainBodyToHtml = (text: string): string =>
  plainToHtml(text.replaceAll('\t', '    ').replace(/^ | (?= )/gm, '\u00a0'))

/** Whoever writes these knows that HTML does not keep the ends of lines. */
const LINE_TAG = /<(?:html|head|body|meta|style|br|div|p|li|tr|h[1-6]|pre|blockquote|center|section)\b/i

/** Some calendars mark words and links, but end lines as in plain text. A browser would show them as one. */
export const withLineBreaks = (html: string): string =>
  LINE_TAG.test(html)
    ? html
    : html.replace(/<[^<>]*>|\r\n?|\n/g, found => (found.startsWith('<') ? found : '<br>'))

/** Whether a body that arrived as HTML holds no markup at all. */
export const isPlainTextContent = (content: string): boolean =>
  content !== '' && !/<[a-z][a-z0-9]*[\s>/]|<!doctype|<html/i.test(content)
