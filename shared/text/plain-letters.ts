// Names and labels as people type them whose keyboard lacks some of the letters, or who are in a hurry.

const ACCENTS = /[\u0300-\u036f]/g

/** Letters that are more than one with an accent. */
const PLAIN_FORMS: Readonly<Record<string, string>> = {
  ł: 'l',
  ø: 'o',
  đ: 'd',
  ı: 'i',
  ß: 'ss',
  æ: 'ae',
  œ: 'oe',
}

/** In lower case: "lukasz" for "Łukasz". */
export const plainLetters = (text: string): string =>
  text
    .toLowerCase()
    .normalize('NFD')
    .replace(ACCENTS, '')
    // Korean syllables have come apart too.
    .normalize('NFC')
    .replace(/[łøđıßæœ]/g, letter => PLAIN_FORMS[letter] ?? letter)

/** "garcia" is in "García" too, but "garcía" not in "Garcia": whoever types an accent means it. */
export const holdsTyped = (text: string, typed: string): boolean => {
  const wanted = typed.toLowerCase()
  return text.toLowerCase().includes(wanted) || plainLetters(text).includes(wanted)
}
