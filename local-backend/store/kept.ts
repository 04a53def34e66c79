// Creates subjects of a user's store that outlive a restart, if the store has a folder. Values go through
// JSON in memory too, so what is read is always a copy, and only `set` changes anything. The kind is stored
// in the file: never rename one.

import type { SampleData } from '../sample/sample-data.ts'
import type { Subject } from './user-store.ts'

export type KeptRecords<Value> = Readonly<{
  get(key: string): Value | undefined
  /** Returns all values in the order in which they were added. */
  all(): Value[]
  set(key: string, value: Value): void
  /** Returns whether there was a value to delete. */
  delete(key: string): boolean
}>

export type KeptValue<Value> = Readonly<{
  get(): Value
  set(value: Value): void
}>

const takenKinds = new Set<string>()

const claimKind = (kind: string): void => {
  if (takenKinds.has(kind)) throw new Error(`Two subjects keep records of the kind "${kind}"`)
  takenKinds.add(kind)
}

/**
 * Creates a subject with many values by key. A user with sample data begins with `sampleRecords`, anybody
 * else with none.
 */
export const keptRecords = <Value>(
  kind: string,
  sampleRecords?: (sample: SampleData) => Readonly<Record<string, Value>>,
): Subject<KeptRecords<Value>> => {
  claimKind(kind)
  return ({ database, sample }) => {
    if (sample && sampleRecords)
      for (const [key, value] of Object.entries(sampleRecords(sample))) database.write(kind, key, value)
    return {
      get: key => database.read(kind, key) as Value | undefined,
      all: () => database.readAll(kind) as Value[],
      set: (key, value) => database.write(kind, key, value),
      delete: key => database.delete(kind, key),
    }
  }
}

/** Creates a subject with a single value, such as a group of settings. */
export const keptValue = <Value>(kind: string, initial: Value): Subject<KeptValue<Value>> => {
  claimKind(kind)
  return ({ database }) => ({
    get: () => (database.read(kind, '') as Value | undefined) ?? structuredClone(initial),
    set: value => database.write(kind, '', value),
  })
}
