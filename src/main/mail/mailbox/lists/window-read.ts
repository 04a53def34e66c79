// Reads the rows of the message list: a window that slides over one folder, or over one kind of folder of all accounts.
// It goes by cursor, so it costs the same at any depth, and never asks a server.

import type { FolderPair, ListWindowResult } from '#shared/types/email.ts'
import type { ListWindowRequest } from '#shared/types/mail-lists.ts'
import type { SqliteStorageProxy } from '../../database/store-proxies.ts'
import { _resolveCanonicalFolderId } from '../folder-ids.ts'
import { _aggregatePairs, _isOutboxFolder } from '../folder-lookups.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { resolveThreadView } from '../reading/view-folder.ts'
import { _categorisePairs } from './category-lens.ts'
import { _computeAggregateFloor, hasMoreOnServer } from './floors.ts'
import { type CursorView, DEFAULT_PAGE_SIZE, selectCursorView, toStoreFilters } from './list-filters.ts'
import { listOutboxEmails } from './outbox.ts'
import { toThreadMetadata } from './thread-counts.ts'

/** What differs between the list of one account and that of all. */
type ListSource = Readonly<{
  /** Folders without those that lack the viewed tab: the end of their cached mail must not end its list. */
  pairs: readonly FolderPair[]
  /** The id of the folder, or the key of the folders. */
  viewFolderId: string
  readFloor(storage: SqliteStorageProxy, view: CursorView): Promise<number | null> | 'synced'
}>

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
  if (!source || source.pairs.length === 0) return EMPTY_RESULT

  const { pairs } = source
  const { op, limit = DEFAULT_PAGE_SIZE } = request
  const filters = toStoreFilters(request)
  const view = selectCursorView(request)
  const floor = filters.searchTerm ? null : await source.readFloor(storage, view)
  // The floor rises when the network returns. A user who has scrolled below it keeps the place.
  const shownDownTo = (op === 'up' || request.keepsPlace ? request.lower?.ts : null) ?? null
  const hasGap = typeof floor === 'number' && shownDownTo !== null && shownDownTo < floor
  const window = await storage.readListWindow(pairs, {
    ...request,
    ...filters,
    limit,
    floorDate: hasGap ? shownDownTo : floor,
    threadViews: new Map(
      pairs.map(({ accountId }) => [
        accountId,
        resolveThreadView(mailbox, accountId, { folderId: source.viewFolderId }),
      ]),
    ),
  })
  if (!window) return EMPTY_RESULT

  const { rows, truncated, hasRowsBelow, geometry, threadCounts, selectedIds } = window
  const hasMoreBelow = async () =>
    hasRowsBelow || (!filters.searchTerm && (await hasMoreOnServer(storage, pairs, view)))
  const threads = [...threadCounts].map(([accountId, counts]) => toThreadMetadata(mailbox, accountId, counts))
  return {
    emails: rows,
    threads: Object.assign({}, ...threads),
    truncated,
    hasMoreBelow: op === 'up' ? null : await hasMoreBelow(),
    ...(hasGap && { hasGap }),
    selectedIds,
    geometry,
  }
}

const selectSource = (
  mailbox: MailboxContext,
  { accountId, folderId, folderKey, category }: ListWindowRequest,
): ListSource | null => {
  if (accountId && folderId) {
    const viewFolderId = _resolveCanonicalFolderId(mailbox, accountId, folderId) ?? folderId
    const pairs = _categorisePairs(mailbox, [{ accountId, folderId: viewFolderId }], category)
    return { pairs, viewFolderId, readFloor: () => 'synced' }
  }
  if (!folderKey) return null
  const pairs = _categorisePairs(mailbox, _aggregatePairs(mailbox, folderKey), category)
  return {
    pairs,
    viewFolderId: folderKey,
    readFloor: (storage, view) => _computeAggregateFloor(mailbox, storage, pairs, view),
  }
}
