// A page shows a folder as it was at one moment. The change feed must tell all that came after that moment, also when
// the process dies before the folder is live, or when the feed runs ahead while the page is on its way.

import { _isImapAccount } from '../sync-accounts.ts'
import { _persistState } from '../sync-state.ts'
import type { AccountSyncProgress, FolderRef, SyncContext } from '../sync-types.ts'

type FolderFeed = FolderRef & Readonly<{ progress: AccountSyncProgress }>

export const readFeedCursor = ({ accountId, folderId, progress }: FolderFeed): string | null =>
  (_isImapAccount(accountId, progress) ? progress.imapFolderCursors?.[folderId] : progress.historyId) || null

/**
 * Stores `cursor`, which is no later than the page, unless the feed stands earlier: the account's other folders still
 * need the changes in between.
 */
export const keepFeedBehind = async (
  sync: SyncContext,
  feed: FolderFeed,
  cursor: string | null,
): Promise<void> => {
  if (!cursor) return
  const { accountId, folderId, progress } = feed
  sync.feedHolds.set(accountId, (sync.feedHolds.get(accountId) ?? 0) + 1)
  const current = readFeedCursor(feed)
  if (current && !isEarlier(cursor, current)) return
  if (_isImapAccount(accountId, progress))
    progress.imapFolderCursors = { ...progress.imapFolderCursors, [folderId]: cursor }
  else progress.historyId = cursor
  await _persistState(sync)
}

/** Only Gmail's cursors have an order: they are numbers. */
const isEarlier = (cursor: string, other: string): boolean =>
  /^\d+$/.test(cursor) && /^\d+$/.test(other) && BigInt(cursor) < BigInt(other)
