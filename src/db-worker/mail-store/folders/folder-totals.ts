// Counts the messages of a folder's list. Asking the queue about each of them would take long, so the cached
// rows are counted, and only the few with waiting changes are examined one by one.

import { overlayAffectedIdsSubquery } from '../core/overlay-sql.ts'
import type { StoreContext } from '../core/store-context.ts'
import {
  type CategoryView,
  type Condition,
  isOnlyUnread,
  type ListedFolder,
  type ListView,
  listConditions,
  placeConditions,
  storedWhereOf,
  valuesOf,
  whereOf,
} from '../lists/list-statements.ts'
import { _folderReadWatermark, _unreadFloor, countStoredUnread } from './folder-counters.ts'

/** Counts down to the floor, if there is one. */
export const _countFolderTotal = (
  store: StoreContext,
  folder: ListedFolder,
  floor: number | null,
  view: ListView & CategoryView = {},
): number => {
  const { accountId, folderId } = folder
  const place = placeConditions(folder, floor)
  const readUpTo = view.filterUnread === true ? _folderReadWatermark(store, accountId, folderId) : null
  const stored = [
    ...listConditions({ ...view, stickyEmailIds: null, stickyThreadIds: null }),
    ...(readUpTo === null ? [] : [{ sql: 'true', stored: 'ef.date_ts > :readUpTo', values: { readUpTo } }]),
  ]
  const isRemembered =
    isOnlyUnread(view) && readUpTo === null && floor === _unreadFloor(store, accountId, folderId)
  const count = isRemembered
    ? countStoredUnread(store, accountId, folderId)
    : countStored(store, place, stored)
  return count + countPendingCorrection(store, place, stored, view)
}

const MESSAGES = 'CROSS JOIN emails e ON e.id = ef.email_id'

const countStored = (
  store: StoreContext,
  place: readonly Condition[],
  stored: readonly Condition[],
): number => {
  const where = storedWhereOf(stored)
  return store.count(
    `SELECT count(*) AS count FROM email_folders ef ${where === 'true' ? '' : MESSAGES}
    WHERE ${whereOf(place)} AND ${where}`,
    valuesOf([...place, ...stored]),
  )
}

/** Returns how many more or fewer messages the list shows than are stored. */
const countPendingCorrection = (
  store: StoreContext,
  place: readonly Condition[],
  stored: readonly Condition[],
  view: ListView & CategoryView,
): number => {
  const shown = listConditions(view)
  const where = storedWhereOf(stored)
  // Without a filter by flags, a waiting change can only take messages out of the list.
  const mayShow = view.filterUnread === true || view.filterFlagged === true
  const shows = mayShow ? `((${whereOf(shown)}) IS TRUE)` : '0'
  return store.count(
    `WITH affected (email_id) AS (${affectedIdsSql(view, valuesOf(shown))})
    SELECT coalesce(sum(${shows} - ((${where}) IS TRUE)), 0) AS count
    FROM affected CROSS JOIN email_folders ef ON ef.email_id = affected.email_id
    ${mayShow || where !== 'true' ? MESSAGES : ''} WHERE ${whereOf(place)}`,
    valuesOf([...place, ...stored, ...(mayShow ? shown : [])]),
  )
}

/**
 * Selects the messages that may show differently than they are stored: those with a waiting change, those
 * being sent, and those that the list keeps.
 */
const affectedIdsSql = (
  view: ListView,
  { stickyEmails, stickyThreads }: ReturnType<typeof valuesOf>,
): string => {
  const opTypes = [
    ...(view.filterUnread === true ? [`'mark-read'`] : []),
    ...(view.filterFlagged === true ? [`'star'`] : []),
  ]
  return [
    overlayAffectedIdsSubquery(opTypes.join(', ')),
    `SELECT id FROM emails INDEXED BY idx_emails_sending WHERE draft_state = 'sending'`,
    ...(stickyEmails ? ['SELECT value FROM json_each(:stickyEmails)'] : []),
    ...(stickyThreads
      ? ['SELECT id FROM emails WHERE thread_id IN (SELECT value FROM json_each(:stickyThreads))']
      : []),
  ].join(' UNION ')
}
