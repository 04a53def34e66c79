// Names and labels as people type them whose keyboard lacks some of the letters, or who are in a hurry.

/** Not the breve of й and ў: nobody types these without it. */
const ACCENTS = /(?<![иу])\u0306|[\u0300-\u0305\u0307-\u036f]/g

/** Letters that are more than one with an accent, and the one that Russian mail writes either way. */
const PLAIN_FORMS: Readonly<Record<string, string>> = {
  ł: 'l',
  ø: 'o',
  đ: 'd',
  ı: 'i',
  ß: 'ss',
  æ: 'ae',
  œ: 'oe',
  ё: 'е',
}

/** "lukasz" for "łukasz", and "strasse" for "straße". Other accents stay. */
export const spellPlainly = (text: string): string =>
  text.replace(/[łøđıßæœё]/giu, letter => PLAIN_FORMS[letter.toLowerCase()] ?? letter)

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
  return text.toLowerCase().includes(wanted) || plainLetters(text).includes(wanted)
}
