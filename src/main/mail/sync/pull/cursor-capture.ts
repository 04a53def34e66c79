// Keeps the change feed behind the first page of a folder. A page shows a folder as it was at one moment, and the feed
// must report all that came after that moment, also when the process dies before the folder is live, or when the feed
// runs ahead while the page is on its way.

import { isUsableLink, storeDeltaLink } from '../outlook/delta-links.ts'
import { resolveOutlookWellKnownKey, TRACKED_FOLDER_KEYS } from '../outlook/folder-keys.ts'
import { _isImapAccount, _isOutlookAccount, readImapCursor } from '../sync-accounts.ts'
import { _persistState } from '../sync-state.ts'
import type { AccountSyncProgress, FolderRef, SyncContext } from '../sync-types.ts'

type FolderFeed = FolderRef & Readonly<{ progress: AccountSyncProgress }>

export const readFeedCursor = ({ accountId, folderId, progress }: FolderFeed): string | null =>
  (_isImapAccount(accountId, progress) ? readImapCursor(progress, folderId) : progress.historyId) || null

/**
 * Stores the cursor from before the page, or else that of the page, unless the feed stands earlier: the account's other
 * folders still need the changes in between.
 */
export const keepFeedBehind = async (
  sync: SyncContext,
  feed: FolderFeed,
  cursorAtStart: string | null,
  pageCursor: string | null,
): Promise<void> => {
  const { accountId, folderId, progress } = feed
  if (_isOutlookAccount(accountId, progress)) return keepOwnLink(sync, feed, pageCursor)
  const cursor = cursorAtStart ?? pageCursor
  if (!cursor) return
  sync.feedHolds.set(accountId, (sync.feedHolds.get(accountId) ?? 0) + 1)
  const current = readFeedCursor(feed)
  if (current && !isEarlier(cursor, current)) return
  if (_isImapAccount(accountId, progress))
    progress.imapFolderCursors = { ...progress.imapFolderCursors, [folderId]: cursor }
  else progress.historyId = cursor
  await _persistState(sync)
}

/**
 * Stores the link of an Outlook folder that got none ahead of its page. Another folder's link would bring it the wrong
 * mail.
 */
const keepOwnLink = async (
  sync: SyncContext,
  { accountId, folderId, progress }: FolderFeed,
  link: string | null,
): Promise<void> => {
  const key = resolveOutlookWellKnownKey(sync.mailboxAccounts, accountId, folderId) ?? folderId.toLowerCase()
  const isTracked = TRACKED_FOLDER_KEYS.some(tracked => tracked === key)
  if (!isUsableLink(link) || !isTracked || progress.folderDeltaLinks?.[key]) return
  storeDeltaLink(progress, key, link)
  await _persistState(sync)
}

/** Compares two cursors. Only Gmail's have an order, because they are numbers. */
const isEarlier = (cursor: string, other: string): boolean =>
  /^\d+$/.test(cursor) && /^\d+$/.test(other) && BigInt(cursor) < BigInt(other)
