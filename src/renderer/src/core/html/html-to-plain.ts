import { getDocumentPart } from './dom-access.ts'

const LINE_ENDS = /<br\s*\/?>|<\/(?:p|div|tr|li|h[1-6]|blockquote)\s*>/gi

/** Returns the readable text of HTML, with its lines. */
export const htmlToPlain = (html: string): string => {
  if (!html || typeof DOMParser === 'undefined') return html.trim()
  const parsed = new DOMParser().parseFromString(html.replace(LINE_ENDS, '\n'), 'text/html')
  const body = getDocumentPart(parsed, 'body')
  for (const element of body.querySelectorAll('script, style')) element.remove()
  return (
    body.textContent
      .replace(/[\u00a0\u2007\u202f]/g, ' ')
      // Matches only from the start of a run: a mail can hold hundreds of thousands of blanks in a row.
      .replace(/(?<![ \t])[ \t]+\n/g, '\n')
      .replace(/\n{3,}/g, '\n\n')
      .trim()
  )
}
