// What a window asks of a mail list, and the pages that it gets.

import type { UnifiedCategory } from '#shared/mail/categories.ts'
import type { FolderKey } from '#shared/mail/folders.ts'
import type { EmailRow, ThreadMetadata, WindowCursor } from './email.ts'

export type ThreadMetadataById = Readonly<Record<string, ThreadMetadata>>

export type AccountFolder = Readonly<{ accountId: string; folderId: string }>

export type FolderUnread = AccountFolder & Readonly<{ unread: number }>

export type FolderUnreadOverrides = Readonly<{
  /** Orders the reads by their start: an answer with a lower one than the last is out of date. */
  revision: number
  /** A folder that is not listed shows the count of its account's record. */
  overrides: readonly FolderUnread[]
}>

/** Each of the two has a cursor of its own. Where both are on, that of flagged mail counts. */
export type StateFilters = Readonly<{ filterUnread?: boolean; filterFlagged?: boolean }>

export type ListFilters = StateFilters &
  Readonly<{
    /** Only messages with attachments, or only those without. */
    filterAttachments?: boolean | null
    /** Searches all that is cached, also below the floor. */
    searchTerm?: string | null
    /** Stay in an unread or flagged list although they no longer match. */
    stickyEmailIds?: readonly string[]
    stickyThreadIds?: readonly string[]
    category?: UnifiedCategory | 'all' | 'other'
  }>

/** One folder of one account, or else one kind of folder of all accounts. */
export type ListWindowRequest = ListFilters &
  Partial<AccountFolder> &
  Readonly<{
    folderKey?: FolderKey
    /**
     * "reload": from `upper` to `lower`, both included and either open. "up": the rows just above `lower`. "jump": down
     * from `anchor`, with a few rows above it, or else down from the row at `targetIndex`.
     */
    op: 'reload' | 'up' | 'jump'
    upper?: WindowCursor | null
    lower?: WindowCursor | null
    targetIndex?: number
    anchor?: WindowCursor
    /** 1 to 1,000; 50 when absent. */
    limit?: number
    /** The user has scrolled into these rows. They stay although mail of some account is missing between them now. */
    keepsPlace?: boolean
    /** The answer tells which of these the list still shows, wherever. */
    selectedIds?: readonly string[]
  }>

export type CachedListRequest = ListFilters &
  Readonly<{ accountId: string; folderId?: string; offset?: number; limit?: number }>

export type CachedListPage = Readonly<{
  emails: readonly EmailRow[]
  /** Of all pages. */
  total: number
  /** False: an empty page may only mean that nothing was fetched yet. */
  cached: boolean
  refreshing: false
  /** In the cache or on the server. Absent while no mailbox is open. */
  hasMore?: boolean
  threads?: ThreadMetadataById
  /** Epoch milliseconds down to which the cache is complete. */
  syncedOldestDateTs?: number | null
  initialSyncDone: boolean
}>

export type RemoteListRequest = StateFilters &
  Readonly<{
    accountId: string
    folderId?: string
    limit?: number
    includeBody?: boolean
    pageToken?: string
    /** ISO time. The cache counts as complete down to this page, so it must not lie below the folder's floor. */
    beforeDate?: string
    filterAttachments?: boolean | null
  }>

export type ListPage = Readonly<{
  emails: readonly EmailRow[]
  total: number
  hasMore: boolean
  syncToken: string | null
  pageToken: string | null
  threads?: ThreadMetadataById
}>

export type AggregateListRequest = ListFilters &
  Readonly<{
    folderKey: FolderKey
    limit?: number
    /** ISO time; only older rows. */
    beforeDate?: string
    /** Ends the list where the first account's cache ends. */
    applyFloor?: boolean
  }>

export type AggregateLoadRequest = StateFilters &
  Pick<ListFilters, 'category'> &
  Readonly<{ folderKey: FolderKey }>

export type AggregateSyncRequest = StateFilters &
  Readonly<{
    folderKey: FolderKey
    /** Also pulls a folder that was pulled a moment ago. */
    force?: boolean
  }>

/** False when no account had older mail to give, or none could be reached. */
export type AggregateLoadResult = Readonly<{ advanced: boolean }>

/** Between two ISO times. */
export type ViewportRange = AccountFolder & Readonly<{ fromDate: string; toDate: string }>

export type ViewportCounts = Readonly<{
  serverCount: number
  patched: number
  deleted: number
  errors: number
}>
