// Names and labels as people type them whose keyboard lacks some of the letters, or who are in a hurry.

/** Not the breve of й and ў: nobody types these without it. */
const ACCENTS = /(?<![иу])\u0306|[\u0300-\u0305\u0307-\u036f]/g

/** Letters that are more than one with an accent, and those that Russian and Arabic mail writes either way. */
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

/** Japanese and Chinese mail also has Latin letters and digits as wide as its own, and narrow Katakana. */
const OTHER_WIDTHS = /[\uff10-\uff19\uff21-\uff3a\uff41-\uff5a\uff66-\uff9f]+/g

/** "lukasz" for "łukasz", and "strasse" for "straße". Other accents stay. */
export const spellPlainly = (text: string): string =>
  text
    .replace(OTHER_WIDTHS, letters => letters.normalize('NFKC'))
    .replace(OTHER_LETTERS, letter => PLAIN_FORMS[letter.toLowerCase()] ?? letter)

/** In lower case: "lukasz" for "Łukasz". */
export const plainLetters = (text: string): string =>
  spellPlainly(text.toLowerCase())
    .normalize('NFD')
    .replace(ACCENTS, '')
    // Korean syllables have come apart too.
    .normalize('NFC')

/** "garcia" is in "García" too, but "garcía" not in "Garcia": whoever types an accent means it. */
export const holdsTyped = (text: string, typed: string): boolean => {
  const wanted = typed.toLowerCase()
  return text.toLowerCase().includes(wanted) || plainLetters(text).includes(spellPlainly(wanted))
}
