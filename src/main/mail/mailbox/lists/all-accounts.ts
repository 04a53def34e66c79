// Lists one kind of folder across all accounts: its cached page, its refresh, and its older mail.

import { messageOf } from '#shared/outside-values.ts'
import type { LogFacts } from '#shared/types/log.ts'
import type {
  AccountFolder,
  AggregateListRequest,
  AggregateLoadRequest,
  AggregateLoadResult,
  AggregateSyncRequest,
  ListPage,
} from '#shared/types/mail-lists.ts'
import type { SyncManager } from '../../sync/sync-manager.ts'
import { refreshNow } from '../folder-activity.ts'
import { _aggregatePairs } from '../folder-lookups.ts'
import { captureAccountCacheLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _categorisePairs } from './category-lens.ts'
import {
  _computeAggregateFloor,
  findHighestBottom,
  hasMoreOnServer,
  listLoadableEnds,
  noteReachable,
  type OpenEnd,
  readOpenEnd,
  selectReachable,
} from './floors.ts'
import { type CursorView, DEFAULT_PAGE_SIZE, selectCursorView, toStoreFilters } from './list-filters.ts'
import { listFromRemote } from './remote-page.ts'
import { _buildAggregateThreadCounts } from './thread-counts.ts'

/** How many pages of mail that is cached already one load may read through. */
const MAX_PAGES_TO_PASS_BOTTOM = 40

export const listFromCacheAggregate = async (
  mailbox: MailboxContext,
  request: AggregateListRequest,
): Promise<Pick<ListPage, 'emails' | 'hasMore' | 'threads'>> => {
  const { storage } = mailbox
  const { folderKey, limit = DEFAULT_PAGE_SIZE, beforeDate = null } = request
  const folders = _aggregatePairs(mailbox, folderKey)
  if (!storage || folders.length === 0) return { emails: [], hasMore: false, threads: {} }

  const filters = toStoreFilters(request)
  const view = selectCursorView(request)
  const pairs = _categorisePairs(mailbox, folders, request.category)
  const hasFloor = request.applyFloor === true && !filters.searchTerm
  const rows = await storage.getAggregateEmails(pairs, {
    ...filters,
    limit: limit + 1,
    beforeDate,
    floorDate: hasFloor ? await _computeAggregateFloor(mailbox, storage, pairs, view) : null,
  })
  const emails = rows.slice(0, limit)
  return {
    emails,
    hasMore: rows.length > limit || (!filters.searchTerm && (await hasMoreOnServer(storage, folders, view))),
    threads: await _buildAggregateThreadCounts(mailbox, emails, folderKey),
  }
}

/**
 * Refreshes the folders of all accounts. Fails only when every account has failed. Each pull tells the windows about
 * its new rows.
 */
export const kickoffAggregateSync = async (
  mailbox: MailboxContext,
  request: AggregateSyncRequest,
): Promise<void> => {
  const { syncManager, log } = mailbox
  if (!syncManager) return
  const folders = _aggregatePairs(mailbox, request.folderKey)
  const failures: string[] = []
  await Promise.all(
    folders.map(folder =>
      refreshFolder(mailbox, syncManager, folder, request).catch(error => {
        failures.push(messageOf(error))
        log.warn('aggregate sync failed', describeFailure(folder, error))
      }),
    ),
  )
  if (folders.length > 0 && failures.length === folders.length)
    throw new Error(failures[0] || 'aggregate sync failed')
}

/** Lowers the floor by pulling older mail of the accounts that hold it up. The window then reads the cache again. */
export const loadMoreAggregate = async (
  mailbox: MailboxContext,
  request: AggregateLoadRequest,
): Promise<AggregateLoadResult> => {
  const { storage, log } = mailbox
  if (!storage) return { advanced: false }
  const view = selectCursorView(request)
  const folders = _categorisePairs(mailbox, _aggregatePairs(mailbox, request.folderKey), request.category)
  const open = await listLoadableEnds(mailbox, storage, folders, view)
  const reachable = selectReachable(mailbox, open)
  // When no reachable account has more, the load finds out whether a failing server is back.
  const ends = reachable.length > 0 ? reachable : open
  const floor = findHighestBottom(ends)
  const outcomes = await Promise.all(
    ends
      .filter(({ bottom }) => bottom === null || bottom === floor)
      .map(end =>
        pullBelowBottom(mailbox, end, view).catch(error => {
          log.warn('aggregate starved advance fetch failed', describeFailure(end, error))
          return false
        }),
      ),
  )
  return { advanced: outcomes.includes(true) }
}

const refreshFolder = async (
  mailbox: MailboxContext,
  syncManager: SyncManager,
  folder: AccountFolder,
  { force = false, filterUnread = false, filterFlagged = false }: AggregateSyncRequest,
): Promise<void> => {
  // A sync fetches the newest mail only, so older unread or flagged mail would never appear.
  if (filterUnread || filterFlagged) {
    const page = { limit: DEFAULT_PAGE_SIZE, includeBody: false }
    await listFromRemote(mailbox, { ...folder, ...page, filterUnread, filterFlagged })
    return
  }
  const { accountId, folderId } = folder
  // No pull is needed while the backend holds a request for this inbox, which would tell at once of anything new.
  if (!force && mailbox.api.findWaitForNews(accountId, folderId)) return
  const result = await (force
    ? refreshNow(mailbox, syncManager, folder)
    : syncManager.updateFolder(accountId, folderId))
  if (!result.ok) throw new Error(result.reason || 'updateFolder failed')
}

/**
 * Pulls older mail of one folder. Returns whether its bottom has moved, or the folder has ended. The pull includes the
 * bottom's own time, because the last page may have ended among messages of that time; and Gmail begins with the whole
 * of that day. So it can take several pages to get below. Without a bottom it starts at the top: any other start would
 * leave a gap above it.
 */
const pullBelowBottom = async (
  mailbox: MailboxContext,
  { bottom, ...folder }: OpenEnd,
  view: CursorView,
): Promise<boolean> => {
  const { storage } = mailbox
  const isCurrent = captureAccountCacheLease(mailbox, folder.accountId)
  const request = {
    ...folder,
    limit: DEFAULT_PAGE_SIZE,
    includeBody: false,
    filterUnread: view === 'unread',
    filterFlagged: view === 'flagged',
    ...(bottom !== null && { beforeDate: new Date(bottom + 1).toISOString() }),
  }
  let pageToken: string | null = null
  for (let pages = 0; pages < MAX_PAGES_TO_PASS_BOTTOM; pages++) {
    const page: ListPage = await listFromRemote(mailbox, { ...request, ...(pageToken && { pageToken }) })
    if (!storage || !isCurrent()) return false
    noteReachable(mailbox, folder.accountId)
    const end = await readOpenEnd(storage, folder, view)
    if (end === null || end.bottom !== bottom) return true
    pageToken = page.pageToken
    if (!pageToken) return false
  }
  return false
}

const describeFailure = ({ accountId, folderId }: AccountFolder, error: unknown): LogFacts => ({
  accountId,
  folderId,
  reason: error,
})
