// Splits texts into words for the full-text index. The index cuts a text at blanks and punctuation, which
// Chinese, Japanese, Korean and Thai do without, so each of their characters becomes a word of its own.
// Whatever compares words itself has to split them in the same way.

import { simplifyLetters } from '../text/plain-letters.ts'

const CJK_CHARACTERS =
  /[\u3040-\u30ff\u31f0-\u31ff\u3400-\u4dbf\u4e00-\u9fff\uac00-\ud7a3\uf900-\ufaff\u{20000}-\u{2fa1f}]/gu

/** Characters of Thai, Lao, Burmese and Khmer. */
const SOUTHEAST_ASIAN_CHARACTERS = /[\u0e00-\u0eff\u1000-\u109f\u1780-\u17ff]/g
/** Hindi vowels. They need no blanks around them, since Hindi has blanks between its words. */
const HINDI_VOWELS = /[\u093e-\u094d]/g
/** Maps vowels to characters for private use. */
const PRIVATE_USE_DISTANCE = 0xd700

/** Replaces a vowel of these scripts, which the index would take for a blank. */
const replaceVowel = (vowel: string): string =>
  String.fromCharCode(vowel.charCodeAt(0) + PRIVATE_USE_DISTANCE)

const segmentSoutheastAsian = (character: string): string =>
  ` ${/\p{M}/u.test(character) ? replaceVowel(character) : character} `

/**
 * The soft hyphen, and Arabic vowels and stretching signs. Few people type them, and the index would cut a
 * word there.
 */
const UNTYPED_SIGNS = /[\u00ad\u0640\u064b-\u0652]/g

/** Combining accents, which the index ignores. */
const ACCENTS = /[\u0300-\u036f]/g
const WORDS = /[\p{L}\p{N}\p{Co}]+/gu

/** Matches texts in which nothing needs replacing, as in most. */
const ONLY_ASCII = /^[\0-\x7f]*$/

/**
 * Prepares a text for the index. Every text that goes into the index has to pass here, or no search finds
 * it.
 */
export const segmentFtsText = (text: string): string =>
  ONLY_ASCII.test(text)
    ? text
    : simplifyLetters(text)
        .replace(UNTYPED_SIGNS, '')
        .replace(HINDI_VOWELS, replaceVowel)
        .replace(CJK_CHARACTERS, ' $& ')
        .replace(SOUTHEAST_ASIAN_CHARACTERS, segmentSoutheastAsian)

export const hasCjkCharacters = (text: string): boolean => text.search(CJK_CHARACTERS) >= 0

/** Splits what the user has typed into pieces. One piece can hold several words, as "e-mail" does. */
export const splitQuery = (query: string): readonly string[] =>
  // A quotation mark would end the phrase around the piece, and the index reads no further than a NUL.
  query.replaceAll('"', ' ').replaceAll('\0', ' ').split(/\s+/).filter(Boolean)

/**
 * Whether the user may still be typing this piece. A single letter does not count, as it would begin nearly
 * every word.
 */
export const isGrowingPiece = (pieces: readonly string[], index: number): boolean =>
  index === pieces.length - 1 && (pieces[index]?.length ?? 0) >= 2

/** Returns the words of a text, in lower case and without accents. */
export const indexedWords = (text: string): readonly string[] =>
  segmentFtsText(text.toLowerCase()).normalize('NFD').replace(ACCENTS, '').normalize('NFC').match(WORDS) ?? []
