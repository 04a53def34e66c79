// Finds the JSON answer of a command-line program between its log lines.

import { parseJson } from '#shared/outside-values.ts'

/** The lookaheads skip most brackets of a log, which begin no JSON: "[12:04:31]", "[info]", "{x". */
const STARTS = /\{(?=\s*["}])|\[(?=\s*(?:[[{"\]]|-?\d[\d.eE+-]*\s*[,\]]|true|false|null))/g

/**
 * Limits the search: each bracket may begin a value that only the end of the text refutes, so a long text could take minutes.
 */
const STEPS_FOR_EACH_CHARACTER = 8
const LEAST_STEPS = 1_000_000
/** No program nests its records deeper. */
const DEEPEST = 1000

/** Returns the first record or list in a text, or null when there is none or the search takes too long. */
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

/** Finds where the value that begins at `start` closes, or where it turns out not to be one. */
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
