// Finds the addresses in what somebody types or pastes. Any at sign will do: whether an address is a good one is asked
// later.

/** A quote that is not closed goes on to the end, so that a long text is read only once. */
const QUOTED_TEXT = /"(?:[^"\\]|\\.?)*("(\s*<)?)?/gs

/** Leaves out quoted names that hold an address: the chip would show one person and the mail go to another. */
const removeQuotedNames = (text: string): string =>
  text.replace(QUOTED_TEXT, (quoted, end?: string, bracket?: string) => {
    if (end === undefined) return quoted
    return bracket ?? (quoted.includes('<') ? ' ' : quoted)
  })

/** Copied addresses come with marks that nobody sees, quotes or brackets, a full stop, "mailto:" or "E-mail:". */
const INVISIBLE_MARKS = /[\u200b\u200e\u200f\u202a-\u202e\u2060\u2066-\u2069]/g
const WRAPPED = /^(?:'(.*)'|"(.*)"|\((.*)\)|\[(.*)\])$/s

export const cleanAddress = (copied: string): string => {
  const visible = copied.replace(INVISIBLE_MARKS, '').trim().replace(/\.$/, '')
  const unwrapped = WRAPPED.exec(visible)?.slice(1).find(Boolean) ?? visible
  return /^mailto:([^?]+)/i.exec(unwrapped)?.[1] ?? unwrapped.replace(/^[^@"]*[:：]/, '')
}

/** Puts "," and ";" for the separators of Chinese, Japanese and Arabic keyboards. The text keeps its length. */
export const toPlainSeparators = (text: string): string =>
  text.replace(/[，、،]/g, ',').replace(/[；؛]/g, ';')

const hasInnerAtSign = (word: string | undefined): boolean => word?.slice(1, -1).includes('@') ?? false

/** Finds every word with an at sign in its middle. */
export const bareAddresses = (text: string): readonly string[] => {
  const pieces = toPlainSeparators(removeQuotedNames(text)).split(/([\s<>,;]+)/)
  return pieces
    .filter((word, index) => index % 2 === 0 && hasInnerAtSign(word) && !isNameAt(pieces, index))
    .map(cleanAddress)
}

/**
 * Whether this word is the name in front of an address. Many programs write an address as the name of another, or of
 * itself: "ann@old.test <ann@new.test>". Only the one in brackets gets the mail.
 */
const isNameAt = (pieces: readonly string[], index: number): boolean =>
  /^[ \u00a0]*<$/.test(pieces[index + 1] ?? '') && hasInnerAtSign(pieces[index + 2])

/** What a field still holds once its text was sent: the user may have written the next address behind it meanwhile. */
export const readUnsentText = (text: string, sent: string): string =>
  text.startsWith(sent) ? text.slice(sent.length).replace(/^[\s,;]+/, '') : text

/** What a paste leaves of a field's text, whose selection it replaces. */
export const readTextLeftByPaste = ({ value, selectionStart, selectionEnd }: HTMLInputElement): string =>
  (value.slice(0, selectionStart ?? value.length) + value.slice(selectionEnd ?? value.length)).trim()

export const extractEmail = (text: string): string | null => {
  if (!text.includes('@')) return null
  const unquoted = removeQuotedNames(text)
  if (!unquoted.includes('@')) return null
  const inBrackets = /^[^<]*<([^>]*)>/.exec(unquoted)?.[1]
  if (inBrackets?.includes('@')) return cleanAddress(inBrackets)
  return bareAddresses(text)[0] ?? cleanAddress(text)
}
