// How folders are shown: their labels, icons and places in the sidebar.

import type { IconName } from '#renderer/core/icons.ts'
import { applySavedOrder } from '#renderer/core/saved-order.ts'
import { canonicalPlatform } from '#shared/mail/account-ids.ts'
import {
  GROUP_FOLDER_PREFIX,
  isGroupFolderId,
  isScheduledFolderId,
  isSnoozedFolderId,
  SCHEDULED_FOLDER_ID,
  SNOOZED_FOLDER_ID,
} from '#shared/mail/folder-ids.ts'
import { findFolderById, findFolderByKey, flattenAccountFolders } from '#shared/mail/folder-tree.ts'
import {
  AGGREGATE_MARK_READ_KEYS,
  type FolderKey,
  folderKeyOf,
  isPinnedFolder,
} from '#shared/mail/folders.ts'
import { listOf } from '#shared/outside-values.ts'
import type { Account, AccountFolders, Folder } from '#shared/types/account.ts'

type Folders = readonly Folder[]
type Translate = (key: string) => string
type NamedFolder = Pick<Folder, 'id' | 'name' | 'wellKnownName'>

/** Every kind needs a message "mail.folders.<kind>". */
type FolderKind = FolderKey | 'scheduled' | 'snoozed'

const ICON_OF_KIND: Readonly<Record<FolderKind, IconName>> = {
  inbox: 'inbox',
  starred: 'star',
  important: 'flag',
  drafts: 'draft',
  sent: 'send',
  outbox: 'send',
  archive: 'archive',
  allmail: 'mail',
  spam: 'spam',
  trash: 'trash',
  scheduled: 'clock',
  snoozed: 'alarmSnooze',
}

const GMAIL_LABEL_ICONS: ReadonlyMap<string, IconName> = new Map([
  ['unread', 'mailUnread'],
  ['chat', 'convBars'],
  ['category_personal', 'inbox'],
  ['category_social', 'users'],
  ['category_promotions', 'tag'],
  ['category_updates', 'info'],
  ['category_forums', 'convBars'],
])

const kindOf = (folder: NamedFolder): FolderKind | null => {
  if (isScheduledFolderId(folder.id)) return 'scheduled'
  return isSnoozedFolderId(folder.id) ? 'snoozed' : folderKeyOf(folder)
}

export const folderIconName = (folder: NamedFolder): IconName => {
  const kind = kindOf(folder)
  return kind ? ICON_OF_KIND[kind] : (GMAIL_LABEL_ICONS.get(folder.id.toLowerCase()) ?? 'folder')
}

/**
 * The folder's translated name. When two `siblings` have the same role, like "Junk" and "Spam", both keep their own.
 */
export const displayFolderLabel = (folder: NamedFolder, t: Translate, siblings: Folders = []): string => {
  const kind = kindOf(folder)
  const hasDouble = siblings.some(other => other.id !== folder.id && kindOf(other) === kind)
  return kind && !hasDouble ? t(`mail.folders.${kind}`) : folder.name || folder.id
}

/** The label of a folder that is known by its id. Null when the account has no such folder. */
export const labelForFolderId = (
  account: Pick<Account, 'folders'> | null | undefined,
  folderId: string | null | undefined,
  t: Translate,
): string | null => {
  const folder = findFolderById(account, folderId)
  return folder && displayFolderLabel(folder, t, flattenAccountFolders(account?.folders))
}

const makeVirtualFolder = (id: string, totalCount: number): Folder => ({
  id,
  name: '',
  wellKnownName: null,
  unreadCount: 0,
  totalCount,
  parentId: null,
  type: 'system',
})

export const makeScheduledFolder = (count = 0): Folder => makeVirtualFolder(SCHEDULED_FOLDER_ID, count)

export const makeSnoozedFolder = (count = 0): Folder => makeVirtualFolder(SNOOZED_FOLDER_ID, count)

/** Splits an account's folders: `top` always shows, `more` only when the user unfolds it. */
export const splitSidebarFolders = (
  account: Pick<Account, 'folders'>,
  areCustomFoldersExpanded: boolean,
  savedRootOrder?: readonly string[] | null,
): Readonly<{ top: Folders; more: Folders }> => {
  const primary = listOf(account.folders?.primary)
  const rest = listOf(account.folders?.more)
  const spamLast = (folder: Folder) => (folderKeyOf(folder) === 'spam' ? 1 : 0)
  const pinned = primary.filter(isPinnedFolder).toSorted((one, other) => spamLast(one) - spamLast(other))
  const custom = primary.filter(folder => !isPinnedFolder(folder))
  const inSavedOrder = (folders: Folders) => applySavedOrder(folders, savedRootOrder, ({ id }) => id)
  return areCustomFoldersExpanded
    ? { top: inSavedOrder([...pinned, ...custom]), more: inSavedOrder(rest) }
    : { top: inSavedOrder(pinned), more: inSavedOrder([...custom, ...rest]) }
}

/** Whether the account has this folder, or the group whose mailbox the id names. */
export const hasFolderOrGroup = (
  account: Pick<Account, 'id' | 'folders' | 'groups'> | null,
  folderId: string | null,
): boolean =>
  isGroupFolderId(folderId, account?.id)
    ? listOf(account?.groups).some(({ id }) => GROUP_FOLDER_PREFIX + id === folderId)
    : findFolderById(account, folderId) !== null

/** Names a folder by its key, or by its id when another folder of the account has the same key. */
export const nameFolderInView = (
  account: Pick<Account, 'folders'> | null,
  folderId: string,
): Readonly<{ folderKey: FolderKey | null; folderId: string | null }> => {
  const folderKey = folderKeyOf(findFolderById(account, folderId))
  const isFoundByKey = folderKey && findFolderByKey(account, folderKey)?.id === folderId
  return isFoundByKey ? { folderKey, folderId: null } : { folderKey: null, folderId }
}

/** The target of "mark all read" in the view of all accounts. Null where that is not offered, or no account fits. */
export const aggregateMarkAllReadTarget = (
  accounts: readonly Pick<Account, 'folders'>[],
  folderKey: FolderKey,
): Readonly<{ kind: 'aggregate'; folderKey: FolderKey; accountCount: number }> | null => {
  if (!AGGREGATE_MARK_READ_KEYS.some(key => key === folderKey)) return null
  const accountCount = accounts.filter(account => findFolderByKey(account, folderKey)).length
  return accountCount > 0 ? { kind: 'aggregate', folderKey, accountCount } : null
}

/**
 * Nests Gmail's labels: "Work/2024", which Gmail lists beside "Work", moves below it. Returns the same list when
 * there is nothing to nest.
 */
export const nestSlashNamedLabels = (folders: Folders): Folders => {
  if (folders.some(({ children }) => children?.length)) return folders
  const labelsByName = new Map<string, Folder>()
  for (const folder of folders)
    if (folder.type === 'user' && folder.name && !labelsByName.has(folder.name))
      labelsByName.set(folder.name, folder)

  const childrenByParent = Map.groupBy(labelsByName.values(), ({ name }) =>
    findParentLabel(name, labelsByName),
  )
  childrenByParent.delete(null)
  if (childrenByParent.size === 0) return folders

  const withChildren = (parent: Folder): Folder => ({
    ...parent,
    children: listOf(childrenByParent.get(parent)).map(child => ({
      ...withChildren(child),
      name: child.name.slice(parent.name.length + 1),
      parentId: parent.id,
    })),
  })
  const nested = new Set([...childrenByParent.values()].flat())
  return folders
    .filter(folder => !nested.has(folder))
    .map(folder => (childrenByParent.has(folder) ? withChildren(folder) : folder))
}

/** The nearest parent that exists: "a/b/c" lies under "a" when there is no "a/b". */
const findParentLabel = (name: string, labelsByName: ReadonlyMap<string, Folder>): Folder | null => {
  for (let cut = name.lastIndexOf('/', name.length - 2); cut > 0; cut = name.lastIndexOf('/', cut - 1)) {
    const parent = labelsByName.get(name.slice(0, cut))
    if (parent) return parent
  }
  return null
}

const nestedTrees = new WeakMap<AccountFolders, AccountFolders>()

/** Returns the same account when there is nothing to nest, and the same tree for the same tree. */
export const withNestedGmailLabels = (account: Account): Account => {
  const tree = account.folders
  if (!tree || canonicalPlatform(account.platform) !== 'gmail') return account
  const folders = nestedTrees.get(tree) ?? nestTree(tree)
  nestedTrees.set(tree, folders)
  return folders === tree ? account : { ...account, folders }
}

const nestTree = (tree: AccountFolders): AccountFolders => {
  const primary = tree.primary && nestSlashNamedLabels(tree.primary)
  const more = tree.more && nestSlashNamedLabels(tree.more)
  return primary === tree.primary && more === tree.more ? tree : { primary, more }
}
