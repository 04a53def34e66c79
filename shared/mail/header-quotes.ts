// Reads address headers with quoted names. Text inside quotes is only a name: a comma there separates no
// recipients and an address there is nobody's, else a sender could pass for somebody else. Headers come from
// strangers, so nothing here reads a stretch of text twice.

/** Returns the place of the quote that closes the one at `open`, or -1. */
const closingQuote = (text: string, open: number): number => {
  let at = open + 1
  while (at < text.length && text[at] !== '"') at += text[at] === '\\' ? 2 : 1
  return at < text.length ? at : -1
}

/** Whether one pair of quotes encloses the whole text. */
export const isQuoted = (text: string): boolean =>
  text.startsWith('"') && text.length > 1 && closingQuote(text, 0) === text.length - 1

/** Visits angle brackets, commas and semicolons outside quotes. A quote that never closes is plain text. */
export const forEachHeaderMark = (text: string, visit: (mark: string, at: number) => void): void => {
  let canClose = true
  for (let at = 0; at < text.length; at++) {
    const character = text.charAt(at)
    if (character === '"' && canClose) {
      const end = closingQuote(text, at)
      canClose = end !== -1
      if (canClose) at = end
    } else if (character === '<' || character === '>' || character === ',' || character === ';') {
      visit(character, at)
    }
  }
}
