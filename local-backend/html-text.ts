import { stripHtmlDescription } from '#main/calendar/api/description-text.ts'

const ENTITIES: Readonly<Record<string, string>> = {
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  '#39': "'",
  nbsp: ' ',
}

/** A line for each paragraph. */
export const textOfHtml = (html: string): string =>
  html
    .replace(/<(?:br|\/p|\/div|\/li)\b[^<>]*>/gi, '\n')
    .replace(/<[^<>]*>/g, '')
    .replace(/&(amp|lt|gt|quot|#39|nbsp);/g, (whole, name: string) => ENTITIES[name] ?? whole)
    .trim()

const LINK = /<a\s([^<>]*)>((?:[^<]|<(?!\/?a\b))*)<\/a>/gi
/** Apart from the link: in one pattern, a tag that nothing closes would take seconds. */
const ADDRESS = /\bhref=["']?(https?:[^"'\s<>]+)/i

/** Of an event. The way into its meeting often hides behind a word, and would be lost without its address. */
export const textOfDescription = (html: string): string =>
  stripHtmlDescription(
    html.replace(LINK, (_, attributes: string, words: string) => {
      const address = ADDRESS.exec(attributes)?.[1]
      return !address || textOfHtml(words).includes('://') ? words : `${words} (${address})`
    }),
  ) ?? ''
