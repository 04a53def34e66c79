// For values that come from headers, servers and stored records: what has the wrong form counts as empty.

export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')

export const listOf = <Item>(value: Iterable<Item> | null | undefined): readonly Item[] =>
  Array.isArray(value) || value instanceof Set ? [...value] : []

/** Neither a list nor null. */
export const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

export const recordOf = (value: unknown): Readonly<Record<string, unknown>> => (isRecord(value) ? value : {})

/** Null for what is no JSON. */
export const parseJson = (text: string): unknown => {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}

/** Undefined for what is no JSON, and for JSON that is no record. */
export const parseRecord = (text: string): Readonly<Record<string, unknown>> | undefined => {
  const value = parseJson(text)
  return isRecord(value) ? value : undefined
}

/** Of whatever was thrown. */
export const messageOf = (thrown: unknown): string =>
  thrown instanceof Error ? thrown.message : String(thrown)

/** For usage events and log lines, which must not carry the message. */
export const errorNameOf = (error: unknown): string =>
  error instanceof Error ? error.name || 'error' : 'unknown'
