// Builds the rows of the sidebar: a section for all accounts together, then one for each account.

import { isVirtualFolderId } from '#shared/mail/folder-ids.ts'
import { resolveActiveFolderId } from '#shared/mail/folder-tree.ts'
import type { FolderKey } from '#shared/mail/folders.ts'
import { listOf } from '#shared/outside-values.ts'
import type { Account } from '#shared/types/account.ts'
import { nameFolderInView } from '../folder-view.ts'
import type { FolderDraft } from './folder-draft.ts'
import {
  buildAggregateEntries,
  type EntrySources,
  flattenFolders,
  groupToEntry,
  insertVirtualEntries,
  type SidebarEntry,
} from './sidebar-entries.ts'
import { customFoldersExpanded, rowIds, type SidebarFolds, splitAccountFolders } from './sidebar-folds.ts'

/**
 * Says whether a row stands above the "More" row of its account or below it, and so which indent
 * base applies. The rows for all accounts together use 'top'.
 */
type Bucket = 'top' | 'more'

/** A row for a folder. Without an account it stands for the folders of all accounts. */
export type FolderRow = Readonly<{
  kind: 'folder'
  id: string
  account: Account | null
  entry: SidebarEntry
  bucket: Bucket
}>

export type SidebarRow =
  FolderRow | Readonly<{ kind: 'more'; id: string }> | Readonly<{ kind: 'draft'; id: string; bucket: Bucket }>

export type SidebarSection = Readonly<{ id: string; account: Account | null; rows: readonly SidebarRow[] }>

/** A view names its folder by key or by id. */
export type MailView = Readonly<{
  accountId: string | null
  folderKey: FolderKey | null
  folderId: string | null
}>

export type RowSources = EntrySources & Readonly<{ folds: SidebarFolds; draft: FolderDraft | null }>

/** The distance from the sidebar's edge to the icon of a top-level row, in pixels. */
export const INDENT_BASES: Readonly<Record<Bucket, number>> = { top: 30, more: 42 }

/**
 * Each level adds 16 pixels: a folder at depth 2 below "More" gets 42 + 16 * 2 = 74px.
 */
export const indentOf = (indentBase: number, depth: number): string => `${indentBase + 16 * depth}px`

export const buildSections = (
  accounts: readonly Account[],
  sources: RowSources,
): readonly SidebarSection[] => {
  const sections = accounts.map(account => {
    const id = rowIds.account(account.id)
    // The rows of a closed account are not built at all, but its section stays in the list.
    return { id, account, rows: sources.folds.isOpen(id) ? buildAccountRows(account, sources) : [] }
  })
  // With a single account this section would only repeat its rows.
  if (accounts.length < 2) return sections
  const rows = toRows(null, buildAggregateEntries(accounts, sources), 'top')
  return [{ id: 'all accounts', account: null, rows }, ...sections]
}

/**
 * For all accounts together the key is enough to name the folder. The id is passed on only for an
 * entry without a key, so such a view never carries both.
 */
export const viewOfRow = ({ account, entry: { key, folderId } }: FolderRow): MailView =>
  account
    ? { accountId: account.id, ...nameFolderInView(account, folderId) }
    : { accountId: null, folderKey: key, folderId: key ? null : folderId }

/** The id of the row for the view, whether that row is visible or not. */
export const findActiveRowId = (accounts: readonly Account[], view: MailView): string | null => {
  const { accountId, folderKey, folderId } = view
  // These ids must equal the ones `toRows` builds from the aggregate entries: the key 'inbox'
  // becomes `aggregate:inbox`, while a virtual folder keeps its own id.
  if (!accountId && accounts.length > 1)
    return rowIds.folder(null, folderId && isVirtualFolderId(folderId) ? folderId : `aggregate:${folderKey}`)
  // A single account has no section for all accounts, so a view without an account falls to that
  // account's own rows. An unknown account id or an empty list ends in null.
  const account = accountId ? accounts.find(({ id }) => id === accountId) : accounts[0]
  const activeFolderId = resolveActiveFolderId(account, folderKey, folderId)
  return account && activeFolderId ? rowIds.folder(account.id, activeFolderId) : null
}

const buildAccountRows = (account: Account, sources: RowSources): readonly SidebarRow[] => {
  const { top, more } = splitAccountFolders(account)
  // Only one Drafts folder shows the number of drafts, so the search for it has to cover both
  // buckets, not just the one being flattened.
  const entrySources = { ...sources, siblings: [...top, ...more] }
  const draft = sources.draft?.accountId === account.id ? sources.draft : null
  // False unless there is a draft for the top level of this account, and false equals neither
  // bucket.
  const rootDraftBucket = draft?.parentFolderId === null && (customFoldersExpanded(account) ? 'top' : 'more')

  const buildBucket = (bucket: Bucket, entries: readonly SidebarEntry[]): readonly SidebarRow[] => {
    const rows: readonly SidebarRow[] = toRows(account, entries, bucket)
    const draftRow = { kind: 'draft', id: `draft ${draft?.draftId}`, bucket } as const
    // A top-level draft comes last in its bucket. In 'top' that is still above the groups, which
    // are added afterwards.
    if (rootDraftBucket === bucket) return [...rows, draftRow]
    // Entries and rows share their indexes, so the parent's index fits both. The draft goes right
    // below its parent, ahead of the parent's subfolders. Without a draft, or in the bucket that
    // lacks the parent, the index is -1 and the rows stay as they are.
    const parent = entries.findIndex(({ folderId }) => folderId === draft?.parentFolderId)
    return parent < 0 ? rows : rows.toSpliced(parent + 1, 0, draftRow)
  }

  const topEntries = insertVirtualEntries(flattenFolders(account.id, top, entrySources), [account], sources)
  const groups = listOf(account.groups).map(group => groupToEntry(group, sources))
  const rows = [...buildBucket('top', topEntries), ...toRows(account, groups, 'top')]
  // A top-level draft that belongs below "More" needs that row even when no folder is there yet.
  if (more.length === 0 && rootDraftBucket !== 'more') return rows

  const moreRow = { kind: 'more', id: rowIds.more(account.id) } as const
  if (!sources.folds.isOpen(moreRow.id)) return [...rows, moreRow]
  return [...rows, moreRow, ...buildBucket('more', flattenFolders(account.id, more, entrySources))]
}

const toRows = (account: Account | null, entries: readonly SidebarEntry[], bucket: Bucket): FolderRow[] =>
  entries.map(entry => ({
    kind: 'folder',
    id: rowIds.folder(account?.id ?? null, entry.folderId),
    account,
    entry,
    bucket,
  }))
