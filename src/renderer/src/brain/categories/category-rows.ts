// The rows of the list of categories while the user edits it.

import type { InboxCategory } from '#shared/types/email-brain.ts'

export type DraftCategory = InboxCategory &
  Readonly<{
    /** Stays the same while the category is moved, edited and saved. */
    key: number
    /** The assistant can rewrite it on the server. */
    isStored: boolean
  }>

/** A row as it was when the assistant was asked to rewrite it. The user may move, rename or remove it meanwhile. */
export type FixSender = Readonly<{ id: string; name: string; position: number }>
export type FixOutcome = 'applied' | 'not_ready' | 'not_found'

export type Rows = readonly DraftCategory[]

const HIGHEST_NAME_NUMBER = 99

export const toCategory = ({ id, name, description, collapseView }: DraftCategory): InboxCategory => ({
  id,
  name,
  description,
  collapseView,
})

const comparable = (name: string): string => name.trim().toLowerCase()
export const hasName = ({ name }: InboxCategory): boolean => name.trim() !== ''

export const findByName = (rows: Rows, name: string): number =>
  rows.findIndex(row => comparable(row.name) === comparable(name))

/** Returns a name that no category has yet: two with one name could not be told apart. */
export const uniqueName = (rows: Rows, name: string): string => {
  for (let number = 1; number <= HIGHEST_NAME_NUMBER; number++) {
    const candidate = number === 1 ? name : `${name} (${number})`
    if (findByName(rows, candidate) === -1) return candidate
  }
  return name
}

/** Maps a category of the server to the row that it was. */
type Matches<Row> = ReadonlyMap<InboxCategory, Row>

export const matchRows = <Row extends InboxCategory>(
  categories: readonly InboxCategory[],
  rows: readonly Row[],
): Matches<Row> => {
  const matches = new Map<InboxCategory, Row>()
  const left = new Set(rows.filter(hasName))
  const match = (isSame: (category: InboxCategory, row: Row) => boolean): void => {
    for (const category of categories) {
      const row = matches.has(category) ? undefined : [...left].find(one => isSame(category, one))
      if (row && left.delete(row)) matches.set(category, row)
    }
  }
  match(({ id }, row) => id !== '' && id === row.id)
  match(({ name }, row) => comparable(name) === comparable(row.name))
  return matches
}

/**
 * Matches the server's answer to a save with the rows. New categories have ids there, and nameless ones are missing.
 */
export const matchSavedRows = (saved: readonly InboxCategory[], sent: Rows): Matches<DraftCategory> => {
  const named = sent.filter(hasName)
  // The order is the same even if the server changes the wording of a name.
  return saved.length === named.length
    ? new Map(named.map((row, index) => [saved[index] ?? row, row]))
    : matchRows(saved, named)
}

/** Returns what the user can change in a list, as a text to compare. */
export const contentOf = (categories: readonly InboxCategory[]): string =>
  JSON.stringify(
    categories.map(({ name, description, collapseView }) => [name, description, collapseView === true]),
  )

/**
 * Merges the changes that another device has made since the list was `before` into the edited rows. What the user has
 * changed here stays. `toRows` makes rows of new categories.
 */
export const mergeChangesFromElsewhere = (
  rows: Rows,
  before: readonly InboxCategory[],
  newest: readonly InboxCategory[],
  toRows: (categories: readonly InboxCategory[]) => Rows,
): Rows => {
  const [rowOf, knownOf, earlierOf] = [
    matchRows(newest, rows),
    matchRows(newest, before),
    matchRows(rows, before),
  ]
  const newestOf = new Map([...rowOf].map(([category, row]) => [row, category]))
  const left = rows.flatMap(row => {
    const earlier = earlierOf.get(row)
    if (!earlier || contentOf([earlier]) !== contentOf([row])) return row
    const now = newestOf.get(row)
    return now ? { ...row, ...now } : []
  })
  return [...left, ...toRows(newest.filter(category => !rowOf.has(category) && !knownOf.has(category)))]
}

export const findSender = (rows: Rows, { id, name, position }: FixSender): number => {
  const byId = rows.findIndex(row => id !== '' && row.id === id)
  if (byId !== -1) return byId
  const atPlace = rows[position]
  return atPlace && comparable(atPlace.name) === comparable(name) ? position : findByName(rows, name)
}
