/** The object in a JSON column. Text that is damaged, or holds something else, counts as an empty one. */
export const storedRecord = (json: unknown): Readonly<Record<string, unknown>> => {
  const value = storedValue(json)
  return isRecord(value) ? value : {}
}

/** Undefined for text that is no JSON. */
export const storedValue = (json: unknown): unknown => {
  if (typeof json !== 'string') return undefined
  try {
    return JSON.parse(json)
  } catch {
    return undefined
  }
}

export const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
