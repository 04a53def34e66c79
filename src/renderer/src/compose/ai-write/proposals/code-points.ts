// Converts offsets. Those that cross to the server count Unicode code points; a position in a string counts UTF-16
// units.

export const countCodePoints = (text: string): number => {
  let count = 0
  for (const _ of text) count++
  return count
}

/** The position in the string. An offset beyond the text gives its end. */
export const codePointOffsetToIndex = (text: string, offset: number): number => {
  let index = 0
  for (let passed = 0; passed < offset && index < text.length; passed++)
    index += (text.codePointAt(index) ?? 0) > 0xffff ? 2 : 1
  return index
}
