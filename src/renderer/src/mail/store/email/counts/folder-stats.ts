// Counts the numbers above the list: unread and flagged mail of the viewed folder.

import { computed } from 'vue'
import { isGroupFolderId } from '#shared/mail/folder-ids.ts'
import { findFolderByKey } from '#shared/mail/folder-tree.ts'
import { inboxUnreadForAccount } from '../../../account-rules.ts'
import type { EmailContext } from '../context.ts'

export const folderStats = (store: EmailContext) => {
  const { state, user, roster, mail, activeAccount } = store

  const viewedFolder = (): string =>
    [state.activeAccountId, state.activeFolderKey, state.activeFolderId].join('\0')

  /** False for a group mailbox too: it has no read state, so all its messages would count. */
  const showsUnread = (): boolean =>
    state.activeFolderKey !== 'sent' &&
    state.activeFolderKey !== 'drafts' &&
    !isGroupFolderId(state.activeFolderId, state.activeAccountId)

  /** The inbox's unread number, as the sidebar shows it. Null outside an inbox, and while nothing is known of it. */
  const localInboxUnread = (): number | null => {
    if (state.activeFolderKey !== 'inbox') return null
    const { activeAccountId, inboxUnreadByAccount } = state
    if (activeAccountId)
      return (
        inboxUnreadByAccount.get(activeAccountId) ??
        findFolderByKey(activeAccount.value, 'inbox')?.unreadCount ??
        null
      )
    if (roster.accounts.length === 0) return null
    return roster.accounts.reduce(
      (sum, account) => sum + inboxUnreadForAccount(account, inboxUnreadByAccount),
      0,
    )
  }

  const showLocalInboxUnread = (): void => {
    if (state.activeFolderKey === 'inbox') state.folderUnread = localInboxUnread()
  }

  const refreshFolderStats = async (): Promise<void> => {
    if (store.isScheduledView.value || store.isSnoozedView.value) return
    const isLatest = user.fenceLatest('folderStats')
    const folder = viewedFolder()
    const account = activeAccount.value
    const folderId = (account && store.activeFolderIdFor(account)) ?? state.activeFolderKey
    if (!folderId || !showsUnread()) state.folderUnread = null
    if (!folderId) {
      state.folderFlagged = 0
      return
    }
    showLocalInboxUnread()

    const stats = await mail.folderStats({ accountId: account?.id, folderId }).catch(() => null)
    if (!isLatest() || viewedFolder() !== folder) return
    state.folderFlagged = stats?.flagged ?? 0
    if (showsUnread()) state.folderUnread = localInboxUnread() ?? stats?.unread ?? 0
  }

  return {
    /** The number of rows of the viewed list, inside its window or not. */
    totalCount: computed(() => Math.max(state.windowTotal, state.emails.length)),
    refreshFolderStats,
    showLocalInboxUnread,
  }
}
