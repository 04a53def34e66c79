// Builds the entries of the sidebar's folders: their label, their place in the tree and their counts.

import type { IconName } from '#renderer/core/icons.ts'
import { applySavedOrder } from '#renderer/core/saved-order.ts'
import { GROUP_FOLDER_PREFIX, maskedFolderKey, SIDEBAR_ROOT_SCOPE } from '#shared/mail/folder-ids.ts'
import { findFolderByKey } from '#shared/mail/folder-tree.ts'
import { AGGREGATE_KEYS, FOLDER_MATCHERS, type FolderKey, folderKeyOf } from '#shared/mail/folders.ts'
import { listOf } from '#shared/outside-values.ts'
import type { Account, Folder, GroupMailbox } from '#shared/types/account.ts'
import { inboxUnreadForAccount } from '../account-rules.ts'
import { displayFolderLabel, folderIconName, makeScheduledFolder, makeSnoozedFolder } from '../folder-view.ts'

type Counts = ReadonlyMap<string, number>

export type SidebarEntry = Readonly<{
  key: FolderKey | null
  /** The folder's id. For the folders of all accounts together, "aggregate:" and the key. */
  folderId: string
  label: string
  iconName: IconName
  unread: number
  total: number
  depth: number
  children: readonly Folder[]
  /** The id of the parent folder, or `SIDEBAR_ROOT_SCOPE`. */
  scope: string
  /** True when the folder is collapsed and a folder below it has unread mail. */
  hiddenUnread: boolean
}>

export type SidebarCounts = Readonly<{
  inboxUnreadByAccount: Counts
  draftsCountByAccount: Counts
  /** The keys are built by `maskedFolderKey`. */
  maskedFolderUnread?: Counts | undefined
  scheduledCountByAccount?: Counts | undefined
  snoozedCountByAccount?: Counts | undefined
  scheduleSendEnabled?: boolean | undefined
}>

export type EntrySources = Readonly<{
  counts: SidebarCounts
  /** The saved orders, by account and then by scope. */
  savedOrder: Readonly<Record<string, Readonly<Record<string, readonly string[]>>>>
  isFolderExpanded(accountId: string, folderId: string): boolean
  t(key: string): string
  /** All top-level folders of the account. Two of them can have the same role. */
  siblings?: readonly Folder[]
}>

export const buildAggregateEntries = (
  accounts: readonly Account[],
  sources: EntrySources,
): readonly SidebarEntry[] => {
  if (accounts.length === 0) return []
  const entries = AGGREGATE_KEYS.map(key => ({
    ...folderToEntry({ ...NO_FOLDER, id: `aggregate:${key}`, wellKnownName: key }, sources),
    unread: sumOver(accounts, account => countAggregateUnread(account, key, sources.counts)),
    total: sumOver(accounts, account => countAggregateTotal(account, key, sources.counts)),
  }))
  return insertVirtualEntries(entries, accounts, sources)
}

/** Lists the folders with the children of expanded ones right below them. */
export const flattenFolders = (
  accountId: string,
  folders: readonly Folder[],
  sources: EntrySources,
  place = { depth: 0, scope: SIDEBAR_ROOT_SCOPE },
): readonly SidebarEntry[] =>
  folders.flatMap(folder => {
    const own = folderToEntry(folder, sources)
    const { counts } = sources
    const isExpanded = sources.isFolderExpanded(accountId, folder.id)
    // Some IMAP accounts have a "Drafts" beside their "Entwürfe". Only the first one shows the number of drafts.
    const countedDrafts = sources.siblings?.find(FOLDER_MATCHERS.drafts) ?? folder
    const hasDraftsCount = own.key === 'drafts' && folder.id === countedDrafts.id
    const drafts = hasDraftsCount ? counts.draftsCountByAccount.get(accountId) : undefined
    const inboxUnread = own.key === 'inbox' ? counts.inboxUnreadByAccount.get(accountId) : undefined
    const entry = {
      ...own,
      ...place,
      unread: drafts ?? readMaskedUnread(accountId, folder, counts) ?? inboxUnread ?? own.unread,
      total: drafts ?? own.total,
      hiddenUnread: !isExpanded && foldersHaveUnread(accountId, own.children, counts),
    }
    if (!isExpanded) return [entry]
    const children = applySavedOrder(own.children, sources.savedOrder[accountId]?.[folder.id], ({ id }) => id)
    return [
      entry,
      ...flattenFolders(accountId, children, sources, { depth: place.depth + 1, scope: folder.id }),
    ]
  })

/** Adds Scheduled and Snoozed after Drafts, if they are not empty. */
export const insertVirtualEntries = (
  entries: readonly SidebarEntry[],
  accounts: readonly Account[],
  sources: EntrySources,
): readonly SidebarEntry[] => {
  const { scheduleSendEnabled, scheduledCountByAccount, snoozedCountByAccount } = sources.counts
  const count = (byAccount: Counts | undefined) => sumOver(accounts, ({ id }) => byAccount?.get(id) ?? 0)
  const virtualEntries = [
    makeScheduledFolder(scheduleSendEnabled ? count(scheduledCountByAccount) : 0),
    makeSnoozedFolder(count(snoozedCountByAccount)),
  ]
    .filter(({ totalCount }) => totalCount > 0)
    .map(folder => folderToEntry(folder, sources))
  const drafts = entries.findIndex(({ key }) => key === 'drafts')
  // Insert them after the subfolders of Drafts, which would otherwise seem to be theirs.
  const next = drafts < 0 ? -1 : entries.findIndex(({ depth }, index) => index > drafts && depth === 0)
  return entries.toSpliced(next < 0 ? entries.length : next, 0, ...virtualEntries)
}

export const groupToEntry = (group: GroupMailbox, sources: EntrySources): SidebarEntry => {
  const id = GROUP_FOLDER_PREFIX + group.id
  const folder = { ...NO_FOLDER, id, name: group.displayName || group.email, unreadCount: group.unreadCount }
  return { ...folderToEntry(folder, sources), iconName: 'users' }
}

/** Returns the folders from the top level down to the one with this id. */
export const pathToFolder = (
  folders: readonly Folder[] | undefined,
  folderId: string,
): readonly Folder[] | null => {
  for (const folder of listOf(folders)) {
    const rest = folder.id === folderId ? [] : pathToFolder(folder.children, folderId)
    if (rest) return [folder, ...rest]
  }
  return null
}

const NO_FOLDER: Folder = {
  id: '',
  name: '',
  wellKnownName: null,
  unreadCount: 0,
  totalCount: 0,
  parentId: null,
  type: 'system',
}

const folderToEntry = (folder: Folder, { t, siblings }: EntrySources): SidebarEntry => ({
  key: folderKeyOf(folder),
  folderId: folder.id,
  label: displayFolderLabel(folder, t, siblings),
  iconName: folderIconName(folder),
  unread: folder.unreadCount,
  total: folder.totalCount,
  depth: 0,
  children: listOf(folder.children),
  scope: SIDEBAR_ROOT_SCOPE,
  hiddenUnread: false,
})

const countAggregateUnread = (account: Account, key: FolderKey, counts: SidebarCounts): number => {
  if (key === 'inbox') return inboxUnreadForAccount(account, counts.inboxUnreadByAccount)
  const folder = key === 'drafts' ? null : findFolderByKey(account, key)
  return folder ? (readMaskedUnread(account.id, folder, counts) ?? folder.unreadCount) : 0
}

const countAggregateTotal = (account: Account, key: FolderKey, counts: SidebarCounts): number => {
  const drafts = key === 'drafts' ? counts.draftsCountByAccount.get(account.id) : undefined
  return drafts ?? findFolderByKey(account, key)?.totalCount ?? 0
}

const foldersHaveUnread = (accountId: string, folders: readonly Folder[], counts: SidebarCounts): boolean =>
  folders.some(
    folder =>
      (readMaskedUnread(accountId, folder, counts) ?? folder.unreadCount) > 0 ||
      foldersHaveUnread(accountId, listOf(folder.children), counts),
  )

const readMaskedUnread = (accountId: string, folder: Folder, counts: SidebarCounts): number | undefined =>
  counts.maskedFolderUnread?.get(maskedFolderKey(accountId, folder.id))

const sumOver = (accounts: readonly Account[], count: (account: Account) => number): number =>
  accounts.reduce((sum, account) => sum + count(account), 0)
