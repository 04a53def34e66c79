// Where tidied mail may go: into the folders that the user has made, and into new ones that they name.

import { canonicalPlatform } from '#shared/mail/account-ids.ts'
import { isGroupFolderId } from '#shared/mail/folder-ids.ts'
import { findFolderByKey, flattenAccountFolders } from '#shared/mail/folder-tree.ts'
import { folderKeyOf, folderKeyOfName, imapRoleOfName } from '#shared/mail/folders.ts'
import { cleanTidyFolderName, TIDY_MAX_NEW_FOLDERS, type TidyDestination } from '#shared/mail/tidy.ts'
import { listOf } from '#shared/outside-values.ts'
import { stringsIn } from '#shared/read-fields.ts'
import type { Account, AccountFolders, Folder } from '#shared/types/account.ts'

/** Stands in front of the number of a folder that does not exist yet. No provider's id begins so. */
const TIDY_NEW_FOLDER_PREFIX = 'tidy-new:'

/** The assistant chooses among so many at most. */
const TIDY_MAX_CATEGORIES = 60

export type PlannedDestinations = Readonly<{
  destinations: readonly TidyDestination[]
  rejectedNames: readonly string[]
}>

type Tree = AccountFolders | null | undefined

export const isNewFolderId = (id: string): boolean => id.startsWith(TIDY_NEW_FOLDER_PREFIX)

/** In the order of the tree. Mail that lies in one of them is filed already. */
export const allTidyDestinations = (tree: Tree, sourceFolderId: string): readonly Folder[] => {
  const byId = new Map<string, Folder>()
  for (const folder of [...listOf(tree?.primary), ...listOf(tree?.more)].flatMap(withOwnFoldersBelow))
    if (takesTidiedMail(folder, sourceFolderId) && !byId.has(folder.id)) byId.set(folder.id, folder)
  return [...byId.values()]
}

export const normalizeFolderNames = (typed: unknown): readonly string[] => {
  const names: string[] = []
  for (const name of stringsIn(typed).map(cleanTidyFolderName))
    if (name && !names.some(earlier => isSameName(earlier, name))) names.push(name)
  return names.slice(0, TIDY_MAX_NEW_FOLDERS)
}

/** The folders that the user names come first: so many as the assistant can choose among, the last are left out. */
export const planDestinations = (
  account: Pick<Account, 'folders' | 'platform'>,
  candidates: readonly Folder[],
  names: readonly string[],
): PlannedDestinations => {
  const existing = flattenAccountFolders(account.folders)
  // The user and the assistant could not tell "Clients/2026" from "Taxes/2026" by the last name alone.
  const namesakes = Map.groupBy(candidates, ({ name }) => comparable(name))
  const toDestination = (folder: Folder): TidyDestination => {
    const isAlone = namesakes.get(comparable(folder.name))?.length === 1
    return { id: folder.id, name: isAlone ? folder.name.trim() : pathNameOf(folder, account) }
  }
  const named: TidyDestination[] = []
  const rejectedNames: string[] = []
  for (const [index, name] of names.entries()) {
    const candidate = findFolderByName(candidates, name)
    if (candidate) named.push(toDestination(candidate))
    else if (findFolderByName(existing, name) || isReservedName(name, account) || isPath(name, account))
      rejectedNames.push(name)
    else named.push({ id: `${TIDY_NEW_FOLDER_PREFIX}${index}`, name, isNew: true })
  }
  const others = candidates.filter(({ id }) => named.every(destination => destination.id !== id))
  return {
    destinations: [...named, ...others.map(toDestination)].slice(0, TIDY_MAX_CATEGORIES),
    rejectedNames,
  }
}

/** Also by its IMAP path: a server that is asked to create "INBOX/Trash" would answer with the trash that it has. */
export const findFolderByName = (folders: readonly Folder[], wanted: string): Folder | undefined =>
  folders.find(({ id, name }) => isSameName(name, wanted) || isSameName(id, wanted))

/** An IMAP folder's id is its path, and tells also a parent that holds no mail and is not listed. */
const pathNameOf = (folder: Folder, account: Pick<Account, 'folders' | 'platform'>): string => {
  if (canonicalPlatform(account.platform) === 'imap') return folder.id
  const parent = flattenAccountFolders(account.folders).find(({ children }) =>
    listOf(children).some(({ id }) => id === folder.id),
  )
  return parent ? `${pathNameOf(parent, account)}/${folder.name.trim()}` : folder.name.trim()
}

const withOwnFoldersBelow = (folder: Folder): readonly Folder[] =>
  isInternalFolder(folder) ? [] : [folder, ...listOf(folder.children).flatMap(withOwnFoldersBelow)]

const takesTidiedMail = (folder: Folder, sourceFolderId: string): boolean =>
  !isSystemFolder(folder) &&
  !isGroupFolderId(folder.id) &&
  folder.id !== sourceFolderId &&
  folder.name.trim() !== ''

/** Over IMAP, Gmail keeps its own lists below this folder. They hold nearly all mail a second time. */
const isInternalFolder = ({ id }: Folder): boolean => /^\[(Gmail|Google Mail)\](\/|$)/i.test(id)

const isSystemFolder = (folder: Folder): boolean => folder.type === 'system' || folderKeyOf(folder) !== null

/** An IMAP server's trash may be known by its name alone: a new folder with such a name would become the trash. */
const isReservedName = (name: string, { platform }: Pick<Account, 'platform'>): boolean =>
  folderKeyOfName(name) !== null || (canonicalPlatform(platform) === 'imap' && imapRoleOfName(name) !== null)

/** An IMAP server would make a folder inside another one. */
const isPath = (name: string, account: Pick<Account, 'folders'>): boolean => {
  const delimiter = findFolderByKey(account, 'inbox')?.delimiter
  return delimiter !== undefined && name.includes(delimiter)
}

const isSameName = (one: string, other: string): boolean => comparable(one) === comparable(other)

const comparable = (name: string): string => name.trim().normalize('NFC').toLowerCase()
