/*
 * Answers a list request for one folder from the local database, without asking the provider. An
 * Outbox is listed from pending sends, and a category that the account lacks gives an empty page;
 * both count as complete. Otherwise rows, sync cursor and the server's has-more flag are read
 * together and merged into one page.
 */
import type { CachedListPage, CachedListRequest } from '#shared/types/mail-lists.ts'
import { _isOutboxFolder } from '../folder-lookups.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _categorisePairs } from './category-lens.ts'
import { DEFAULT_PAGE_SIZE, selectCursorView, toStoreFilters } from './list-filters.ts'
import { listOutboxEmails } from './outbox.ts'
import { _buildThreadCounts } from './thread-counts.ts'

/**
 * Unread and flagged mail are paged apart from the whole folder, so each view asks its own flag.
 */
const HAS_MORE_READS = {
  all: 'getHasMore',
  unread: 'getUnreadHasMore',
  flagged: 'getFlaggedHasMore',
} as const

/**
 * Lists a folder from the cache, for a first page and for totals: each call counts the whole folder. A window pages
 * with `listWindowRead`.
 */
export const listFromCache = async (
  mailbox: MailboxContext,
  request: CachedListRequest,
): Promise<CachedListPage> => {
  const { cache, storage } = mailbox
  const { accountId, folderId = 'INBOX', offset = 0, limit = DEFAULT_PAGE_SIZE } = request
  // `initialSyncDone: false` keeps a closed mailbox from looking like an empty folder.
  if (!cache || !storage)
    return { emails: [], total: 0, cached: false, refreshing: false, initialSyncDone: false }
  if (_isOutboxFolder(mailbox, accountId, folderId))
    return toCompletePage(await listOutboxEmails(mailbox, accountId, request))
  const [pair] = _categorisePairs(mailbox, [{ accountId, folderId }], request.category)
  if (!pair) return toCompletePage([])

  const filters = toStoreFilters(request)
  // A search covers cached mail only, so older mail on the server must not promise it more
  // results.
  const [{ emails, total, hasMore }, cursor, hasMoreOnServer] = await Promise.all([
    storage.getEmailsForFolder(accountId, folderId, { ...pair, ...filters, offset, limit }),
    storage.getFolderCursor(accountId, folderId),
    !filters.searchTerm && cache[HAS_MORE_READS[selectCursorView(request)]](accountId, folderId),
  ])
  // `cached` speaks of this page alone: an offset past the last row gives false with a total above
  // zero.
  return {
    emails,
    total,
    cached: emails.length > 0,
    refreshing: false,
    hasMore: hasMore || hasMoreOnServer,
    threads: await _buildThreadCounts(mailbox, accountId, emails, folderId),
    syncedOldestDateTs: cursor?.syncedOldestDateTs ?? null,
    initialSyncDone: cursor?.initialSyncDone === true,
  }
}

/** Makes the page of a list to which no sync adds. */
const toCompletePage = (emails: CachedListPage['emails']): CachedListPage => ({
  emails,
  total: emails.length,
  cached: true,
  refreshing: false,
  hasMore: false,
  initialSyncDone: true,
})
