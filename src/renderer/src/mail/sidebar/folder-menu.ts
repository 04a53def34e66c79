// Decides what the context menu of a folder offers. The main process shows the menu.

import { callMainPlain } from '#renderer/core/bridge.ts'
import { canonicalPlatform, supportsFolderCreation } from '#shared/mail/account-ids.ts'
import { isGroupFolderId } from '#shared/mail/folder-ids.ts'
import { findFolderById } from '#shared/mail/folder-tree.ts'
import type { FolderKey } from '#shared/mail/folders.ts'
import type { Account } from '#shared/types/account.ts'
import type { FolderMenuAction, FolderMenuRequest } from '#shared/types/menus.ts'
import { aggregateMarkAllReadTarget } from '../folder-view.ts'
import { pathToFolder, type SidebarEntry } from './sidebar-entries.ts'
import type { FolderRow } from './sidebar-rows.ts'

export type MarkAllReadTarget =
  | Readonly<{ kind: 'folder'; accountId: string; folderId: string }>
  | Readonly<{ kind: 'aggregate'; folderKey: FolderKey; accountCount: number }>

type FolderOfEntry = Pick<SidebarEntry, 'key' | 'folderId'>

/** How many levels of folders can be created. IMAP servers have their own limits. */
const MAX_FOLDER_DEPTH = 3

export const canCreateSubfolder = ({ account, entry }: FolderRow): boolean =>
  account !== null &&
  supportsFolderCreation(account) &&
  isCreateTargetFolder(account, entry) &&
  (isImap(account) || entry.depth + 2 <= MAX_FOLDER_DEPTH)

export const findMarkAllReadTarget = (
  { account, entry }: Readonly<{ account: Account | null; entry: FolderOfEntry }>,
  accounts: readonly Account[],
): MarkAllReadTarget | null => {
  if (!account) return entry.key && aggregateMarkAllReadTarget(accounts, entry.key)
  if (entry.key === 'drafts' || isGroupFolderId(entry.folderId, account.id)) return null
  return isCreateTargetFolder(account, entry)
    ? { kind: 'folder', accountId: account.id, folderId: entry.folderId }
    : null
}

/** Shows the menu and returns the chosen action, or null. A menu without items does not open. */
export const popupFolderMenu = async (
  click: MouseEvent,
  request: FolderMenuRequest,
): Promise<FolderMenuAction | null> => {
  if (!request.canCreate && !request.canMarkAllRead) return null
  click.preventDefault()
  const picked = await callMainPlain(main => main.mail?.popupFolderMenu(request))
  return picked.success ? picked.data : null
}

/**
 * Whether subfolders can be created in the folder. In `more` Gmail and Outlook list only system folders, but IMAP
 * accounts the user's own.
 */
const isCreateTargetFolder = (account: Account, { key, folderId }: FolderOfEntry): boolean =>
  isImap(account)
    ? findFolderById(account, folderId) !== null
    : key !== 'outbox' && pathToFolder(account.folders?.primary, folderId) !== null

const isImap = ({ platform }: Account): boolean => canonicalPlatform(platform) === 'imap'
