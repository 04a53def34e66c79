// Handles the row in which the user names a new folder. There is only one at a time.

import { shallowRef } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { Account } from '#shared/types/account.ts'
import { folderCreateFailText, trackFolderCreation, validateNewFolderName } from '../folder-name.ts'
import type { SidebarEntry } from './sidebar-entries.ts'
import { customFoldersExpanded, rowIds, type SidebarFolds } from './sidebar-folds.ts'

export type CreateFolder = (
  folder: Readonly<{ accountId: string; folderName: string; parentFolderId: string | null }>,
) => Promise<unknown>

/**
 * A draft is replaced as a whole and not changed in place, because it sits in a shallowRef that
 * notices a new object but not a changed field.
 */
export type FolderDraft = Readonly<{
  /** Tells this draft from an earlier one. */
  draftId: number
  accountId: string
  provider: string
  parentFolderId: string | null
  /** Counted from 1 at the account's root. */
  level: number
  renderDepth: number
  name: string
  /**
   * True while the request runs. submitDraft returns at once in that state, so pressing Enter
   * twice does not create two folders.
   */
  pending: boolean
  error: string | null
}>

export const useFolderDraft = (folds: SidebarFolds) => {
  const user = useUserScope()
  const draft = shallowRef<FolderDraft | null>(null)
  // Grows with each opened row and is not reset when a row closes, so a late answer cannot mistake
  // a newer row for its own.
  let lastDraftId = 0

  const change = (fields: Partial<FolderDraft>): void => {
    // With no open draft nothing is written, so a late change cannot bring a closed row back.
    draft.value &&= { ...draft.value, ...fields }
  }
  const closeDraft = (): void => {
    draft.value = null
  }

  /** Creates the folder. It appears with the next update of the accounts, before or after the answer. */
  const create = async (submitted: FolderDraft, folderName: string, createFolder: CreateFolder) => {
    const { draftId, accountId, parentFolderId, level: depth, provider } = submitted
    const tellFailure = user.prepareFailure()
    // Compares ids because change() puts a new object in place of the submitted one.
    const isStillOpen = () => draft.value?.draftId === draftId
    change({ pending: true, error: null })
    try {
      await trackFolderCreation({ depth, provider }, () =>
        createFolder({ accountId, folderName, parentFolderId }),
      )
      // The user may have closed this row or opened another during the request. Then the draft
      // that is open now stays as it is.
      if (isStillOpen()) closeDraft()
    } catch (error) {
      const text = folderCreateFailText(error)
      // The error goes into the row if it is still there, with the typed name kept for another
      // try. Otherwise it is reported outside the row.
      if (isStillOpen()) change({ pending: false, error: text })
      else tellFailure('mail.sidebar.folderCreateFailed', text)
    }
  }

  return {
    draft,
    closeDraft,
    renameDraft: (name: string): void => change({ name }),

    /** Opens the row below a parent, or at the account's root. */
    openFolderDraft(account: Account, parent: Pick<SidebarEntry, 'folderId' | 'depth'> | null): void {
      // Everything above the new row has to be unfolded, or the row would be created where nobody
      // sees it.
      folds.open(rowIds.account(account.id))
      if (parent) {
        folds.reveal(account, parent.folderId)
        folds.open(rowIds.folder(account.id, parent.folderId))
      } else if (!customFoldersExpanded(account)) folds.open(rowIds.more(account.id))

      // A parent at depth 1 gives a row at renderDepth 2, which is level 3. At the root the values
      // are 0 and 1.
      const renderDepth = parent ? parent.depth + 1 : 0
      draft.value = {
        draftId: ++lastDraftId,
        accountId: account.id,
        provider: account.platform || 'unknown',
        parentFolderId: parent?.folderId ?? null,
        level: renderDepth + 1,
        renderDepth,
        name: '',
        pending: false,
        error: null,
      }
    },

    async submitDraft(createFolder: CreateFolder): Promise<void> {
      if (!draft.value || draft.value.pending) return
      const checked = validateNewFolderName(draft.value.name)
      // The row closes on a cancel and stays open on an error. The checked name is what gets sent,
      // while the draft keeps the text as typed.
      if (checked.kind === 'cancel') closeDraft()
      else if (checked.kind === 'error') change({ error: i18n.global.t(checked.errorKey) })
      else await create(draft.value, checked.name, createFolder)
    },
  }
}
