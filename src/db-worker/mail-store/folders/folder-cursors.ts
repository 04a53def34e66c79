// Stores how far down the cache of each folder is complete, and whether the server has more. The lists of
// unread and of starred mail have cursors of their own: one of their pages has gaps for every other list.

import { lastFolderLeft } from '../core/overlay-sql.ts'
import { upsertRow } from '../core/queries.ts'
import { columnText } from '../core/record-fields.ts'
import type { StoreContext } from '../core/store-context.ts'

export type ViewCursor = Readonly<{
  /** Epoch milliseconds. Null shows everything that is cached. */
  syncedOldestDateTs: number | null
  hasMore: boolean
  /** ISO text. */
  lastFetchedAt: string | null
}>

export type FolderCursor = ViewCursor & Readonly<{ initialSyncDone: boolean }>

type Table = 'folder_cursors' | 'unread_folder_cursors' | 'flagged_folder_cursors'

type CursorRow = Readonly<{
  account_id: string
  folder_id: string
  has_more: number
  last_fetched_at: string | null
  synced_oldest_date_ts: number | null
  initial_sync_done?: number
}>

const viewCursorOf = (row: CursorRow): ViewCursor => ({
  syncedOldestDateTs: row.synced_oldest_date_ts,
  hasMore: row.has_more === 1,
  lastFetchedAt: row.last_fetched_at,
})

const folderCursorOf = (row: CursorRow): FolderCursor => ({
  ...viewCursorOf(row),
  initialSyncDone: row.initial_sync_done === 1,
})

const createCursorTable = (store: StoreContext, table: Table) => {
  const OF_FOLDER = 'account_id = ? AND folder_id = ?'

  const row = (accountId: string, folderId: string) =>
    store.get<CursorRow>(`SELECT * FROM ${table} WHERE ${OF_FOLDER}`, accountId, folderId)

  /**
   * Stores a cursor. Absent fields stay as they are. The unread and starred lists count as incomplete until
   * a page says otherwise.
   */
  const save = (accountId: string, folderId: string, cursor: Partial<FolderCursor>): void => {
    const stored = row(accountId, folderId)
    const { hasMore, lastFetchedAt, syncedOldestDateTs, initialSyncDone } = cursor
    upsertRow(store, table, {
      account_id: accountId,
      folder_id: folderId,
      has_more:
        hasMore === undefined ? (stored?.has_more ?? Number(table !== 'folder_cursors')) : Number(hasMore),
      last_fetched_at:
        lastFetchedAt === undefined ? (stored?.last_fetched_at ?? null) : columnText(lastFetchedAt),
      synced_oldest_date_ts:
        syncedOldestDateTs === undefined ? (stored?.synced_oldest_date_ts ?? null) : syncedOldestDateTs,
      ...(table === 'folder_cursors' && {
        initial_sync_done:
          initialSyncDone === undefined ? (stored?.initial_sync_done ?? 0) : Number(initialSyncDone),
      }),
    })
  }

  return {
    row,
    save,
    /** Moves the floor, but only towards older mail. Returns whether it has moved. */
    pullDown(accountId: string, folderId: string, candidateTs: unknown): boolean {
      if (typeof candidateTs !== 'number' || !Number.isFinite(candidateTs)) return false
      const floor = row(accountId, folderId)?.synced_oldest_date_ts ?? null
      if (floor !== null && floor <= candidateTs) return false
      save(accountId, folderId, { syncedOldestDateTs: candidateTs })
      return true
    },
    clear(accountId: string, folderId: string): void {
      store.run(`DELETE FROM ${table} WHERE ${OF_FOLDER}`, accountId, folderId)
    },
    clearAccount(accountId: string): void {
      store.run(`DELETE FROM ${table} WHERE account_id = ?`, accountId)
    },
  }
}

export const folderCursors = (store: StoreContext) => {
  const all = createCursorTable(store, 'folder_cursors')
  const unread = createCursorTable(store, 'unread_folder_cursors')
  const flagged = createCursorTable(store, 'flagged_folder_cursors')
  const viewCursor = (view: typeof all, accountId: string, folderId: string): ViewCursor | null => {
    const row = view.row(accountId, folderId)
    return row ? viewCursorOf(row) : null
  }
  return {
    getFolderCursor(accountId: string, folderId: string): FolderCursor | null {
      const row = all.row(accountId, folderId)
      return row ? folderCursorOf(row) : null
    },
    getAllFolderCursors(): readonly (FolderCursor & Readonly<{ accountId: string; folderId: string }>)[] {
      const rows = store.all<CursorRow>('SELECT * FROM folder_cursors')
      return rows.map(row => ({ accountId: row.account_id, folderId: row.folder_id, ...folderCursorOf(row) }))
    },
    saveFolderCursor: all.save,
    pullDownSyncedOldestDate: all.pullDown,
    /**
     * Lowers the floor to a message or conversation that the user has moved into the folder, if the server
     * has no older mail than the cache.
     */
    lowerFloorToMovedMail(
      accountId: string,
      folderId: string,
      moved: Readonly<{ emailId: string } | { threadId: string }>,
    ): void {
      store.run(COVER_MOVED_SQL, {
        account: accountId,
        folder: folderId,
        email: 'emailId' in moved ? moved.emailId : null,
        thread: 'threadId' in moved ? moved.threadId : null,
      })
    },
    /** Lowers the floor in the same way to all mail that recent changes have moved into the folder. */
    lowerFloorToRecentMoves: (accountId: string, folderId: string): void =>
      void store.run(COVER_JUST_MOVED_SQL, { account: accountId, folder: folderId }),
    /**
     * Lowers the floor to the drafts of a folder, after a page of it was written. A draft that was saved
     * here has an earlier time than its server's copy, by which the list would end above it. Returns whether
     * the floor has moved.
     */
    lowerFloorToDrafts: (accountId: string, folderId: string): boolean =>
      store.run(COVER_DRAFTS_SQL, { account: accountId, folder: folderId }) > 0,
    clearFolderCursor: all.clear,
    clearAllFolderCursorsForAccount: all.clearAccount,

    getUnreadFolderCursor: (accountId: string, folderId: string) => viewCursor(unread, accountId, folderId),
    saveUnreadFolderCursor: (accountId: string, folderId: string, cursor: Partial<ViewCursor>): void =>
      unread.save(accountId, folderId, cursor),
    pullDownUnreadSyncedOldestDate(accountId: string, folderId: string, candidateTs: unknown): void {
      unread.pullDown(accountId, folderId, candidateTs)
    },
    clearUnreadFolderCursor: unread.clear,
    clearAllUnreadFolderCursorsForAccount: unread.clearAccount,

    getFlaggedFolderCursor: (accountId: string, folderId: string) => viewCursor(flagged, accountId, folderId),
    saveFlaggedFolderCursor: (accountId: string, folderId: string, cursor: Partial<ViewCursor>): void =>
      flagged.save(accountId, folderId, cursor),
    pullDownFlaggedSyncedOldestDate(accountId: string, folderId: string, candidateTs: unknown): void {
      flagged.pullDown(accountId, folderId, candidateTs)
    },
    clearFlaggedFolderCursor: flagged.clear,
    clearAllFlaggedFolderCursorsForAccount: flagged.clearAccount,
  }
}

const FLOOR_SQL =
  'SELECT synced_oldest_date_ts AS floor FROM folder_cursors WHERE account_id = :account AND folder_id = :folder'

const COVER_MOVED_SQL = `
  UPDATE folder_cursors AS cursor SET synced_oldest_date_ts = moved.oldest
  FROM (
    SELECT min(ef.date_ts) AS oldest FROM emails e CROSS JOIN email_folders ef
      ON ef.account_id = :account AND ef.email_id = e.id AND ef.folder_id = :folder
    WHERE e.id = :email OR e.thread_id = :thread) moved
  WHERE cursor.account_id = :account AND cursor.folder_id = :folder
    AND cursor.has_more = 0 AND cursor.synced_oldest_date_ts > moved.oldest`

const COVER_JUST_MOVED_SQL = `
  UPDATE folder_cursors AS cursor SET synced_oldest_date_ts = moved.oldest
  FROM (
    SELECT min(ef.date_ts) AS oldest FROM email_folders ef
    WHERE ef.account_id = :account AND ef.folder_id = :folder AND ef.date_ts < (${FLOOR_SQL})
      AND ${lastFolderLeft('ef.email_id', 'ef.account_id')} <> ef.folder_id) moved
  WHERE cursor.account_id = :account AND cursor.folder_id = :folder
    AND cursor.has_more = 0 AND cursor.synced_oldest_date_ts > moved.oldest`

const COVER_DRAFTS_SQL = `
  UPDATE folder_cursors AS cursor SET synced_oldest_date_ts = drafts.oldest
  FROM (
    SELECT min(ef.date_ts) AS oldest FROM emails e CROSS JOIN email_folders ef
      ON ef.account_id = :account AND ef.email_id = e.id AND ef.folder_id = :folder
    WHERE e.account_id = :account AND e.is_draft = 1) drafts
  WHERE cursor.account_id = :account AND cursor.folder_id = :folder
    AND cursor.has_more = 0 AND cursor.synced_oldest_date_ts > drafts.oldest`

/** The unread and starred lists reach down to their own floor or the folder's, whichever is lower. */
const viewFloorSql = (table: Table): string =>
  `SELECT min(floor) AS floor FROM (${FLOOR_SQL} UNION ALL ${FLOOR_SQL.replace('folder_cursors', table)})`

const FLOORS = {
  all: FLOOR_SQL,
  unread: viewFloorSql('unread_folder_cursors'),
  flagged: viewFloorSql('flagged_folder_cursors'),
} as const

/**
 * Returns how far down a list of the folder is complete, in epoch milliseconds. Null shows everything that
 * is cached.
 */
export const readSyncFloor = (
  store: StoreContext,
  accountId: string,
  folderId: string,
  view: keyof typeof FLOORS = 'all',
): number | null => {
  const floor = store.get<{ floor: number | null }>(FLOORS[view], {
    account: accountId,
    folder: folderId,
  })?.floor
  return typeof floor === 'number' ? floor : null
}
