// The text index and what the user types meet in one form: the index cuts words at blanks, which Chinese, Japanese and
// Korean do without, so each of their characters becomes a word of its own.

import { listOf } from '#shared/outside-values.ts'
import { cutText } from '#shared/text/cut.ts'
import { storedRecord } from '../core/stored-json.ts'

const MAXIMUM_BODY_LENGTH = 50_000

const CJK_CHAR_RE =
  /[\u3040-\u30ff\u31f0-\u31ff\u3400-\u4dbf\u4e00-\u9fff\uac00-\ud7a3\uf900-\ufaff\u{20000}-\u{2fa1f}]/gu

/** Every text that goes into the index has to pass here, or no search finds it. */
export const segmentFtsText = (text: string): string => text.replace(CJK_CHAR_RE, ' $& ')

const ENTITIES = [
  [/&nbsp;/gi, ' '],
  [/&amp;/gi, '&'],
  [/&lt;/gi, '<'],
  [/&gt;/gi, '>'],
  [/&quot;/gi, '"'],
  [/&#39;/gi, "'"],
] as const

/** An element that never ends takes the rest with it, as in a browser. */
const HIDDEN_ELEMENTS = [/<style\b.*?(?:<\/style\s*>|$)/gis, /<script\b.*?(?:<\/script\s*>|$)/gis] as const

const textOfHtml = (html: string): string => {
  const shown = HIDDEN_ELEMENTS.reduce((rest, element) => rest.replace(element, ''), html)
  // Only up to the last bracket: behind it every "<" would read the whole rest in vain.
  const tagsEnd = shown.lastIndexOf('>') + 1
  const untagged = shown.slice(0, tagsEnd).replace(/<[^>]*>/g, ' ') + shown.slice(tagsEnd)
  return ENTITIES.reduce((text, [entity, character]) => text.replace(entity, character), untagged)
    .replace(/\s+/g, ' ')
    .trim()
}

/** The part of a body that can be searched. */
export const extractFtsBody = (html: string | null | undefined, text: string | null | undefined): string => {
  if (text && /\S/.test(text)) return cutText(text, MAXIMUM_BODY_LENGTH)
  return cutText(textOfHtml(html ?? ''), MAXIMUM_BODY_LENGTH)
}

/** Hidden copies stay out of the index. */
export const ftsRecipients = (extrasJson: string | null | undefined): string => {
  const { to, cc } = storedRecord(extrasJson)
  return [to, cc]
    .flatMap(recipients => listOf(recipients as readonly unknown[]))
    .filter(recipient => typeof recipient === 'string')
    .join(' ')
}

/** All words have to occur, in any order. The last one may still be growing. */
export const escapeFtsQuery = (query: string): string => {
  // A quotation mark would end the phrase around the word, and the index reads no further than a NUL.
  const words = query.replaceAll('"', ' ').replaceAll('\0', ' ').split(/\s+/).filter(Boolean)
  if (words.length === 0) return '""'
  const phrases = words.map(word => `"${segmentFtsText(word).trim().replace(/\s+/g, ' ')}"`)
  const isGrowing = (words.at(-1)?.length ?? 0) >= 2
  return phrases.join(' ') + (isGrowing ? '*' : '')
}
