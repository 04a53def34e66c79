// Names the other folders of the open message.

import { computed } from 'vue'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { resolveActiveFolderId, resolveFolderId } from '#shared/mail/folder-tree.ts'
import { listFolderChips } from '../folder-chips.ts'
import { memberFolderIds } from '../list/line-rules.ts'
import type { createViewSwitch } from './view-switch.ts'
import type { WorkspaceContext } from './workspace-context.ts'

export const createFolderChips = ({
  store,
  findAccount,
  actions,
}: WorkspaceContext<typeof createViewSwitch>) => ({
  detailFolderChips: computed(() => {
    const email = store.detail
    if (!appPreferences.showFolderChips || !email) return []
    // Folder ids are resolved in the message's own account, which need not be the active one.
    const owner = findAccount(email.accountId) ?? store.activeAccount
    // An open message whose folders are missing or empty borrows those of its row in the list.
    // Without such a row they stay undefined.
    const folders = email.folders?.length
      ? email.folders
      : store.emails.find(({ id }) => id === email.id)?.folders
    const shownFolderId = resolveActiveFolderId(owner, store.activeFolderKey, store.activeFolderId)
    const draftsFolderId = resolveFolderId(owner, 'drafts')
    return listFolderChips(owner, memberFolderIds({ ...email, folders }, draftsFolderId), shownFolderId)
  }),

  onDetailOpenFolder(folderId: string): void {
    // An empty id is ignored. With no open message, the account is passed as null.
    if (folderId) actions.navigateToView(store.detail?.accountId ?? null, folderId)
  },
})
