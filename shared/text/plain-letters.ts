// Compares names and labels with what people type whose keyboard lacks some of the letters, or who are in a
// hurry.

/** Combining accents, except the breve of й and ў, which everybody types. */
const ACCENTS = /(?<![иу])\u0306|[\u0300-\u0305\u0307-\u036f]/g

/**
 * Letters that are more than another one with an accent, and those that Russian and Arabic mail writes in
 * two ways.
 */
const PLAIN_FORMS: Readonly<Record<string, string>> = {
  ł: 'l',
  ø: 'o',
  đ: 'd',
  ı: 'i',
  ß: 'ss',
  æ: 'ae',
  œ: 'oe',
  ё: 'е',
  آ: 'ا',
  أ: 'ا',
  إ: 'ا',
  ة: 'ه',
  ى: 'ي',
}

const OTHER_LETTERS = new RegExp(`[${Object.keys(PLAIN_FORMS).join('')}]`, 'giu')

/** Full-width Latin letters and digits, and half-width Katakana, which occur in Japanese and Chinese mail. */
const OTHER_WIDTHS = /[\uff10-\uff19\uff21-\uff3a\uff41-\uff5a\uff66-\uff9f]+/g

/**
 * Replaces letters that a keyboard may lack: "lukasz" for "łukasz", and "strasse" for "straße". Other
 * accents stay.
 */
export const simplifyLetters = (text: string): string =>
  text
    .replace(OTHER_WIDTHS, letters => letters.normalize('NFKC'))
    .replace(OTHER_LETTERS, letter => PLAIN_FORMS[letter.toLowerCase()] ?? letter)

/** Returns the text in lower case and without accents: "lukasz" for "Łukasz". */
export const stripAccents = (text: string): string =>
  simplifyLetters(text.toLowerCase())
    .normalize('NFD')
    .replace(ACCENTS, '')
    // Joins Korean syllables again, which have come apart too.
    .normalize('NFC')

/**
 * Whether a text contains what somebody has typed. "garcia" is in "García" too, but "garcía" is not in
 * "Garcia": an accent that was typed must match.
 */
export const containsTyped = (text: string, typed: string): boolean => {
  const wanted = typed.toLowerCase()
  return text.toLowerCase().includes(wanted) || stripAccents(text).includes(simplifyLetters(wanted))
}
