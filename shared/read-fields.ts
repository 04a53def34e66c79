// Reads the backend's JSON. A value of another type than expected counts as not sent, and nothing here
// throws.

import { isRecord } from './outside-values.ts'

export { recordOf } from './outside-values.ts'

export type WireRecord = Readonly<Record<string, unknown>>

export const wireList = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : [])

export const stringsIn = (list: unknown): readonly string[] =>
  wireList(list).filter(entry => typeof entry === 'string')

export const isTextList = (value: unknown): value is readonly string[] =>
  Array.isArray(value) && value.every(entry => typeof entry === 'string')

export const recordsIn = (list: unknown): readonly WireRecord[] => wireList(list).filter(isRecord)

/**
 * Returns the value of the first key that has one. Newer servers send snake_case, so those names come first.
 */
export const firstOf = (record: WireRecord, ...keys: readonly string[]): unknown =>
  keys.map(key => record[key]).find(value => value !== undefined && value !== null)

export const wireText = (value: unknown, fallback = ''): string =>
  typeof value === 'string' ? value : fallback

/** Returns any text, also an empty one. */
export const givenText = (value: unknown): string | undefined =>
  typeof value === 'string' ? value : undefined

/** Returns a text, but undefined for an empty one. */
export const filledText = (value: unknown): string | undefined =>
  typeof value === 'string' && value !== '' ? value : undefined

/** Returns a text without the space around it, or undefined when nothing else is there. */
export const trimmedText = (value: unknown): string | undefined => filledText(wireText(value).trim())

/** Reads ids and cursors, which some servers send as numbers. */
export const idText = (value: unknown): string =>
  typeof value === 'number' ? String(value) : wireText(value)

/** Reads the cursor of the next page. Null on the last page, for which some servers send 0. */
export const cursorOrNull = (value: unknown): string | null => (value ? idText(value) || null : null)

export const wireNumber = (value: unknown): number => finiteNumber(value) ?? 0

export const finiteNumber = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined

/** Drops the fraction. */
export const wholeNumber = (value: unknown): number | undefined => {
  const number = finiteNumber(value)
  return number === undefined ? undefined : Math.trunc(number)
}

/** Also takes a number that comes as text. */
export const readNumber = (value: unknown): number | undefined =>
  finiteNumber(typeof value === 'string' && value.trim() !== '' ? Number(value) : value)

export const wireBoolean = (value: unknown): boolean | undefined =>
  typeof value === 'boolean' ? value : undefined

/** Returns null when the server sends no text. */
export const textOrNull = (value: unknown): string | null => (typeof value === 'string' ? value : null)

/**
 * Leaves out undefined fields. Spread over an older record, the result then keeps what that one knew of
 * them.
 */
export const omitUndefined = <Fields extends object>(fields: Fields): Fields =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Fields

export const pickFields = <Fields extends object, Name extends keyof Fields>(
  fields: Fields,
  names: readonly Name[],
): Pick<Fields, Name> => Object.fromEntries(names.map(name => [name, fields[name]])) as Pick<Fields, Name>

/** Returns the value itself when it is one of the given words. */
export const wordOf = <const Word extends string>(words: readonly Word[], value: unknown): Word | undefined =>
  words.find(word => word === value)
