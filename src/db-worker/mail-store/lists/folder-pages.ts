// Reads of one folder's list, and of single messages. Every read already shows the changes that still wait in the queue.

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
  /** Of all pages. */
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

/** Where `ef` is the place in the folder by which a list has come to the message. */
export const LISTED_COLUMNS = 'e.*, ef.account_id AS membership_account_id, ef.date_ts AS list_sort_ts'

/** Joined in this order, the rows come sorted out of the index of the folder. */
export const LISTED_MESSAGES = 'email_folders ef CROSS JOIN emails e ON e.id = ef.email_id'

/** By `email_id` and not by the message's own id: only the first belongs to the index. */
export const LIST_ORDER = 'ORDER BY ef.date_ts DESC, ef.email_id'

export const folderPages = (store: StoreContext) => ({
  /** With the body, if there is one. */
  getEmail(emailId: string): EmailRow | null {
    const row = store.get<EmailTableRow & EmailBodyRow>(
      'SELECT e.*, html_body, text_body FROM emails e LEFT JOIN email_bodies ON email_id = e.id WHERE e.id = ?',
      emailId || null,
    )
    return row ? _applyOverlaySingle(store, rowToEmail(row, row)) : null
  },

  /** Without their bodies. Those that are not cached are missing. */
  getEmails: (emailIds: readonly string[]): readonly EmailRow[] =>
    _applyOverlayBatch(
      store,
      storedEmailRows(store, emailIds).map(row => rowToEmail(row)),
    ),

  /** The same without the changes that still wait: what the server was last known to have. */
  getStoredEmails: (emailIds: readonly string[]): readonly EmailRow[] =>
    storedEmailRows(store, emailIds).map(row => rowToEmail(row)),

  /** Without their bodies. Copies the whole table: no read for a list. */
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

  /** Of a folder as the plain list has it; without a folder all cached messages of the account, or of all accounts. */
  countEmails({ accountId, folderId }: Partial<ListedFolder> = {}): number {
    if (accountId && folderId) {
      const folder = { accountId, folderId }
      return _countFolderTotal(store, folder, readListFloor(store, folder, {}))
    }
    return accountId
      ? store.count('SELECT count(*) AS count FROM emails WHERE account_id = ?', accountId)
      : store.count('SELECT count(*) AS count FROM emails')
  },

  /** Newest first, in whatever folder. Picks by the stored state: a message may come back with a newer one. */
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

  /** Those of the messages that are still unread in the folder and no drafts, newest first. */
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

/** How far down the cache of the folder is complete for a view. A search goes through everything that is cached. */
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
