// The addresses in what somebody types or pastes. Any at sign will do: whether an address is a good one is asked later.

/** One that is not closed goes on to the end, so that a long text is read only once. */
const QUOTED_TEXT = /"(?:[^"\\]|\\.?)*("(\s*<)?)?/gs

/** An address inside a quoted name is nobody's: the chip would show one person and the mail go to another. */
const withoutQuotedNames = (text: string): string =>
  text.replace(QUOTED_TEXT, (quoted, end?: string, bracket?: string) => {
    if (end === undefined) return quoted
    return bracket ?? (quoted.includes('<') ? ' ' : quoted)
  })

/** Every word with an at sign in its middle. */
export const bareAddresses = (text: string): readonly string[] =>
  withoutQuotedNames(text)
    .split(/[\s<>,;]+/)
    .filter(word => word.slice(1, -1).includes('@'))
    .filter((word, index, words) => !isNameOf(word, words[index + 1]))

/** Many programs write an address without a name as its own: "'ann@x.test' <ann@x.test>". */
const isNameOf = (word: string, address: string | undefined): boolean =>
  word.replace(/^'(.*)'$/, '$1').toLowerCase() === address?.toLowerCase()

/** What a paste leaves of a field's text: it takes the place of the selection. */
export const textLeftByPaste = ({ value, selectionStart, selectionEnd }: HTMLInputElement): string =>
  (value.slice(0, selectionStart ?? value.length) + value.slice(selectionEnd ?? value.length)).trim()

export const extractEmail = (text: string): string | null => {
  if (!text.includes('@')) return null
  const unquoted = withoutQuotedNames(text)
  if (!unquoted.includes('@')) return null
  const inBrackets = /^[^<]*<([^>]*)>/.exec(unquoted)?.[1]
  if (inBrackets?.includes('@')) return inBrackets.trim()
  return bareAddresses(text)[0] ?? text.trim()
}
