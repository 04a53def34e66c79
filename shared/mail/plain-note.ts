/** A longer plain part is the message itself, so that its HTML need not be read. */
const MAXIMUM_NOTE_LENGTH = 2_000

const countReadable = (text: string): number => text.replace(/https?:\S+|\s+/gi, '').length

/** Whether a plain part is short enough to be a mere note, so that the HTML has to be read. */
export const canBeNote = (plain: string): boolean => countReadable(plain) <= MAXIMUM_NOTE_LENGTH

/**
 * Returns the text of the HTML part when the plain part is a mere note, such as a link with the advice to
 * read the message in a browser. Empty when the plain part says it all.
 */
export const readTextBehindNote = (plain: string, readHtml: () => string): string => {
  const length = countReadable(plain)
  const shown = length > MAXIMUM_NOTE_LENGTH ? '' : readHtml()
  return !plain.trim() || countReadable(shown) > 2 * length ? shown : ''
}
