import { stripHtmlDescription } from '#main/calendar/api/description-text.ts'

const ENTITIES: Readonly<Record<string, string>> = {
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  '#39': "'",
  nbsp: ' ',
}

/** Turns HTML into plain text with one line for each paragraph. */
export const textOfHtml = (html: string): string =>
  html
    .replace(/<(?:br|\/p|\/div|\/li)\b[^<>]*>/gi, '\n')
    .replace(/<[^<>]*>/g, '')
    .replace(/&(amp|lt|gt|quot|#39|nbsp);/g, (whole, name: string) => ENTITIES[name] ?? whole)
    .trim()

const LINK = /<a\s([^<>]*)>((?:[^<]|<(?!\/?a\b))*)<\/a>/gi
/** A pattern of its own: as a part of `LINK`, it would take seconds for a tag that is never closed. */
const ADDRESS = /\bhref=["']?(https?:[^"'\s<>]+)/i

/**
 * Turns an event's description into plain text. Links keep their address: often it is the only way into the
 * meeting.
 */
export const textOfDescription = (html: string): string =>
  stripHtmlDescription(
    html.replace(LINK, (_, attributes: string, words: string) => {
      const address = ADDRESS.exec(attributes)?.[1]
      return !address || textOfHtml(words).includes('://') ? words : `${words} (${address})`
    }),
  ) ?? ''
