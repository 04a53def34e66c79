// The read behind the message list: a window of rows that slides over one folder, or over one kind of folder of all
// accounts. It goes by cursor, so it costs the same at any depth, and never asks a server.

import { cursorOf } from '#shared/mail/list-cursor.ts'
import type { EmailRow, FolderPair, ListWindowResult, WindowCursor } from '#shared/types/email.ts'
import type { ListWindowRequest, ThreadMetadataById } from '#shared/types/mail-lists.ts'
import type { SqliteStorageProxy } from '../../database/store-proxies.ts'
import { _resolveCanonicalFolderId } from '../folder-ids.ts'
import { _aggregatePairs, _isOutboxFolder } from '../folder-lookups.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _categorisePairs } from './category-lens.ts'
import { _computeAggregateFloor, hasMoreOnServer, readFolderFloor } from './floors.ts'
import { type CursorView, DEFAULT_PAGE_SIZE, selectCursorView, toStoreFilters } from './list-filters.ts'
import { listOutboxEmails } from './outbox.ts'
import { _buildAggregateThreadCounts, _buildThreadCounts } from './thread-counts.ts'

/** What differs between the list of one account and that of all. */
type ListSource = Readonly<{
  folders: readonly FolderPair[]
  readFloor(storage: SqliteStorageProxy, view: CursorView): Promise<number | null>
  countThreads(emails: readonly EmailRow[]): Promise<ThreadMetadataById>
}>

/** Shared by all reads and counts of one request. */
type List = Readonly<{
  storage: SqliteStorageProxy
  pairs: readonly FolderPair[]
  filters: ReturnType<typeof toStoreFilters> & Readonly<{ floorDate: number | null }>
}>

type Span = Readonly<{ rows: readonly EmailRow[]; truncated: boolean }>

/** Keeps a revealed row off the very top of the window. */
const JUMP_PREROLL_ROWS = 10

const EMPTY_RESULT: ListWindowResult = {
  emails: [],
  threads: {},
  truncated: false,
  hasMoreBelow: null,
  geometry: { total: 0, aboveTop: 0 },
}

export const listWindowRead = async (
  mailbox: MailboxContext,
  request: ListWindowRequest,
): Promise<ListWindowResult> => {
  const { storage } = mailbox
  if (!storage) return EMPTY_RESULT
  if (request.accountId && _isOutboxFolder(mailbox, request.accountId, request.folderId)) {
    const emails = await listOutboxEmails(mailbox, request.accountId, request)
    return { ...EMPTY_RESULT, emails, hasMoreBelow: false, geometry: { total: emails.length, aboveTop: 0 } }
  }
  const source = selectSource(mailbox, request)
  const pairs = _categorisePairs(mailbox, source?.folders ?? [], request.category)
  if (!source || pairs.length === 0) return EMPTY_RESULT

  const filters = toStoreFilters(request)
  const floorDate = filters.searchTerm ? null : await source.readFloor(storage, selectCursorView(request))
  const list = { storage, pairs, filters: { ...filters, floorDate } }
  const span = await readSpan(list, request)
  if (!span) return EMPTY_RESULT

  const { rows, truncated } = span
  const [hasMoreBelow, geometry, threads] = await Promise.all([
    request.op === 'up' ? null : truncated || hasRowsBelow(list, cursorOf(rows.at(-1)) ?? request.lower),
    measure(list, cursorOf(rows[0])),
    source.countThreads(rows),
  ])
  return { emails: rows, threads, truncated, hasMoreBelow, geometry }
}

const selectSource = (
  mailbox: MailboxContext,
  { accountId, folderId, folderKey }: ListWindowRequest,
): ListSource | null => {
  if (accountId && folderId) {
    const folder = {
      accountId,
      folderId: _resolveCanonicalFolderId(mailbox, accountId, folderId) ?? folderId,
    }
    return {
      folders: [folder],
      readFloor: (storage, view) => readFolderFloor(storage, folder, view),
      countThreads: emails => _buildThreadCounts(mailbox, accountId, emails, folder.folderId),
    }
  }
  if (!folderKey) return null
  const folders = _aggregatePairs(mailbox, folderKey)
  return {
    folders,
    readFloor: (storage, view) => _computeAggregateFloor(storage, folders, view),
    countThreads: emails => _buildAggregateThreadCounts(mailbox, emails, folderKey),
  }
}

/** Null when the request names no place to read from. */
const readSpan = async (list: List, request: ListWindowRequest): Promise<Span | null> => {
  const { op, upper, lower, anchor, targetIndex = 0, limit = DEFAULT_PAGE_SIZE } = request
  if (op === 'up') return lower ? readAbove(list, lower, limit) : null
  if (op !== 'jump') return readBetween(list, upper, lower, limit)
  if (anchor) {
    const [preroll, span] = await Promise.all([
      readAbove(list, anchor, JUMP_PREROLL_ROWS),
      readBetween(list, anchor, null, limit),
    ])
    return { rows: [...preroll.rows, ...span.rows], truncated: span.truncated }
  }
  const target = await list.storage.locateAggregateCursor(list.pairs, targetIndex, list.filters)
  return target && readBetween(list, target, null, limit)
}

const readBetween = (
  { storage, pairs, filters }: List,
  upper: WindowCursor | null | undefined,
  lower: WindowCursor | null | undefined,
  limit: number,
): Promise<Span> =>
  storage.getAggregateEmailsRange(pairs, {
    ...filters,
    limit,
    upper: upper ? { ...upper, inclusive: true } : null,
    lower: lower ? { ...lower, inclusive: true } : null,
  })

const readAbove = ({ storage, pairs, filters }: List, lower: WindowCursor, limit: number): Promise<Span> =>
  storage.getAggregateEmailsRange(pairs, { ...filters, limit, lower, cut: 'top' })

const hasRowsBelow = async (
  { storage, pairs, filters }: List,
  upper: WindowCursor | null | undefined,
): Promise<boolean> => {
  const probe = upper && (await storage.getAggregateEmailsRange(pairs, { ...filters, limit: 1, upper }))
  if (probe?.rows.length) return true
  return !filters.searchTerm && hasMoreOnServer(storage, pairs, selectCursorView(filters))
}

const measure = async ({ storage, pairs, filters }: List, top: WindowCursor | null) => {
  // In this order the total goes on from the first count, and no row is counted twice.
  const [aboveTop, total] = await Promise.all([
    top ? storage.countAggregateRange(pairs, { ...filters, above: top }) : 0,
    storage.countAggregateRange(pairs, filters),
  ])
  return { total, aboveTop }
}
