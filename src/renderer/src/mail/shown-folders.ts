// Arranges an account's folders as the user expects them. Gmail and IMAP servers list subfolders beside their
// parents, and an IMAP server's order is that of its disk: the inbox may come last.

import { canonicalPlatform } from '#shared/mail/account-ids.ts'
import { GMAIL_SYNTHETIC_ARCHIVE_ID, isGmailMarkLabel } from '#shared/mail/folder-ids.ts'
import { flattenAccountFolders } from '#shared/mail/folder-tree.ts'
import { FOLDER_KEYS, type FolderKey, folderKeyOf } from '#shared/mail/folders.ts'
import { listOf } from '#shared/outside-values.ts'
import type { Account, AccountFolders, Folder } from '#shared/types/account.ts'
import { withNestedGmailLabels } from './folder-view.ts'

/** Gmail labels that mail cannot be moved into. For the archive a move would remove the user's labels. */
const NOT_MOVED_INTO = ['SENT', 'DRAFT', 'CHAT', GMAIL_SYNTHETIC_ARCHIVE_ID]

const byName = new Intl.Collator(undefined, { numeric: true })

export const arrangeFolders = (account: Account): Account =>
  account.folders && canonicalPlatform(account.platform) === 'imap'
    ? { ...account, folders: arrangeImapFolders(account.folders) }
    : withNestedGmailLabels(account)

/**
 * Whether mail can be moved into the folder. Some of Gmail's labels list mail without being a place for it, and mail
 * in Outlook's outbox would be sent.
 */
export const canMoveMailTo = (platform: string, folderId: string, key: FolderKey | null): boolean => {
  const provider = canonicalPlatform(platform)
  if (provider === 'outlook') return key !== 'outbox'
  return provider !== 'gmail' || !(isGmailMarkLabel(folderId) || NOT_MOVED_INTO.includes(folderId))
}

/** The folders of an account that a move picker offers. */
export const listMoveTargets = (account: Account): readonly Folder[] => {
  const tree = arrangeFolders(account).folders
  const folders = [...listOf(tree?.primary), ...listOf(tree?.more)]
  return folders.filter(folder => canMoveMailTo(account.platform, folder.id, folderKeyOf(folder)))
}

/** Nests the folders below their parents. Those with a role stay at the top level, wherever the server has them. */
const arrangeImapFolders = (tree: AccountFolders): AccountFolders => {
  const knownIds = new Set(flattenAccountFolders(tree).map(({ id }) => id))
  const own = listOf(tree.more).map(folder => placeBelowListed(folder, knownIds))
  const ownByParent = Map.groupBy(own, ({ parentId }) => parentId || null)
  const nest = (folders: readonly Folder[]): Folder[] =>
    folders
      .map(folder => ({
        ...folder,
        children: nest([...listOf(folder.children), ...listOf(ownByParent.get(folder.id))]),
      }))
      .sort((one, other) => byName.compare(one.name, other.name))

  return {
    primary: nest(listOf(tree.primary)).sort((one, other) => rankOf(one) - rankOf(other)),
    more: nest(listOf(ownByParent.get(null))),
  }
}

/**
 * Places a folder below its nearest listed parent: servers do not list parents that hold no mail. The rest of the
 * path becomes part of its name, to tell "Taxes/2026" from "Clients/2026".
 */
const placeBelowListed = (folder: Folder, listedIds: ReadonlySet<string>): Folder => {
  const { id, parentId, delimiter = '/' } = folder
  if (!parentId || listedIds.has(parentId)) return folder
  let end = parentId.lastIndexOf(delimiter)
  while (end > 0 && !listedIds.has(id.slice(0, end))) end = id.lastIndexOf(delimiter, end - 1)
  return end > 0
    ? { ...folder, parentId: id.slice(0, end), name: id.slice(end + delimiter.length) }
    : { ...folder, parentId: null, name: id }
}

const rankOf = (folder: Folder): number => {
  const key = folderKeyOf(folder)
  return key ? FOLDER_KEYS.indexOf(key) : FOLDER_KEYS.length
}
