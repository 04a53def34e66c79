// Keeps timed unread counts when accounts are listed. Such a list brings counts too, but without a time, and could set
// a badge back to a number from before the user's change.

import { flattenAccountFolders } from '#shared/mail/folder-tree.ts'
import { FOLDER_MATCHERS } from '#shared/mail/folders.ts'
import type { Account, Folder } from '#shared/types/account.ts'
import type { FolderUnreadCorrections } from '../../sync/unread-corrections.ts'

/** Returns `next` itself when it changes no frozen count. */
export const _keepFrozenFolderUnread = (
  ledger: Pick<FolderUnreadCorrections, 'isUnreadFrozen'>,
  next: Account,
  previous: Account | undefined,
): Account => {
  const frozen = new Map(
    flattenAccountFolders(previous?.folders)
      .filter(({ id }) => ledger.isUnreadFrozen(next.id, id))
      .map(({ id, unreadCount }) => [id, unreadCount]),
  )
  const differs = ({ id, unreadCount }: Folder) => (frozen.get(id) ?? unreadCount) !== unreadCount
  if (!flattenAccountFolders(next.folders).some(differs)) return next

  const keep = (folder: Folder): Folder => ({
    ...folder,
    unreadCount: frozen.get(folder.id) ?? folder.unreadCount,
    ...(folder.children && { children: folder.children.map(keep) }),
  })
  const { primary = [], more = [] } = next.folders ?? {}
  const inbox = primary.find(FOLDER_MATCHERS.inbox)
  return {
    ...next,
    folders: { primary: primary.map(keep), more: more.map(keep) },
    unreadCount: (inbox && frozen.get(inbox.id)) ?? next.unreadCount,
  }
}
