// Describes the viewed list to the main process: which folders it shows, and through which filters.

import type { FolderKey } from '#shared/mail/folders.ts'
import type { AccountFolder, ListFilters } from '#shared/types/mail-lists.ts'
import type { EmailContext } from '../context.ts'

/** One folder of one account, or one kind of folder of all accounts. */
export type ListView = AccountFolder | Readonly<{ folderKey: FolderKey }>

export const LIST_PAGE_SIZE = 50

/**
 * The folders that the list shows. Null where the cache has no such list: in Scheduled and Snoozed, for an unknown
 * account or folder, and signed out.
 */
export const readListView = (store: EmailContext): ListView | null => {
  const { state, roster, activeAccount, isScheduledView, isSnoozedView } = store
  if (isScheduledView.value || isSnoozedView.value) return null
  // A sign-out resets the view. Screens then load the new view while the mailbox is still closing and would answer.
  if (!roster.accountsInitialized && roster.accounts.length === 0) return null
  if (state.activeAccountId === null) return state.activeFolderKey && { folderKey: state.activeFolderKey }
  const folderId = activeAccount.value && store.activeFolderIdFor(activeAccount.value)
  return folderId ? { accountId: state.activeAccountId, folderId } : null
}

export const readListFilters = ({ state, category, listSearchParam }: EmailContext): ListFilters => {
  const { activeFilter, filterFlagged } = state
  const searchTerm = listSearchParam()
  return {
    filterUnread: activeFilter === 'unread',
    filterFlagged,
    ...(activeFilter === 'with-attachments' && { filterAttachments: true }),
    ...(activeFilter === 'without-attachments' && { filterAttachments: false }),
    ...(searchTerm && { searchTerm }),
    category: category.value,
    stickyEmailIds: [...state.unreadStickyEmailIds],
    stickyThreadIds: [...state.unreadStickyThreadIds],
  }
}

/**
 * Call it before a wait. The returned function tells afterwards whether the same list is shown and has not been
 * cleared.
 */
export const fenceList = (store: EmailContext): (() => boolean) => {
  const snapshot = store.selectorSnapshot()
  const generation = store.generations.listLoad
  return () => store.selectorMatches(snapshot) && store.generations.listLoad === generation
}
