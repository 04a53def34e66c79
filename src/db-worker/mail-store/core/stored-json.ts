import { recordOf } from '#shared/outside-values.ts'

/** The object in a JSON column. Text that is damaged, or holds something else, counts as an empty one. */
export const storedRecord = (json: unknown): Readonly<Record<string, unknown>> => recordOf(storedValue(json))

/** Undefined for text that is no JSON. */
export const storedValue = (json: unknown): unknown => {
  if (typeof json !== 'string') return undefined
  try {
    return JSON.parse(json)
  } catch {
    return undefined
  }
}
