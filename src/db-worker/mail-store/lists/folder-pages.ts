// Reads a folder's list, and single messages. Every read already applies the changes that still wait in the
// queue.

import type { EmailRow } from '#shared/types/email.ts'
import { type EmailBodyRow, type EmailTableRow, rowToEmail } from '../core/email-record.ts'
import { _applyOverlayBatch, _applyOverlaySingle } from '../core/overlay-rows.ts'
import { UP_TO_LIMIT } from '../core/queries.ts'
import { clamp, columnText, parseDateMs } from '../core/record-fields.ts'
import type { StoreContext } from '../core/store-context.ts'
import { readSyncFloor } from '../folders/folder-cursors.ts'
import { _attachFoldersForRows } from '../folders/folder-membership.ts'
import { _countFolderTotal } from '../folders/folder-totals.ts'
import { storedEmailRows } from '../messages/row-write.ts'
import { listSearchMatch } from '../search/full-text-index.ts'
import {
  type CategoryView,
  type Condition,
  type ListedFolder,
  type ListView,
  listConditions,
  NOT_SENDING,
  NOT_TAKEN_OUT,
  placeConditions,
  valuesOf,
  whereOf,
  withClampedStickyIds,
} from './list-statements.ts'

export type PageOptions = ListView &
  CategoryView &
  Readonly<{
    offset?: number
    limit?: number
    /** Epoch milliseconds. Nothing older is listed. */
    sinceTs?: number | null
  }>

export type FolderPage = Readonly<{
  emails: readonly EmailRow[]
  /** Number of messages on all pages. */
  total: number
  hasMore: boolean
}>

export type EmailQuery = Readonly<{
  accountId?: string
  unread?: boolean
  hasFullBody?: boolean
  /** ISO dates. */
  dateRange?: Readonly<{ start?: string; end?: string }>
  limit?: number
  offset?: number
}>

const DEFAULT_LIMIT = 50

/** Columns of a listed message. `ef` is its place in the folder of the list. */
export const LISTED_COLUMNS = 'e.*, ef.account_id AS membership_account_id, ef.date_ts AS list_sort_ts'

/** Joined in this order, the rows come already sorted from the folder's index. */
export const LISTED_MESSAGES = 'email_folders ef CROSS JOIN emails e ON e.id = ef.email_id'

/** Sorts by `email_id` instead of the message's own id, since only the first is in the index. */
export const LIST_ORDER = 'ORDER BY ef.date_ts DESC, ef.email_id'

export const folderPages = (store: StoreContext) => ({
  /** Returns the message with its body, if that is cached. */
  getEmail(emailId: string): EmailRow | null {
    const row = store.get<EmailTableRow & EmailBodyRow>(
      'SELECT e.*, html_body, text_body FROM emails e LEFT JOIN email_bodies ON email_id = e.id WHERE e.id = ?',
      emailId || null,
    )
    return row ? _applyOverlaySingle(store, rowToEmail(row, row)) : null
  },

  /** Returns messages without their bodies. Those that are not cached are missing. */
  getEmails: (emailIds: readonly string[]): readonly EmailRow[] =>
    _applyOverlayBatch(
      store,
      storedEmailRows(store, emailIds).map(row => rowToEmail(row)),
    ),

  /** Returns messages without the waiting changes: what the server was last known to have. */
  getStoredEmails: (emailIds: readonly string[]): readonly EmailRow[] =>
    storedEmailRows(store, emailIds).map(row => rowToEmail(row)),

  /** Returns all messages without their bodies. Copies the whole table, so it is not meant for lists. */
  getAllEmails: (): readonly EmailRow[] =>
    _applyOverlayBatch(
      store,
      store.all<EmailTableRow>('SELECT * FROM emails').map(row => rowToEmail(row)),
    ),

  getEmailsForFolder(accountId: string, folderId: string, options: PageOptions = {}): FolderPage {
    const view = withClampedStickyIds(store, options)
    const folder = { accountId, folderId }
    const floor = readListFloor(store, folder, view)
    const offset = clamp(options.offset ?? 0, 0, Number.MAX_SAFE_INTEGER)
    const limit = clamp(options.limit ?? DEFAULT_LIMIT, 0, Number.MAX_SAFE_INTEGER)
    const conditions = [...placeConditions(folder, floor), ...listConditions(view)]
    const rows = store.all<EmailTableRow>(
      `SELECT ${LISTED_COLUMNS} FROM ${LISTED_MESSAGES} WHERE ${whereOf(conditions)}
      ${LIST_ORDER} ${UP_TO_LIMIT} OFFSET :offset`,
      { ...valuesOf(conditions), limit, offset },
    )
    const total = _countFolderTotal(store, folder, floor, view)
    return {
      emails: _attachFoldersForRows(
        store,
        _applyOverlayBatch(
          store,
          rows.map(row => rowToEmail(row, null, folderId)),
        ),
      ),
      total,
      hasMore: offset + rows.length < total,
    }
  },

  /**
   * Counts the messages of a folder as its plain list has them. Without a folder, counts all cached messages
   * of the account, or of all accounts.
   */
  countEmails({ accountId, folderId }: Partial<ListedFolder> = {}): number {
    if (accountId && folderId) {
      const folder = { accountId, folderId }
      return _countFolderTotal(store, folder, readListFloor(store, folder, {}))
    }
    return accountId
      ? store.count('SELECT count(*) AS count FROM emails WHERE account_id = ?', accountId)
      : store.count('SELECT count(*) AS count FROM emails')
  },

  /**
   * Returns messages of any folder, newest first. Selects by the stored state: a returned message can have a
   * newer one.
   */
  queryEmails({
    accountId,
    unread,
    hasFullBody,
    dateRange,
    limit,
    offset,
  }: EmailQuery = {}): readonly EmailRow[] {
    const conditions: readonly Condition[] = [
      ...(accountId ? [{ sql: 'account_id = :accountId', values: { accountId } }] : []),
      ...(typeof unread === 'boolean' ? [{ sql: `unread = ${unread ? 1 : 0}` }] : []),
      ...(typeof hasFullBody === 'boolean' ? [{ sql: `has_full_body = ${hasFullBody ? 1 : 0}` }] : []),
      ...(dateRange?.start
        ? [{ sql: 'date >= :start', values: { start: columnText(dateRange.start) } }]
        : []),
      ...(dateRange?.end ? [{ sql: 'date <= :end', values: { end: columnText(dateRange.end) } }] : []),
    ]
    const rows = store.all<EmailTableRow>(
      `SELECT * FROM emails WHERE ${whereOf(conditions)} ORDER BY date DESC ${UP_TO_LIMIT} OFFSET :offset`,
      {
        ...valuesOf(conditions),
        limit: clamp(limit ?? DEFAULT_LIMIT, 0, Number.MAX_SAFE_INTEGER),
        offset: clamp(offset ?? 0, 0, Number.MAX_SAFE_INTEGER),
      },
    )
    return _applyOverlayBatch(
      store,
      rows.map(row => rowToEmail(row)),
    )
  },

  /** Returns those of the messages that are still unread in the folder and no drafts, newest first. */
  getUnreadFolderAnchorIds(
    accountId: string,
    folderId: string,
    emailIds: readonly string[],
    sinceTs: number,
  ): readonly string[] {
    const conditions = [...placeConditions({ accountId, folderId }, sinceTs), NOT_SENDING, NOT_TAKEN_OUT]
    const rows = store.all<EmailTableRow>(
      `SELECT ${LISTED_COLUMNS} FROM json_each(:emails) asked
      CROSS JOIN email_folders ef ON ef.email_id = asked.value CROSS JOIN emails e ON e.id = ef.email_id
      WHERE ${whereOf(conditions)}`,
      { ...valuesOf(conditions), emails: JSON.stringify([...new Set(emailIds)]) },
    )
    return _applyOverlayBatch(
      store,
      rows.map(row => rowToEmail(row, null, folderId)),
    )
      .filter(({ unread, isDraft }) => unread && !isDraft)
      .toSorted((one, other) => parseDateMs(other.date) - parseDateMs(one.date))
      .map(({ id }) => id)
  },
})

/**
 * Returns how far down the cache of the folder is complete for a view. A search covers everything that is
 * cached.
 */
export const readListFloor = (
  store: StoreContext,
  { accountId, folderId }: ListedFolder,
  { filterUnread, filterFlagged, searchTerm, sinceTs }: PageOptions,
): number | null => {
  const isSearch = listSearchMatch(searchTerm) !== null
  const view = filterFlagged === true ? 'flagged' : filterUnread === true ? 'unread' : 'all'
  const floor = isSearch ? null : readSyncFloor(store, accountId, folderId, view)
  return sinceTs && sinceTs > 0 ? Math.max(floor ?? 0, sinceTs) : floor
}
