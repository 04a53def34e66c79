import { cutText } from '#shared/text/cut.ts'

const MAXIMUM_LENGTH = 8000

/** A copy in which no text is long. Of a `tail` the end stays, because its last line is shown. */
export const capStrings = (value: unknown): unknown => {
  if (typeof value === 'string') return cutText(value, MAXIMUM_LENGTH)
  if (Array.isArray(value)) return value.map(capStrings)
  return isPlainRecord(value)
    ? Object.fromEntries(Object.entries(value).map(([name, field]) => [name, capField(name, field)]))
    : value
}

const capField = (name: string, value: unknown): unknown =>
  name === 'tail' && typeof value === 'string'
    ? // A character of two code units may have lost its first.
      value.slice(-MAXIMUM_LENGTH).replace(/^[\udc00-\udfff]/, '')
    : capStrings(value)

const isPlainRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null && Object.getPrototypeOf(value) === Object.prototype
