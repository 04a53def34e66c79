// Subjects that outlive a restart wherever the user's store has a folder. A value goes through JSON in memory too, so
// what is read is always a copy, and only `set` changes anything. The kind is its name in the file: never rename one.

import type { SampleData } from '../sample/sample-data.ts'
import type { Subject } from './user-store.ts'

export type KeptRecords<Value> = Readonly<{
  get(key: string): Value | undefined
  /** In the order in which they were added. */
  all(): Value[]
  set(key: string, value: Value): void
  /** Whether there was one. */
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

/** Records by key. A user with sample data begins with `sampleRecords`, anybody else with none. */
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

/** One value a user, such as a group of settings. */
export const keptValue = <Value>(kind: string, initial: Value): Subject<KeptValue<Value>> => {
  claimKind(kind)
  return ({ database }) => ({
    get: () => (database.read(kind, '') as Value | undefined) ?? structuredClone(initial),
    set: value => database.write(kind, '', value),
  })
}
