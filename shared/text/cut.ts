/** Cuts a text to a length in code units, and never leaves half a character. */
export const cutText = (text: string, maximumLength: number): string =>
  text.length <= maximumLength ? text : text.slice(0, maximumLength).replace(/[\ud800-\udbff]$/, '')
