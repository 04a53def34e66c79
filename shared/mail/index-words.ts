// The words of the text index. It cuts a text at blanks and signs, which Chinese, Japanese, Korean and Thai do without, so
// each of their characters becomes a word of its own. Whatever compares words itself has to split them in the same way.

import { spellPlainly } from '../text/plain-letters.ts'

const CJK_CHARACTERS =
  /[\u3040-\u30ff\u31f0-\u31ff\u3400-\u4dbf\u4e00-\u9fff\uac00-\ud7a3\uf900-\ufaff\u{20000}-\u{2fa1f}]/gu

/** Thai, Lao, Burmese and Khmer. */
const SOUTHEAST_ASIAN_CHARACTERS = /[\u0e00-\u0eff\u1000-\u109f\u1780-\u17ff]/g
/** Hindi has blanks between its words. */
const HINDI_VOWELS = /[\u093e-\u094d]/g
/** Leads to characters for private use. */
const PRIVATE_USE_DISTANCE = 0xd700

/** The index takes the vowels of all these for blanks, but not what stands in for them here. */
const replaceVowel = (vowel: string): string =>
  String.fromCharCode(vowel.charCodeAt(0) + PRIVATE_USE_DISTANCE)

const segmentSoutheastAsian = (character: string): string =>
  ` ${/\p{M}/u.test(character) ? replaceVowel(character) : character} `

/** The soft hyphen, and the vowels and stretches of Arabic: few type them, and the index would cut a word there. */
const UNTYPED_SIGNS = /[\u00ad\u0640\u064b-\u0652]/g

/** Accents that the index ignores. */
const ACCENTS = /[\u0300-\u036f]/g
const WORDS = /[\p{L}\p{N}\p{Co}]+/gu

/** Nothing of this is replaced. Most texts hold nothing else. */
const ONLY_ASCII = /^[\0-\x7f]*$/

/** Every text that goes into the index has to pass here, or no search finds it. */
export const segmentFtsText = (text: string): string =>
  ONLY_ASCII.test(text)
    ? text
    : spellPlainly(text)
        .replace(UNTYPED_SIGNS, '')
        .replace(HINDI_VOWELS, replaceVowel)
        .replace(CJK_CHARACTERS, ' $& ')
        .replace(SOUTHEAST_ASIAN_CHARACTERS, segmentSoutheastAsian)

export const hasCjkCharacters = (text: string): boolean => text.search(CJK_CHARACTERS) >= 0

/** What the user has typed, piece by piece. One piece can hold several words, as "e-mail" does. */
export const splitQuery = (query: string): readonly string[] =>
  // A quotation mark would end the phrase around the piece, and the index reads no further than a NUL.
  query.replaceAll('"', ' ').replaceAll('\0', ' ').split(/\s+/).filter(Boolean)

/** The last piece may still be growing. A single letter would begin nearly every word. */
export const isGrowingPiece = (pieces: readonly string[], index: number): boolean =>
  index === pieces.length - 1 && (pieces[index]?.length ?? 0) >= 2

/** The words of a text, in lower case and without accents. */
export const indexedWords = (text: string): readonly string[] =>
  segmentFtsText(text.toLowerCase()).normalize('NFD').replace(ACCENTS, '').normalize('NFC').match(WORDS) ?? []
