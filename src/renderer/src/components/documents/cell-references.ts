// Converts the names of cells: "AA3" is column 26 in row 2, as both count from 0.

const LETTERS = 26
const CODE_BEFORE_A = 64

/** Returns the column of a reference, or -1 without letters. */
export const colIndexFromRef = (reference: string): number => {
  const letters = /^[a-z]*/i.exec(reference)?.[0].toUpperCase() ?? ''
  return [...letters].reduce((sum, letter) => sum * LETTERS + letter.charCodeAt(0) - CODE_BEFORE_A, 0) - 1
}

/** Returns the row of a reference, or NaN without a number. */
export const rowIndexFromRef = (reference: string): number =>
  Number.parseInt(reference.replace(/^[a-z]*/i, ''), 10) - 1

export const columnLabel = (index: number): string =>
  (index < LETTERS ? '' : columnLabel(Math.floor(index / LETTERS) - 1)) +
  String.fromCharCode(CODE_BEFORE_A + 1 + (index % LETTERS))
