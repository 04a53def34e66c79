// Tells what the folder that the user looks at means for a read of a conversation.

import { findFolderById, findFolderByKey, flattenAccountFolders } from '#shared/mail/folder-tree.ts'
import { FOLDER_KEYS, folderKeyOf } from '#shared/mail/folders.ts'
import type { Folder } from '#shared/types/account.ts'
import type { FolderContext } from '#shared/types/reading.ts'
import type { MailboxContext } from '../mailbox-context.ts'

type Registry = Pick<MailboxContext, 'accounts'>
type Name = string | null | undefined

/** Returns the options of the database's reads of a conversation. */
export const resolveThreadView = (
  mailbox: Registry,
  accountId: string,
  { folderId, folderWellKnownName }: FolderContext,
) => ({
  ..._trashSpamViewFlags(mailbox, accountId, folderId, folderWellKnownName),
  viewFolderId: _resolveViewFolderId(mailbox, accountId, folderId, folderWellKnownName),
})

/**
 * Finds the id of the folder; `folderId` may also be a folder key. Queued deletions name the real id, so only that one
 * hides them.
 */
export const _resolveViewFolderId = (
  { accounts }: Registry,
  accountId: string,
  folderId?: Name,
  wellKnownName?: Name,
): string | null => {
  const account = accounts.get(accountId)
  const key = FOLDER_KEYS.find(key => key === (folderId || wellKnownName)?.toLowerCase())
  const hasName = (folder: Folder) => folder.wellKnownName?.toLowerCase() === wellKnownName?.toLowerCase()
  const folder =
    findFolderById(account, folderId) ??
    (key ? findFolderByKey(account, key) : null) ??
    (wellKnownName ? flattenAccountFolders(account?.folders).find(hasName) : null)
  return folder?.id ?? null
}

/** Whether members in the trash and in spam are shown: only from one of these folders. */
export const _trashSpamViewFlags = (
  mailbox: Registry,
  accountId: string,
  folderId?: Name,
  wellKnownName?: Name,
): Readonly<{ includeTrash: boolean; includeSpam: boolean }> => {
  const isIncluded = _isTrashOrSpamFolder(mailbox, accountId, folderId, wellKnownName)
  return { includeTrash: isIncluded, includeSpam: isIncluded }
}

export const _isTrashOrSpamFolder = (
  { accounts }: Registry,
  accountId: string,
  folderId?: Name,
  wellKnownName?: Name,
): boolean =>
  [
    { id: folderId ?? '', wellKnownName: wellKnownName ?? null },
    findFolderById(accounts.get(accountId), folderId),
  ]
    .map(folderKeyOf)
    .some(key => key === 'trash' || key === 'spam')
