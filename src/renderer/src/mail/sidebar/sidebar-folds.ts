// Knows which rows of the sidebar are open. Accounts start open; "More" and folders with children start closed.

import { shallowReactive } from 'vue'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { canonicalPlatform } from '#shared/mail/account-ids.ts'
import { SIDEBAR_ROOT_SCOPE } from '#shared/mail/folder-ids.ts'
import type { Account } from '#shared/types/account.ts'
import { splitSidebarFolders } from '../folder-view.ts'
import { pathToFolder } from './sidebar-entries.ts'

export type SidebarFolds = ReturnType<typeof createSidebarFolds>

/** The ids of the rows. They contain the account, as folder ids repeat. Null stands for all accounts. */
export const rowIds = {
  account: (accountId: string) => `account ${accountId}`,
  more: (accountId: string) => `more ${accountId}`,
  folder: (accountId: string | null, folderId: string) => `folder ${accountId ?? ''} ${folderId}`,
}

export const createSidebarFolds = () => {
  const chosen = shallowReactive(new Map<string, boolean>())
  const isOpen = (rowId: string): boolean => chosen.get(rowId) ?? rowId.startsWith(rowIds.account(''))
  const open = (rowId: string): void => void chosen.set(rowId, true)

  return {
    isOpen,
    open,
    toggle: (rowId: string): void => void chosen.set(rowId, !isOpen(rowId)),

    /** Opens all rows that hide the folder. */
    reveal(account: Account, folderId: string): void {
      const { top, more } = splitAccountFolders(account)
      const pathInMore = pathToFolder(more, folderId)
      const path = pathInMore ?? pathToFolder(top, folderId)
      if (!path) return
      open(rowIds.account(account.id))
      if (pathInMore) open(rowIds.more(account.id))
      for (const parent of path.slice(0, -1)) open(rowIds.folder(account.id, parent.id))
    },
  }
}

/** Whether the user's own folders are shown above "More". IMAP accounts always list them below it. */
export const customFoldersExpanded = ({ platform }: Account): boolean => {
  const provider = canonicalPlatform(platform)
  if (provider === 'gmail') return appPreferences.sidebarGmailFoldersExpanded
  return provider === 'outlook' && appPreferences.sidebarOutlookFoldersExpanded
}

export const splitAccountFolders = (account: Account) =>
  splitSidebarFolders(
    account,
    customFoldersExpanded(account),
    appPreferences.sidebarFolderOrder[account.id]?.[SIDEBAR_ROOT_SCOPE],
  )
