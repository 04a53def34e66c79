// Finds the answer of a command-line program between the lines that it has logged.

import { parseJson } from '#shared/outside-values.ts'

/** With what follows, since most brackets of a log begin no JSON: "[12:04:31]", "[info]", "{x". */
const STARTS = /\{(?=\s*["}])|\[(?=\s*(?:[[{"\]]|-?\d[\d.eE+-]*\s*[,\]]|true|false|null))/g

/** Each bracket may begin a value that only the end of the text refutes, so a long text could take minutes. */
const STEPS_FOR_EACH_CHARACTER = 8
const LEAST_STEPS = 1_000_000
/** No program answers with more records in each other. */
const DEEPEST = 1000

/** The first record or list in a text. Null when there is none, or when the search takes too long. */
export const findJsonValue = (text: string): unknown => {
  let steps = Math.max(text.length * STEPS_FOR_EACH_CHARACTER, LEAST_STEPS)
  for (const { index } of text.matchAll(STARTS)) {
    const { end, isClosed } = findClosingMark(text, index, index + steps)
    const value = isClosed ? parseJson(text.slice(index, end)) : null
    if (value !== null) return value
    steps -= end - index
    if (steps <= 0) return null
  }
  return null
}

/** Where the value that begins at `start` is closed, or where it turns out that it is none. */
const findClosingMark = (
  text: string,
  start: number,
  limit: number,
): Readonly<{ end: number; isClosed: boolean }> => {
  const open: string[] = []
  const last = Math.min(text.length, limit)
  let isInString = false
  for (let position = start; position < last; position++) {
    const mark = text[position]
    if (isInString) {
      if (mark === '\\') position++
      else if (mark === '"') isInString = false
    } else if (mark === '"') isInString = true
    else if (mark === '{' || mark === '[') {
      if (open.push(mark) > DEEPEST) return { end: position, isClosed: false }
    } else if (mark === '}' || mark === ']') {
      const isExpected = open.pop() === (mark === '}' ? '{' : '[')
      if (!isExpected || open.length === 0) return { end: position + 1, isClosed: isExpected }
    }
  }
  return { end: last, isClosed: false }
}
