// Rules for texts that go on to a server from a window.

const CONTROL_CHARACTER = /[\0-\x1f\x7f]/

/** Not blank. */
export const isPlainText = (value: unknown, maximumLength: number): value is string =>
  typeof value === 'string' &&
  value.trim() !== '' &&
  value.length <= maximumLength &&
  !CONTROL_CHARACTER.test(value)

/** Also without blanks around it, as ids are. */
export const isStrictText = (value: unknown, maximumLength: number): value is string =>
  isPlainText(value, maximumLength) && value === value.trim()

export const isPlainTextList = (
  value: unknown,
  { maximumCount, maximumLength }: Readonly<{ maximumCount: number; maximumLength: number }>,
): value is readonly string[] =>
  Array.isArray(value) &&
  value.length <= maximumCount &&
  value.every(entry => isPlainText(entry, maximumLength))
