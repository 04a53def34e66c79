import { cutText } from '#shared/text/cut.ts'

const MAXIMUM_LENGTH = 8000

/** Copies a value and shortens its long texts. Of a `tail` the end is kept, because its last line is shown. */
export const capStrings = (value: unknown): unknown => {
  if (typeof value === 'string') return cutText(value, MAXIMUM_LENGTH)
  if (Array.isArray(value)) return value.map(capStrings)
  return isPlainRecord(value)
    ? Object.fromEntries(Object.entries(value).map(([name, field]) => [name, capField(name, field)]))
    : value
}

const capField = (name: string, value: unknown): unknown =>
  name === 'tail' && typeof value === 'string'
    ? // Drops half of a surrogate pair that the cut may have left.
      value.slice(-MAXIMUM_LENGTH).replace(/^[\udc00-\udfff]/, '')
    : capStrings(value)

const isPlainRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null && Object.getPrototypeOf(value) === Object.prototype
