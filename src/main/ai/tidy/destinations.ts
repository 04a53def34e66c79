// Finds the folders for tidied mail: the user's own, and new ones that they name.

import { canonicalPlatform } from '#shared/mail/account-ids.ts'
import { isGroupFolderId } from '#shared/mail/folder-ids.ts'
import { findFolderByKey, flattenAccountFolders } from '#shared/mail/folder-tree.ts'
import { folderKeyOf, folderKeyOfName, imapRoleOfName } from '#shared/mail/folders.ts'
import { cleanTidyFolderName, TIDY_MAX_NEW_FOLDERS, type TidyDestination } from '#shared/mail/tidy.ts'
import { listOf } from '#shared/outside-values.ts'
import { stringsIn } from '#shared/read-fields.ts'
import type { Account, AccountFolders, Folder } from '#shared/types/account.ts'

/** The beginning of the id of a folder that does not exist yet. No provider's ids begin like this. */
const TIDY_NEW_FOLDER_PREFIX = 'tidy-new:'

/** The greatest number of folders that the assistant can choose from. */
const TIDY_MAX_CATEGORIES = 60

export type PlannedDestinations = Readonly<{
  destinations: readonly TidyDestination[]
  rejectedNames: readonly string[]
}>

type Tree = AccountFolders | null | undefined

export const isNewFolderId = (id: string): boolean => id.startsWith(TIDY_NEW_FOLDER_PREFIX)

/** Lists the possible folders in the order of the tree. Mail in one of them counts as filed. */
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

/** Lists the folders that the user names first. The last ones are left out if there are too many. */
export const planDestinations = (
  account: Pick<Account, 'folders' | 'platform'>,
  candidates: readonly Folder[],
  names: readonly string[],
): PlannedDestinations => {
  const existing = flattenAccountFolders(account.folders)
  // Folders with the same name are shown with their paths: nobody could otherwise tell "Clients/2026" from
  // "Taxes/2026".
  const namesakes = Map.groupBy(candidates, ({ name }) => toComparable(name))
  const toDestination = (folder: Folder): TidyDestination => {
    const isAlone = namesakes.get(toComparable(folder.name))?.length === 1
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

/** Compares the IMAP path too: a server that is asked to create "INBOX/Trash" would return the existing trash. */
export const findFolderByName = (folders: readonly Folder[], wanted: string): Folder | undefined =>
  folders.find(({ id, name }) => isSameName(name, wanted) || isSameName(id, wanted))

/**
 * Returns the folder's path. Over IMAP that is its id, which also names parents that contain no mail and are not
 * listed.
 */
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

/** Over IMAP, Gmail has its own lists below this folder. They contain nearly all mail a second time. */
const isInternalFolder = ({ id }: Folder): boolean => /^\[(Gmail|Google Mail)\](\/|$)/i.test(id)

const isSystemFolder = (folder: Folder): boolean => folder.type === 'system' || folderKeyOf(folder) !== null

/**
 * Whether the name belongs to a system folder. An IMAP server may know its trash only by the name, so a new folder with
 * that name would become the trash.
 */
const isReservedName = (name: string, { platform }: Pick<Account, 'platform'>): boolean =>
  folderKeyOfName(name) !== null || (canonicalPlatform(platform) === 'imap' && imapRoleOfName(name) !== null)

/** Whether an IMAP server would create a folder inside another one for this name. */
const isPath = (name: string, account: Pick<Account, 'folders'>): boolean => {
  const delimiter = findFolderByKey(account, 'inbox')?.delimiter
  return delimiter !== undefined && name.includes(delimiter)
}

const isSameName = (one: string, other: string): boolean => toComparable(one) === toComparable(other)

const toComparable = (name: string): string => name.trim().normalize('NFC').toLowerCase()
