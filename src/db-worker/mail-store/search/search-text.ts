// Makes the texts of the full-text index, and the match expression for what the user types.

import { isGrowingPiece, segmentFtsText, splitQuery } from '#shared/mail/index-words.ts'
import { readTextBehindNote } from '#shared/mail/plain-note.ts'
import { listOf } from '#shared/outside-values.ts'
import { cutText } from '#shared/text/cut.ts'
import { storedRecord } from '../core/stored-json.ts'

const MAXIMUM_BODY_LENGTH = 50_000

const NAMED_CHARACTERS: Readonly<Record<string, string>> = {
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  szlig: 'ß',
  aelig: 'æ',
  oelig: 'œ',
  oslash: 'ø',
  shy: '',
}

/**
 * Decodes an HTML entity. The index ignores accents and signs, so a bare letter or a blank will do for all
 * others.
 */
const decodeEntity = (_entity: string, sign: string | undefined, name: string): string => {
  if (sign) {
    const code = Number.parseInt(name, sign === '#' ? 10 : 16)
    return code <= 0x10ffff ? String.fromCodePoint(code) : ' '
  }
  const [, letter] = /^([a-z])(?:grave|acute|circ|tilde|uml|ring|cedil|caron)$/i.exec(name) ?? []
  return NAMED_CHARACTERS[name.toLowerCase()] ?? letter ?? ' '
}

/** Matches elements whose text is not shown. One that never ends hides the rest, as in a browser. */
const HIDDEN_ELEMENTS = [/<style\b.*?(?:<\/style\s*>|$)/gis, /<script\b.*?(?:<\/script\s*>|$)/gis] as const

const textOfHtml = (html: string): string => {
  const shown = HIDDEN_ELEMENTS.reduce((rest, element) => rest.replace(element, ' '), html)
  // Searches tags only up to the last bracket: behind it every "<" would read the whole rest in vain.
  const tagsEnd = shown.lastIndexOf('>') + 1
  const untagged = shown.slice(0, tagsEnd).replace(/<[^>]*>/g, ' ') + shown.slice(tagsEnd)
  return untagged
    .replace(/&(#x?)?([a-z\d]{1,9});/gi, decodeEntity)
    .replace(/\s+/g, ' ')
    .trim()
}

/** Returns the searchable text of a body. */
export const extractFtsBody = (html: string | null | undefined, text: string | null | undefined): string => {
  const plain = text && /\S/.test(text) ? cutText(text, MAXIMUM_BODY_LENGTH) : ''
  const parts = [plain, readTextBehindNote(plain, () => textOfHtml(html ?? ''))]
  return cutText(parts.filter(Boolean).join(' '), MAXIMUM_BODY_LENGTH)
}

/** Returns the recipients of a message without Bcc, which stays out of the index. */
export const ftsRecipients = (extrasJson: string | null | undefined): string => {
  const { to, cc } = storedRecord(extrasJson)
  return [to, cc]
    .flatMap(recipients => listOf(recipients as readonly unknown[]))
    .filter(recipient => typeof recipient === 'string')
    .join(' ')
}

/** Builds a match expression. All words have to occur, in any order. The last one may be incomplete. */
export const escapeFtsQuery = (query: string): string => {
  const pieces = splitQuery(query)
  const phrases = pieces.map((piece, index) => {
    const phrase = `"${segmentFtsText(piece).trim().replace(/\s+/g, ' ')}"`
    return isGrowingPiece(pieces, index) ? `${phrase}*` : phrase
  })
  return phrases.join(' ') || '""'
}
