// How the backend's JSON is read. A value of another kind than expected counts as not sent, and nothing here throws.

import { isRecord } from './outside-values.ts'

export { recordOf } from './outside-values.ts'

export type WireRecord = Readonly<Record<string, unknown>>

export const wireList = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : [])

export const stringsIn = (list: unknown): readonly string[] =>
  wireList(list).filter(entry => typeof entry === 'string')

export const isTextList = (value: unknown): value is readonly string[] =>
  Array.isArray(value) && value.every(entry => typeof entry === 'string')

export const recordsIn = (list: unknown): readonly WireRecord[] => wireList(list).filter(isRecord)

/** The value of the first key that holds one. Newer servers send snake_case, so those names come first. */
export const firstOf = (record: WireRecord, ...keys: readonly string[]): unknown =>
  keys.map(key => record[key]).find(value => value !== undefined && value !== null)

export const wireText = (value: unknown, fallback = ''): string =>
  typeof value === 'string' ? value : fallback

/** An empty text is one too. */
export const givenText = (value: unknown): string | undefined =>
  typeof value === 'string' ? value : undefined

/** Absent for an empty text too. */
export const filledText = (value: unknown): string | undefined =>
  typeof value === 'string' && value !== '' ? value : undefined

/** Without the space around it, and absent when nothing else is there. */
export const trimmedText = (value: unknown): string | undefined => filledText(wireText(value).trim())

/** For ids and cursors, which some servers send as numbers. */
export const idText = (value: unknown): string =>
  typeof value === 'number' ? String(value) : wireText(value)

/** Null where nothing follows, for which some servers send 0. */
export const cursorOrNull = (value: unknown): string | null => (value ? idText(value) || null : null)

export const wireNumber = (value: unknown): number => finiteNumber(value) ?? 0

export const finiteNumber = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined

/** Without its fraction. */
export const wholeNumber = (value: unknown): number | undefined => {
  const number = finiteNumber(value)
  return number === undefined ? undefined : Math.trunc(number)
}

/** Also takes a number that comes as text. */
export const readNumber = (value: unknown): number | undefined =>
  finiteNumber(typeof value === 'string' && value.trim() !== '' ? Number(value) : value)

export const wireBoolean = (value: unknown): boolean | undefined =>
  typeof value === 'boolean' ? value : undefined

/** Null where the server says nothing. */
export const textOrNull = (value: unknown): string | null => (typeof value === 'string' ? value : null)

/** Spread over an older record, the result keeps what that one knew of the fields that were not sent. */
export const omitUndefined = <Fields extends object>(fields: Fields): Fields =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Fields

export const pickFields = <Fields extends object, Name extends keyof Fields>(
  fields: Fields,
  names: readonly Name[],
): Pick<Fields, Name> => Object.fromEntries(names.map(name => [name, fields[name]])) as Pick<Fields, Name>

/** The value itself when it is one of some fixed words. */
export const wordOf = <const Word extends string>(words: readonly Word[], value: unknown): Word | undefined =>
  words.find(word => word === value)
