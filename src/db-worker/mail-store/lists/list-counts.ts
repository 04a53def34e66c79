// Counts for the scrollbar of a list. Counting a large folder costs more than reading a window of it, so the
// counts of the last list are kept until the next write, and a new count covers only the part down to the
// nearest known one.

import type { FolderPair, WindowCursor } from '#shared/types/email.ts'
import { SENDING_SUPPRESS } from '../core/query-conditions.ts'
import type { StoreContext } from '../core/store-context.ts'
import { LISTED_MESSAGES } from './folder-pages.ts'
import {
  type Condition,
  categoryConditions,
  type ListView,
  placeConditions,
  storedWhereOf,
  valuesOf,
  viewConditions,
  whereOf,
} from './list-statements.ts'

/** Counts the rows of a list. Times are epoch milliseconds. */
type ListCounter = Readonly<{
  countNewerThan(ts: number): number
  countAbove(cursor: WindowCursor): number
  countAll(): number
}>

/**
 * Remembered counts. `key` identifies the list and the state of the file; `newerByTime` contains how many
 * rows are newer than a time.
 */
type KnownCounts = { key: string; readonly newerByTime: Map<number, number> }

const END_OF_TIME = Number.MAX_SAFE_INTEGER
const MAX_KNOWN_COUNTS = 256

/**
 * Changes with every write. The first number follows the writes of this connection, the second those of any
 * other.
 */
const readRevision = (store: StoreContext): unknown => [
  store.get('SELECT total_changes() AS changes'),
  store.get('PRAGMA data_version'),
]

const createKnownCounts = (): KnownCounts => ({ key: '', newerByTime: new Map() })

/**
 * Counts what is stored, without waiting changes. Use it for one call only, since it does not notice a
 * write.
 */
export const createListCounter = (
  store: StoreContext,
  pairs: readonly FolderPair[],
  view: ListView,
  floor: number | null,
): ListCounter => {
  const filters = viewConditions(view)
  const newerByTime = recallCounts(store, [pairs, filters])
  const belowFloor = floor === null ? -END_OF_TIME : floor - 1

  const countWithin = (range: Condition): number =>
    pairs
      .map(pair =>
        countStored(
          store,
          [...placeConditions(pair, null), range],
          [...categoryConditions(pair), ...filters],
        ),
      )
      .reduce((total, count) => total + count, 0)

  /**
   * Counts the rows between two times; negative when `from` is the later one. The index counts a plain range
   * without testing each row.
   */
  const countBetween = (from: number, to: number): number => {
    if (from === to) return 0
    if (from > to) return -countBetween(to, from)
    return countWithin({ sql: 'ef.date_ts > :from AND ef.date_ts <= :to', values: { from, to } })
  }

  const countNewerThan = (askedTs: number): number => {
    const ts = Math.max(askedTs, belowFloor)
    const [nearestTs, newer] = newerByTime
      .entries()
      .reduce((one, other) => (Math.abs(other[0] - ts) < Math.abs(one[0] - ts) ? other : one))
    const count = newer + countBetween(ts, nearestTs)
    newerByTime.set(ts, count)
    return count
  }

  return {
    countNewerThan,
    countAbove: ({ ts, id }) =>
      countNewerThan(ts) +
      (ts > belowFloor
        ? countWithin({ sql: 'ef.date_ts = :ts AND ef.email_id < :id', values: { ts, id } })
        : 0),
    countAll: () => countNewerThan(belowFloor),
  }
}

const recallCounts = (store: StoreContext, list: unknown): Map<number, number> => {
  const known = store.memory(createKnownCounts)
  const key = JSON.stringify([readRevision(store), list])
  if (key !== known.key || known.newerByTime.size > MAX_KNOWN_COUNTS) {
    known.key = key
    known.newerByTime.clear()
    known.newerByTime.set(END_OF_TIME, 0)
  }
  return known.newerByTime
}

/** Leaves out messages that are being sent, but ignores all other waiting changes. */
const countStored = (
  store: StoreContext,
  place: readonly Condition[],
  view: readonly Condition[],
): number => {
  const countOf = (from: string, conditions: readonly Condition[], where: string): number =>
    store.count(`SELECT count(*) AS count FROM ${from} WHERE ${where}`, valuesOf(conditions))
  if (view.length > 0) {
    const conditions = [...place, ...view]
    return countOf(LISTED_MESSAGES, conditions, `${storedWhereOf(conditions)} AND ${SENDING_SUPPRESS}`)
  }
  const sending = `emails e INDEXED BY idx_emails_sending CROSS JOIN email_folders ef ON ef.email_id = e.id`
  return (
    countOf('email_folders ef', place, whereOf(place)) -
    countOf(sending, place, `e.draft_state = 'sending' AND ${whereOf(place)}`)
  )
}
