// Checks texts that a window sends on to a server.

const CONTROL_CHARACTER = /[\0-\x1f\x7f]/

/** Accepts a text that is not blank and has no control characters. */
export const isPlainText = (value: unknown, maximumLength: number): value is string =>
  typeof value === 'string' &&
  value.trim() !== '' &&
  value.length <= maximumLength &&
  !CONTROL_CHARACTER.test(value)

/** Also refuses spaces at the beginning and the end, which ids never have. */
export const isStrictText = (value: unknown, maximumLength: number): value is string =>
  isPlainText(value, maximumLength) && value === value.trim()

export const isPlainTextList = (
  value: unknown,
  { maximumCount, maximumLength }: Readonly<{ maximumCount: number; maximumLength: number }>,
): value is readonly string[] =>
  Array.isArray(value) &&
  value.length <= maximumCount &&
  value.every(entry => isPlainText(entry, maximumLength))
