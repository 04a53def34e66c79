// Decides which folders accept the dragged mail.

import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { GMAIL_SYNTHETIC_ARCHIVE_ID, isGroupFolderId, isVirtualFolderId } from '#shared/mail/folder-ids.ts'
import type { FolderKey } from '#shared/mail/folders.ts'
import { canMoveMailTo } from '../shown-folders.ts'
import type { MailDragPayload } from './mail-drag.ts'

/** A row of the sidebar. Without an account it stands for the folders of all accounts. */
type FolderTarget = Readonly<{ accountId: string | null; folderId: string | null; key: FolderKey | null }>

const canDropOnFolder = (
  { accountId, sourceFolderId, emailIds }: MailDragPayload,
  target: FolderTarget,
): boolean => {
  const { folderId, key } = target
  if (emailIds.length === 0 || !folderId || target.accountId !== accountId) return false
  if (isVirtualFolderId(folderId) || isGroupFolderId(folderId, accountId)) return false
  // Mail that is dropped on Gmail's archive is archived, not moved.
  if (folderId === GMAIL_SYNTHETIC_ARCHIVE_ID) return sourceFolderId === 'INBOX'
  return folderId !== sourceFolderId && canMoveMailTo(providerKindFromAccountId(accountId), folderId, key)
}

/** The folder into which a drop on the row moves the mail. Null when the row refuses it. */
export const resolveDropFolderId = (
  drag: MailDragPayload | null,
  row: FolderTarget,
  /** For a row of all accounts: finds the folder of the drag's account. */
  resolveAggregate: (accountId: string) => string | null,
): string | null => {
  if (!drag) return null
  const { accountId } = drag
  const target = row.accountId ? row : { ...row, accountId, folderId: resolveAggregate(accountId) }
  return canDropOnFolder(drag, target) ? target.folderId : null
}
