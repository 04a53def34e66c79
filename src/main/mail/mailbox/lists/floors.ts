// Finds how far down a list may go without a gap. A folder's cache is complete from its newest message down to some
// time, its bottom; what is cached below that is stray, such as the members of an old conversation that was opened.

import type { AccountFolder } from '#shared/types/mail-lists.ts'
import type { SqliteStorageProxy } from '../../database/store-proxies.ts'
import { needsAttention } from '../accounts/lookups.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import type { CursorView } from './list-filters.ts'

/** A folder whose server has older mail. Its bottom is in epoch milliseconds, null before the view's first page. */
export type OpenEnd = AccountFolder & Readonly<{ bottom: number | null }>

const CURSOR_READS = {
  all: 'getFolderCursor',
  unread: 'getUnreadFolderCursor',
  flagged: 'getFlaggedFolderCursor',
} as const

export const hasMoreOnServer = async (
  storage: SqliteStorageProxy,
  folders: readonly AccountFolder[],
  view: CursorView,
): Promise<boolean> => (await listOpenEnds(storage, folders, view)).length > 0

/**
 * The time at which an all-accounts list ends. Below it, one account would be missing between the rows of the others.
 * Without a network there is none: what is cached is all that can be shown.
 */
export const _computeAggregateFloor = async (
  mailbox: MailboxContext,
  storage: SqliteStorageProxy,
  folders: readonly AccountFolder[],
  view: CursorView,
): Promise<number | null> =>
  mailbox.opsService?.isOffline()
    ? null
    : findHighestBottom(selectReachable(mailbox, await listLoadableEnds(mailbox, storage, folders, view)))

/**
 * Leaves out accounts whose server cannot be reached, because such an account would end the list for all others. The
 * IMAP server of a company may answer only inside its network, and Gmail or Outlook may have an outage.
 */
export const selectReachable = (
  { syncManager, rateLimitGate }: MailboxContext,
  ends: readonly OpenEnd[],
): readonly OpenEnd[] =>
  ends.filter(
    ({ accountId }) =>
      !syncManager?.context.imapRetry.has(accountId) && !rateLimitGate.isProviderDegraded(accountId),
  )

/**
 * Notes that an account's server has answered. The next sync can be minutes away, and until then the list would go on
 * without its mail.
 */
export const noteReachable = ({ syncManager, rateLimitGate }: MailboxContext, accountId: string): void => {
  syncManager?.context.imapRetry.delete(accountId)
  rateLimitGate.recordProviderRecovered(accountId)
}

/**
 * Lists the folders whose server has more and can be asked. An account that waits for a new sign-in would end the list
 * for all others. The gap below its own mail stays.
 */
export const listLoadableEnds = (
  mailbox: MailboxContext,
  storage: SqliteStorageProxy,
  folders: readonly AccountFolder[],
  view: CursorView,
): Promise<readonly OpenEnd[]> =>
  listOpenEnds(
    storage,
    folders.filter(({ accountId }) => !needsAttention(mailbox, accountId)),
    view,
  )

export const findHighestBottom = (ends: readonly OpenEnd[]): number | null => {
  const bottoms = ends.flatMap(({ bottom }) => bottom ?? [])
  return bottoms.length > 0 ? Math.max(...bottoms) : null
}

const listOpenEnds = async (
  storage: SqliteStorageProxy,
  folders: readonly AccountFolder[],
  view: CursorView,
): Promise<readonly OpenEnd[]> =>
  (await Promise.all(folders.map(folder => readOpenEnd(storage, folder, view)))).filter(end => end !== null)

export const readOpenEnd = async (
  storage: SqliteStorageProxy,
  { accountId, folderId }: AccountFolder,
  view: CursorView,
): Promise<OpenEnd | null> => {
  const cursor = await readCursor(storage, { accountId, folderId }, view)
  // A filtered list that was never pulled is taken to go on. A folder that was never synced waits for its sync.
  if (!(cursor?.hasMore ?? view !== 'all')) return null
  const bottom =
    cursor?.syncedOldestDateTs ??
    (view === 'all' ? await storage.getFolderCoverageOldest(accountId, folderId) : null)
  return { accountId, folderId, bottom }
}

const readCursor = (storage: SqliteStorageProxy, { accountId, folderId }: AccountFolder, view: CursorView) =>
  storage[CURSOR_READS[view]](accountId, folderId)
