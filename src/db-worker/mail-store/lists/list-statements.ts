// SQL conditions for what a folder's list shows. The list, its total and all other reads of a folder are
// built from the same conditions, so that they always agree. `e` is the message, `ef` its place in the
// folder.

import type { SQLInputValue } from 'node:sqlite'
import { MAX_STICKY_IDS } from '#shared/mail/limits.ts'
import { listOf } from '#shared/outside-values.ts'
import type { FolderPair } from '#shared/types/email.ts'
import {
  bClassFolderOverlay,
  flaggedRawExpr,
  flaggedViewSql,
  stickyIdClauses,
  unreadOverlayExpr,
} from '../core/overlay-sql.ts'
import { SENDING_SUPPRESS, UNIFIED_CATEGORY_COND, unifiedFallbackBinds } from '../core/query-conditions.ts'
import type { StoreContext } from '../core/store-context.ts'
import { LIST_SEARCH_COND, listSearchMatch } from '../search/full-text-index.ts'

export type Values = Readonly<Record<string, SQLInputValue>>

/** A part of a WHERE clause with the values that it binds. */
export type Condition = Readonly<{
  sql: string
  /** The condition for cached rows without waiting changes, where that differs. */
  stored?: string
  values?: Values
}>

export type ListedFolder = Pick<FolderPair, 'accountId' | 'folderId'>

export type CategoryView = Omit<FolderPair, keyof ListedFolder>

export type ListView = Readonly<{
  filterUnread?: boolean
  filterFlagged?: boolean
  /** True for messages with attachments, false for those without. */
  filterAttachments?: boolean | null
  searchTerm?: string | null
  /** Messages that stay until the list is read again, although the user has just read or unstarred them. */
  stickyEmailIds?: readonly string[] | null
  stickyThreadIds?: readonly string[] | null
}>

const ANY = 'true'

const allOf = (texts: readonly string[]): string => texts.filter(text => text !== ANY).join(' AND ') || ANY

export const whereOf = (conditions: readonly Condition[]): string => allOf(conditions.map(({ sql }) => sql))

export const storedWhereOf = (conditions: readonly Condition[]): string =>
  allOf(conditions.map(({ sql, stored = sql }) => stored))

export const valuesOf = (conditions: readonly Condition[]): Values =>
  Object.assign({}, ...conditions.map(({ values }) => values))

/** Selects a folder's rows down to the floor. Older rows are leftovers from before a gap in the cache. */
export const placeConditions = (
  { accountId, folderId }: ListedFolder,
  floor: number | null,
): readonly Condition[] => [
  {
    sql: 'ef.account_id = :account AND ef.folder_id = :folder',
    values: { account: accountId, folder: folderId },
  },
  ...(floor === null ? [] : [{ sql: 'ef.date_ts >= :floor', values: { floor } }]),
]

export const categoryConditions = ({
  categoryRaw: category,
  categoryUnified,
  categoryFallbackRaws,
}: CategoryView): readonly Condition[] => {
  if (!category) return []
  return categoryUnified === true
    ? [{ sql: UNIFIED_CATEGORY_COND, values: { category, ...unifiedFallbackBinds(categoryFallbackRaws) } }]
    : [{ sql: 'e.provider_category = :category', values: { category } }]
}

export const NOT_SENDING: Condition = { sql: SENDING_SUPPRESS, stored: ANY }

/** No waiting change takes the message out of the folder. */
export const NOT_TAKEN_OUT: Condition = {
  sql: bClassFolderOverlay('e.id', 'ef.folder_id', 'ef.account_id'),
  stored: ANY,
}

const SHOWS_UNREAD = `${unreadOverlayExpr('e.id', 'ef.account_id', 'e.unread', {
  folderId: 'ef.folder_id',
  dateTs: 'ef.date_ts',
})} = 1`

/**
 * Selects everything that a list of starred mail can contain. These are few, which saves a closer look at
 * all other messages.
 */
const mayBeStarred = (hasStickyEmails: boolean, hasStickyThreads: boolean): string => {
  const sources = [
    'SELECT id FROM emails INDEXED BY idx_emails_starred WHERE is_starred = 1',
    `SELECT email_id FROM op_queue WHERE op_type = 'star'`,
    ...(hasStickyEmails ? ['SELECT value FROM json_each(:stickyEmails)'] : []),
    ...(hasStickyThreads
      ? ['SELECT id FROM emails WHERE thread_id IN (SELECT value FROM json_each(:stickyThreads))']
      : []),
  ]
  return `ef.email_id IN (${sources.join(' UNION ALL ')})`
}

const anyOf = (texts: readonly string[]): string => `(${texts.join(' OR ')})`

/** Conditions that belong to no folder, so that the folders of a merged list can share them. */
export const viewConditions = (view: ListView): readonly Condition[] => {
  const { filterUnread, filterFlagged, filterAttachments } = view
  const stickyEmails = listOf(view.stickyEmailIds)
  const stickyThreads = listOf(view.stickyThreadIds)
  const sticky = stickyIdClauses(stickyEmails.length, stickyThreads.length)
  const values = {
    ...(stickyEmails.length > 0 && { stickyEmails: JSON.stringify(stickyEmails) }),
    ...(stickyThreads.length > 0 && { stickyThreads: JSON.stringify(stickyThreads) }),
  }
  const search = listSearchMatch(view.searchTerm)
  return [
    ...(filterUnread === true
      ? [{ sql: anyOf([SHOWS_UNREAD, ...sticky]), stored: anyOf(['e.unread = 1', ...sticky]), values }]
      : []),
    ...(filterFlagged === true
      ? [
          { sql: mayBeStarred(stickyEmails.length > 0, stickyThreads.length > 0), values },
          {
            sql: flaggedViewSql(stickyEmails.length, stickyThreads.length, 'ef.account_id'),
            stored: anyOf([flaggedRawExpr('e'), ...sticky]),
            values,
          },
        ]
      : []),
    ...(search === null ? [] : [{ sql: LIST_SEARCH_COND, values: { search } }]),
    ...(filterAttachments == null
      ? []
      : [{ sql: `ifnull(e.has_attachments, 0) = ${filterAttachments ? 1 : 0}` }]),
  ]
}

/** Whether the view shows unread mail and has no other filter. */
export const isOnlyUnread = (view: ListView & CategoryView): boolean =>
  view.filterUnread === true &&
  view.filterFlagged !== true &&
  view.filterAttachments == null &&
  !view.categoryRaw &&
  listSearchMatch(view.searchTerm) === null

/** Conditions for the messages of a folder that a view of it shows. */
export const listConditions = (view: ListView & CategoryView): readonly Condition[] => [
  ...categoryConditions(view),
  ...viewConditions(view),
  ...(isOnlyUnread(view) ? [] : [NOT_SENDING]),
  NOT_TAKEN_OUT,
]

export const _clampStickyIds = (
  store: StoreContext,
  ids: readonly string[] | null | undefined,
  kind: 'email' | 'thread',
): readonly string[] => {
  const list = listOf(ids)
  if (list.length <= MAX_STICKY_IDS) return list
  store.log.warn('[OfflineCache] sticky ids clamped', { kind, received: list.length, cap: MAX_STICKY_IDS })
  return list.slice(-MAX_STICKY_IDS)
}

export const withClampedStickyIds = <View extends ListView>(store: StoreContext, view: View): View => ({
  ...view,
  stickyEmailIds: _clampStickyIds(store, view.stickyEmailIds, 'email'),
  stickyThreadIds: _clampStickyIds(store, view.stickyThreadIds, 'thread'),
})
