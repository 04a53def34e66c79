// Lets the user drop mail on folders.

import { ref } from 'vue'
import { resolveFolderId } from '#shared/mail/folder-tree.ts'
import { resolveDropFolderId } from '../drag/drop-rules.ts'
import { type MailDragPayload, useMailDrag } from '../drag/mail-drag.ts'
import { useAccountsStore } from '../store/accounts.ts'
import type { FolderRow } from './sidebar-rows.ts'

export type EmailDrop = Readonly<{ drag: MailDragPayload; targetFolderId: string }>

export const useMailDrop = (onEmailDrop: (drop: EmailDrop) => void) => {
  const mail = useMailDrag()
  const roster = useAccountsStore()
  const dropRowId = ref<string | null>(null)

  // Null means that the dragged mail cannot go to this row. The last argument looks up, for a
  // given account, the folder that has the row's key, since a row of all accounts has no account
  // of its own.
  const _emailDropFolderId = ({ account, entry }: FolderRow): string | null =>
    resolveDropFolderId(
      mail.mailDrag,
      { accountId: account?.id ?? null, folderId: entry.folderId, key: entry.key },
      accountId =>
        resolveFolderId(
          roster.accounts.find(({ id }) => id === accountId),
          entry.key,
        ),
    )

  return {
    isMailDragged: () => mail.mailDrag !== null,
    // Checks the drag as well, because onMailDrop leaves dropRowId set and the mark must go when
    // the drag is over.
    isMailDropTarget: (row: FolderRow): boolean => mail.mailDrag !== null && dropRowId.value === row.id,

    leaveMailRows(): void {
      dropRowId.value = null
    },

    onMailDragOver(row: FolderRow, event: DragEvent): void {
      const isTarget = _emailDropFolderId(row) !== null
      // Without this the browser would not allow a drop on the row.
      if (isTarget) event.preventDefault()
      dropRowId.value = isTarget ? row.id : null
    },

    onMailDrop(row: FolderRow, event: DragEvent): void {
      const drag = mail.mailDrag
      // Worked out again from the row that received the drop, so the result does not depend on the
      // last dragover.
      const targetFolderId = _emailDropFolderId(row)
      if (!drag || !targetFolderId) return
      event.preventDefault()
      onEmailDrop({ drag, targetFolderId })
    },
  }
}
