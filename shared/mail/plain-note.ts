/** A longer plain part is the message itself, and reading its HTML too would cost time for nothing. */
const MAXIMUM_NOTE_LENGTH = 2_000

const countReadable = (text: string): number => text.replace(/https?:\S+|\s+/gi, '').length

/** For whoever has to wait for the text of the HTML. */
export const canBeNote = (plain: string): boolean => countReadable(plain) <= MAXIMUM_NOTE_LENGTH

/**
 * Many plain parts are a mere note with long links, which says to read the message in a browser. What the user sees is
 * only in the HTML then, and this gives its text. Empty where the plain part says it all.
 */
export const textBehindNote = (plain: string, readHtml: () => string): string => {
  const length = countReadable(plain)
  const shown = length > MAXIMUM_NOTE_LENGTH ? '' : readHtml()
  return !plain.trim() || countReadable(shown) > 2 * length ? shown : ''
}
