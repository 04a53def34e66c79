// Reads values from headers, servers and stored records. A value of the wrong type counts as empty.

export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')

export const listOf = <Item>(value: Iterable<Item> | null | undefined): readonly Item[] =>
  Array.isArray(value) || value instanceof Set ? [...value] : []

/** Whether a value is an object and no list. */
export const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

export const recordOf = (value: unknown): Readonly<Record<string, unknown>> => (isRecord(value) ? value : {})

/** Returns null for a text that is no JSON. */
export const parseJson = (text: string): unknown => {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}

/** Returns undefined for a text that is no JSON, or no JSON object. */
export const parseRecord = (text: string): Readonly<Record<string, unknown>> | undefined => {
  const value = parseJson(text)
  return isRecord(value) ? value : undefined
}

/** Returns the message of whatever was thrown. */
export const messageOf = (thrown: unknown): string =>
  thrown instanceof Error ? thrown.message : String(thrown)

/** Names an error in usage events and log lines, which must not carry the message. */
export const errorNameOf = (error: unknown): string =>
  error instanceof Error ? error.name || 'error' : 'unknown'
