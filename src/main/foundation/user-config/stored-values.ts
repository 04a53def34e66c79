// Reads values that come from a file. Invalid ones are left out, and a key such as "__proto__" is treated like any
// other.

export const isNonEmptyText = (value: unknown): value is string => typeof value === 'string' && value !== ''

export const nonEmptyStringsOf = (value: unknown): readonly string[] =>
  Array.isArray(value) ? value.filter(isNonEmptyText) : []

/** Keeps the entries for which `read` returns a value. Anything but a plain record counts as empty. */
export const recordFrom = <Value>(
  stored: unknown,
  read: (value: unknown, key: string) => Value | undefined,
): Readonly<Record<string, Value>> => {
  if (typeof stored !== 'object' || stored === null || Array.isArray(stored)) return {}
  const entries = Object.entries(stored).flatMap(([key, value]) => {
    const kept = read(value, key)
    return kept === undefined ? [] : [[key, kept] as const]
  })
  return Object.fromEntries(entries)
}

/** Returns the entry with this key, and never an inherited member. */
export const ownValue = <Value>(record: Readonly<Record<string, Value>>, key: string): Value | undefined =>
  Object.hasOwn(record, key) ? record[key] : undefined

export const without = <Value>(
  record: Readonly<Record<string, Value>>,
  key: string,
): Readonly<Record<string, Value>> =>
  Object.fromEntries(Object.entries(record).filter(([other]) => other !== key))
