// Reads everything that the message list shows of one window in a single call. Each further call would cost
// the main process a good part of what the rows themselves cost.

import { cursorOf } from '#shared/mail/list-cursor.ts'
import type { EmailRow, FolderPair, ListWindowResult, WindowCursor } from '#shared/types/email.ts'
import type { ListWindowRequest } from '#shared/types/mail-lists.ts'
import { inReadTransaction } from '../../transaction.ts'
import type { StoreContext } from '../core/store-context.ts'
import { type ThreadCounts, type ThreadView, threadReads } from '../threads/thread-reads.ts'
import { readListFloor } from './folder-pages.ts'
import { type MergedView, mergedLists, type Range } from './merged-lists.ts'

type WindowView = MergedView &
  Pick<ListWindowRequest, 'op' | 'upper' | 'lower' | 'anchor' | 'targetIndex' | 'selectedIds'> &
  Readonly<{
    limit: number
    /** Keyed by account. */
    threadViews: ReadonlyMap<string, ThreadView>
  }>

/** "synced" stands for the floor of the list's only folder, which saves the caller another call. */
export type WindowOptions = Omit<WindowView, 'floorDate'> & Readonly<{ floorDate: number | null | 'synced' }>

export type ListWindow = Range &
  Required<Pick<ListWindowResult, 'geometry' | 'selectedIds'>> &
  Readonly<{
    /** False after "up": the list already knows the rows below those. */
    hasRowsBelow: boolean
    /** Keyed by account, then by conversation. */
    threadCounts: ReadonlyMap<string, ReadonlyMap<string, ThreadCounts>>
  }>

/** Rows above a revealed one, so that it is not at the very top of the window. */
const JUMP_PREROLL_ROWS = 10

export const listWindow = (store: StoreContext) => {
  const { getAggregateEmailsRange, countAggregateRange, locateAggregateCursor } = mergedLists(store)
  const { getThreadCounts } = threadReads(store)

  const readBetween = (
    pairs: readonly FolderPair[],
    options: WindowView,
    upper: WindowCursor | null | undefined,
    lower?: WindowCursor | null,
  ): Range =>
    getAggregateEmailsRange(pairs, {
      ...options,
      upper: upper ? { ...upper, inclusive: true } : null,
      lower: lower ? { ...lower, inclusive: true } : null,
    })

  const readAbove = (
    pairs: readonly FolderPair[],
    options: WindowView,
    lower: WindowCursor | null,
    limit: number,
  ): Range => getAggregateEmailsRange(pairs, { ...options, limit, upper: null, lower, cut: 'top' })

  /** Returns null when the options name no place to read from. */
  const readSpan = (pairs: readonly FolderPair[], options: WindowView): Range | null => {
    const { op, upper, lower, anchor, targetIndex = 0, limit } = options
    if (op === 'up') return lower ? readAbove(pairs, options, lower, limit) : null
    if (op !== 'jump') return readBetween(pairs, options, upper, lower)
    if (anchor) {
      const preroll = readAbove(pairs, options, anchor, JUMP_PREROLL_ROWS)
      const { rows, truncated } = readBetween(pairs, options, anchor)
      return { rows: [...preroll.rows, ...rows], truncated }
    }
    const target = locateAggregateCursor(pairs, targetIndex, options)
    if (target) return readBetween(pairs, options, target)
    // Waiting changes hide everything from the target on, so the list ends above it.
    return { rows: readAbove(pairs, options, null, limit).rows, truncated: false }
  }

  const hasRowsBelow = (
    pairs: readonly FolderPair[],
    options: WindowView,
    upper: WindowCursor | null | undefined,
  ): boolean =>
    Boolean(upper) &&
    getAggregateEmailsRange(pairs, { ...options, limit: 1, upper: upper ?? null, lower: null }).rows.length >
      0

  /** Searches also below the floor, since the user has selected these messages while they were shown. */
  const findListed = (
    pairs: readonly FolderPair[],
    options: WindowView,
    onlyIds: readonly string[],
  ): readonly string[] =>
    onlyIds.length === 0
      ? []
      : getAggregateEmailsRange(pairs, {
          ...options,
          onlyIds,
          // A message counts once for each account that has it.
          limit: onlyIds.length * pairs.length,
          upper: null,
          lower: null,
          floorDate: null,
        }).rows.map(({ id }) => id)

  const countThreads = (accountId: string, rows: readonly EmailRow[], view: ThreadView | undefined) =>
    getThreadCounts(accountId, [...new Set(rows.flatMap(({ threadId }) => threadId || []))], view)

  const readWindow = (
    pairs: readonly FolderPair[],
    { floorDate, ...request }: WindowOptions,
  ): ListWindow | null => {
    const [folder] = pairs
    if (!folder) return null
    const options = {
      ...request,
      floorDate: floorDate === 'synced' ? readListFloor(store, folder, request) : floorDate,
    }
    const span = readSpan(pairs, options)
    if (!span) return null
    const { rows, truncated } = span
    const top = cursorOf(rows[0])
    // Must run before the total, which continues from this count, so that no row is counted twice.
    const aboveTop = top ? countAggregateRange(pairs, { ...options, above: top }) : 0
    const byAccount = Map.groupBy(rows, ({ accountId }) => accountId)
    return {
      ...span,
      hasRowsBelow:
        options.op !== 'up' &&
        (truncated || hasRowsBelow(pairs, options, cursorOf(rows.at(-1)) ?? options.lower)),
      geometry: { total: countAggregateRange(pairs, options), aboveTop },
      selectedIds: findListed(pairs, options, options.selectedIds ?? []),
      threadCounts: new Map(
        [...byAccount].map(([accountId, ofAccount]) => [
          accountId,
          countThreads(accountId, ofAccount, options.threadViews.get(accountId)),
        ]),
      ),
    }
  }

  return {
    /** Reads a window over the folders of one list. Null when the options name no place to read from. */
    readListWindow: (pairs: readonly FolderPair[], options: WindowOptions): ListWindow | null =>
      inReadTransaction(store, () => readWindow(pairs, options)),
  }
}
