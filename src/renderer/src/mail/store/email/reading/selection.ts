// Knows the selected message, and the one that was selected when the user left a folder.

import { computed } from 'vue'
import type { FolderKey } from '#shared/mail/folders.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { EmailContext } from '../context.ts'

type View = readonly [accountId: string | null, folderKey: FolderKey | null, folderId: string | null]

type Memory = {
  /** The selected row while no list holds it: the window has moved on, or a link has led to it. */
  markedRow: EmailRow | null
  lastSelectedByFolder: ReadonlyMap<string, string>
}

export const selection = ({ state, user, findEmailRow }: EmailContext) => {
  const memory = user.state<Memory>(() => ({ markedRow: null, lastSelectedByFolder: new Map() }))

  const markSelectedById = (emailId: string, threadId: string | null): void => {
    state.selectedEmailId = emailId
    state.selectedThreadId = threadId
    memory.markedRow = null
  }

  const markSelected = (email: EmailRow): void => {
    markSelectedById(email.id, email.threadId ?? null)
    memory.markedRow = email
  }

  const consumePendingRestore = (): void => {
    state.pendingRestoreEmailId = null
  }

  return {
    selection: computed((): EmailRow | null => {
      const emailId = state.selectedEmailId
      if (!emailId) return null
      const unlisted = [state.detail, ...(state.thread ?? []), memory.markedRow]
      return findEmailRow(emailId) ?? unlisted.find(row => row?.id === emailId) ?? null
    }),
    markSelected,
    markSelectedById,
    consumePendingRestore,

    clearSelection(): void {
      state.selectedEmailId = null
      state.selectedThreadId = null
      state.detail = null
      state.thread = null
      // An open that still runs is stale from here on, and would never end its loading.
      state.detailLoading = false
      state.detailError = null
      memory.markedRow = null
    },

    /** Remembers the view's selection, or forgets it when there is no e-mail. */
    rememberSelection(...[accountId, folderKey, folderId, emailId]: [...View, emailId: string | null]): void {
      const remembered = new Map(memory.lastSelectedByFolder)
      const key = memoryKeyOf([accountId, folderKey, folderId])
      if (emailId) remembered.set(key, emailId)
      else remembered.delete(key)
      memory.lastSelectedByFolder = remembered
    },
    recallSelection: (...view: View): string | null =>
      memory.lastSelectedByFolder.get(memoryKeyOf(view)) ?? null,
  }
}

const memoryKeyOf = (view: View): string => view.join('\0')
