/** The beginning of a text, by length in code units. Never ends in half a character. */
export const cutText = (text: string, maximumLength: number): string =>
  text.length <= maximumLength ? text : text.slice(0, maximumLength).replace(/[\ud800-\udbff]$/, '')
