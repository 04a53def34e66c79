// Requests for mail lists, and the pages that they return.

import type { UnifiedCategory } from '#shared/mail/categories.ts'
import type { FolderKey } from '#shared/mail/folders.ts'
import type { EmailRow, ThreadMetadata, WindowCursor } from './email.ts'

export type ThreadMetadataById = Readonly<Record<string, ThreadMetadata>>

export type AccountFolder = Readonly<{ accountId: string; folderId: string }>

export type FolderUnread = AccountFolder & Readonly<{ unread: number }>

export type FolderUnreadOverrides = Readonly<{
  /** Orders the reads by their start. An answer with a lower number than the last one is out of date. */
  revision: number
  /** Counts by folder. A folder that is not listed shows the count of its account's record. */
  overrides: readonly FolderUnread[]
}>

/**
 * Limits a list to unread or flagged mail. Each filter has a cursor of its own; with both, that of flagged
 * mail counts.
 */
export type StateFilters = Readonly<{ filterUnread?: boolean; filterFlagged?: boolean }>

export type ListFilters = StateFilters &
  Readonly<{
    /** True for messages with attachments, false for those without. */
    filterAttachments?: boolean | null
    /** Searches everything that is cached, also below the folder's floor. */
    searchTerm?: string | null
    /**
     * Messages that stay in an unread or flagged list although they no longer match. `stickyThreadIds` does
     * the same for conversations.
     */
    stickyEmailIds?: readonly string[]
    stickyThreadIds?: readonly string[]
    category?: UnifiedCategory | 'all' | 'other'
  }>

/** Asks for one folder of one account, or for one kind of folder of all accounts. */
export type ListWindowRequest = ListFilters &
  Partial<AccountFolder> &
  Readonly<{
    folderKey?: FolderKey
    /**
     * "reload" reads from `upper` to `lower`, both included and either open. "up" reads the rows just above
     * `lower`. "jump" reads down from `anchor`, with a few rows above it, or else down from the row at
     * `targetIndex`.
     */
    op: 'reload' | 'up' | 'jump'
    upper?: WindowCursor | null
    lower?: WindowCursor | null
    targetIndex?: number
    anchor?: WindowCursor
    /** From 1 to 1,000; 50 when absent. */
    limit?: number
    /**
     * Set when the user has scrolled into these rows. They stay although mail of some account is missing
     * between them now.
     */
    keepsPlace?: boolean
    /** The answer reports which of these messages are still in the list, at any position. */
    selectedIds?: readonly string[]
  }>

export type CachedListRequest = ListFilters &
  Readonly<{ accountId: string; folderId?: string; offset?: number; limit?: number }>

export type CachedListPage = Readonly<{
  emails: readonly EmailRow[]
  /** Number of rows in all pages. */
  total: number
  /** When false, an empty page may only mean that nothing was fetched yet. */
  cached: boolean
  refreshing: false
  /** Whether there is more in the cache or on the server. Absent while no mailbox is open. */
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
    /**
     * ISO time. The cache counts as complete down to this page, so this must not be before the folder's
     * floor.
     */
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
    /** ISO time. Only older rows are returned. */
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
    /** Also syncs a folder that was synced a moment ago. */
    force?: boolean
  }>

/** `advanced` is false when no account had older mail, or none could be reached. */
export type AggregateLoadResult = Readonly<{ advanced: boolean }>

/** A part of a list between two ISO times. */
export type ViewportRange = AccountFolder & Readonly<{ fromDate: string; toDate: string }>

export type ViewportCounts = Readonly<{
  serverCount: number
  patched: number
  deleted: number
  errors: number
}>
