// Merges folders of several accounts into one list, and reads a window of any list. A place in a list is a
// message's time there and its id: unlike a number it stays right when mail arrives above.

import type { EmailRow, FolderPair, WindowCursor } from '#shared/types/email.ts'
import { type EmailTableRow, rowToEmail } from '../core/email-record.ts'
import { _applyOverlayBatch } from '../core/overlay-rows.ts'
import { OVERLAY_ACTIVE_STATUSES, THREAD_LEFT_UP_TO } from '../core/overlay-sql.ts'
import { UP_TO_LIMIT } from '../core/queries.ts'
import { _dedupeAggregateRows } from '../core/query-conditions.ts'
import { clamp, parseDateMs } from '../core/record-fields.ts'
import type { StoreContext } from '../core/store-context.ts'
import { _attachFoldersForRows } from '../folders/folder-membership.ts'
import { LIST_ORDER, LISTED_MESSAGES } from './folder-pages.ts'
import { createListCounter } from './list-counts.ts'
import {
  type Condition,
  categoryConditions,
  type ListView,
  NOT_SENDING,
  NOT_TAKEN_OUT,
  placeConditions,
  valuesOf,
  viewConditions,
  whereOf,
  withClampedStickyIds,
} from './list-statements.ts'

export type MergedView = ListView &
  Readonly<{
    /** Epoch milliseconds. Nothing older is listed. */
    floorDate?: number | null
  }>

type Bound = WindowCursor & Readonly<{ inclusive?: boolean }>

export type RangeOptions = MergedView &
  Readonly<{
    limit: number
    /** The newer edge; `lower` is the older one. */
    upper?: Bound | null
    lower?: Bound | null
    /**
     * Which end to keep when there are more rows than the limit. "bottom", the default, cuts the older rows
     * off.
     */
    cut?: 'top' | 'bottom'
    /** Returns only those of these messages that the list shows. */
    onlyIds?: readonly string[]
  }>

export type Range = Readonly<{
  /** Newest first. */
  rows: readonly EmailRow[]
  truncated: boolean
}>

const DEFAULT_LIMIT = 50
const JUMP_STEPS = 40

/**
 * Selects a range of times, which the index can seek, without the rows of exactly that time that are beyond
 * the edge.
 */
const upperBoundCondition = ({ ts, id, inclusive }: Bound): Condition => ({
  sql: `ef.date_ts <= :upperTs AND NOT (ef.date_ts = :upperTs AND ef.email_id ${inclusive ? '<' : '<='} :upperId)`,
  values: { upperTs: ts, upperId: id },
})

const lowerBoundCondition = ({ ts, id, inclusive }: Bound): Condition => ({
  sql: `ef.date_ts >= :lowerTs AND NOT (ef.date_ts = :lowerTs AND ef.email_id ${inclusive ? '>' : '>='} :lowerId)`,
  values: { lowerTs: ts, lowerId: id },
})

const onlyIdsCondition = (ids: readonly string[]): Condition => ({
  sql: 'ef.email_id IN (SELECT value FROM json_each(:onlyIds))',
  values: { onlyIds: JSON.stringify(ids) },
})

/**
 * Returns the higher of bound and floor. Given both, SQLite seeks to only one of them and may read all rows
 * up to the other.
 */
const findLowerEdge = ({ lower = null, floorDate = null }: RangeOptions): Bound | null =>
  floorDate === null || (lower && lower.ts >= floorDate) ? lower : { ts: floorDate - 1, id: '' }

export const mergedLists = (store: StoreContext) => {
  const getAggregateEmailsRange = (pairs: readonly FolderPair[], options: RangeOptions): Range => {
    const { upper, onlyIds } = options
    const lower = findLowerEdge(options)
    const limit = clamp(options.limit, 1, Number.MAX_SAFE_INTEGER - 1)
    const isFromBelow = options.cut === 'top'
    const shared = [
      ...viewConditions(withClampedStickyIds(store, options)),
      ...(upper ? [upperBoundCondition(upper)] : []),
      ...(lower ? [lowerBoundCondition(lower)] : []),
      ...(onlyIds ? [onlyIdsCondition(onlyIds)] : []),
      NOT_SENDING,
      NOT_TAKEN_OUT,
      ...excludeMailRemovedElsewhere(store, pairs),
    ]
    const places = withOneCategoryForm(pairs)
      .flatMap(pair => {
        const conditions = [...placeConditions(pair, null), ...categoryConditions(pair), ...shared]
        return store.all<Place>(
          `SELECT ef.email_id AS id, ef.account_id AS accountId, ef.date_ts AS ts, e.rowid FROM ${LISTED_MESSAGES}
          WHERE ${whereOf(conditions)} ${isFromBelow ? REVERSED_ORDER : LIST_ORDER} ${UP_TO_LIMIT}`,
          { ...valuesOf(conditions), limit: limit + 1 },
        )
      })
      .toSorted(isFromBelow ? (one, other) => inListOrder(other, one) : inListOrder)
    const kept = _dedupeAggregateRows(places.slice(0, limit))
    return {
      rows: readEmailsAtPlaces(store, isFromBelow ? kept.toReversed() : kept),
      truncated: places.length > limit,
    }
  }

  const counterOf = (pairs: readonly FolderPair[], view: MergedView) =>
    createListCounter(store, withOneCategoryForm(pairs), view, view.floorDate ?? null)

  return {
    /** Returns the page after a date, or after a message of that date. */
    getAggregateEmails(
      pairs: readonly FolderPair[],
      options: MergedView &
        Readonly<{ limit?: number; beforeDate?: string | null; beforeId?: string | null }> = {},
    ): readonly EmailRow[] {
      const { limit = DEFAULT_LIMIT, beforeDate, beforeId } = options
      const ts = parseDateMs(beforeDate)
      const before = beforeId ? { ts, id: beforeId } : { ts: ts - 1, id: '', inclusive: true }
      return getAggregateEmailsRange(pairs, { ...options, limit, upper: beforeDate ? before : null }).rows
    },

    getAggregateEmailsRange,

    /**
     * Returns the length of the scrollbar, or the position of a row. Counts what is stored, without waiting
     * changes.
     */
    countAggregateRange(
      pairs: readonly FolderPair[],
      options: MergedView & Readonly<{ above?: WindowCursor | null }> = {},
    ): number {
      const counter = counterOf(pairs, withClampedStickyIds(store, options))
      return options.above ? counter.countAbove(options.above) : counter.countAll()
    },

    /** Finds the message at a position, counted from 0. Returns the newest one of the same millisecond. */
    locateAggregateCursor(
      pairs: readonly FolderPair[],
      ordinal: number,
      options: MergedView = {},
    ): WindowCursor | null {
      const view = withClampedStickyIds(store, options)
      const times = ordinal >= 0 ? readTimeRange(store, pairs, options.floorDate ?? null) : null
      if (!times) return null
      let { oldest, newest } = times
      const counter = counterOf(pairs, view)
      for (let step = 0; step < JUMP_STEPS && oldest < newest; step++) {
        const middle = Math.floor((oldest + newest) / 2)
        if (counter.countNewerThan(middle) > ordinal) oldest = middle + 1
        else newest = middle
      }
      const upper = { ts: oldest, id: '', inclusive: true }
      const [row] = getAggregateEmailsRange(pairs, { ...view, limit: 1, upper }).rows
      return row ? { ts: row.listSortTs ?? parseDateMs(row.date), id: row.id } : null
    },
  }
}

type Place = Readonly<{ id: string; accountId: string; ts: number; rowid: number }>

const REVERSED_ORDER = 'ORDER BY ef.date_ts, ef.email_id DESC'

const inListOrder = (one: Place, other: Place): number => other.ts - one.ts || (one.id < other.id ? -1 : 1)

/**
 * Gives all folders the same form of category. In a tab that joins the providers, each folder falls back to
 * its provider's names.
 */
const withOneCategoryForm = (pairs: readonly FolderPair[]): readonly FolderPair[] => {
  const categoryUnified = pairs.some(pair => pair.categoryRaw && pair.categoryUnified === true)
  return pairs.map(pair => ({ ...pair, categoryUnified }))
}

const readEmailsAtPlaces = (store: StoreContext, places: readonly Place[]): readonly EmailRow[] => {
  const rows = store.all<EmailTableRow>(
    'SELECT e.* FROM json_each(?) place CROSS JOIN emails e ON e.rowid = place.value',
    JSON.stringify(places.map(({ rowid }) => rowid)),
  )
  const rowOf = new Map(rows.map(row => [row.id, row]))
  const emails = places.flatMap(({ id, accountId, ts }) => {
    const row = rowOf.get(id)
    return row ? rowToEmail({ ...row, membership_account_id: accountId, list_sort_ts: ts }) : []
  })
  return _attachFoldersForRows(store, _applyOverlayBatch(store, emails))
}

/**
 * Hides messages that another account has just taken out of the list. Two accounts may share messages, and
 * the second one has not heard of the change yet.
 */
const excludeMailRemovedElsewhere = (
  store: StoreContext,
  pairs: readonly FolderPair[],
): readonly Condition[] => {
  const changes = store.all<{
    email_id: string | null
    thread_id: string | null
    left_up_to: number | null
  }>(
    `SELECT live.email_id, live.thread_id, ${THREAD_LEFT_UP_TO} AS left_up_to
    FROM json_each(?) pair CROSS JOIN op_queue live
    WHERE live.account_id = pair.value ->> 'accountId' AND live.source_folder = pair.value ->> 'folderId'
      AND live.status IN (${OVERLAY_ACTIVE_STATUSES})`,
    JSON.stringify(pairs),
  )
  if (changes.length === 0) return []
  return [
    {
      sql: `e.id NOT IN (SELECT value FROM json_each(:goneEmails))
        AND (ifnull(e.thread_id, '') NOT IN (SELECT value ->> 'thread_id' FROM json_each(:goneThreads))
          OR ef.date_ts > (SELECT max(ifnull(value ->> 'left_up_to', ef.date_ts)) FROM json_each(:goneThreads)
            WHERE value ->> 'thread_id' = e.thread_id))`,
      values: {
        goneEmails: JSON.stringify(changes.flatMap(change => change.email_id ?? [])),
        goneThreads: JSON.stringify(changes.filter(change => change.thread_id)),
      },
    },
  ]
}

const readTimeRange = (
  store: StoreContext,
  pairs: readonly FolderPair[],
  floor: number | null,
): Readonly<{ oldest: number; newest: number }> | null => {
  const times = pairs.flatMap(pair => {
    const place = placeConditions(pair, floor)
    const edge = (order: string) =>
      store
        .all<{ ts: number }>(
          `SELECT ef.date_ts AS ts FROM email_folders ef WHERE ${whereOf(place)} ORDER BY ef.date_ts ${order} LIMIT 1`,
          valuesOf(place),
        )
        .map(({ ts }) => ts)
    return [...edge('ASC'), ...edge('DESC')]
  })
  return times.length > 0 ? { oldest: Math.min(...times), newest: Math.max(...times) } : null
}
