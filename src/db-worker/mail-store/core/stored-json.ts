import { recordOf } from '#shared/outside-values.ts'

/** Returns the object in a JSON column. Damaged text, or any other value, counts as an empty object. */
export const storedRecord = (json: unknown): Readonly<Record<string, unknown>> => recordOf(storedValue(json))

/** Returns undefined for text that is no JSON. */
export const storedValue = (json: unknown): unknown => {
  if (typeof json !== 'string') return undefined
  try {
    return JSON.parse(json)
  } catch {
    return undefined
  }
}
