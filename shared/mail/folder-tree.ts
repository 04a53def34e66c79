import { listOf } from '#shared/outside-values.ts'
import type { Account, AccountFolders, Folder } from '#shared/types/account.ts'
import { FOLDER_MATCHERS, type FolderKey } from './folders.ts'

type Folders = readonly Folder[]

type WithFolders = Pick<Account, 'folders'>

const withDescendants = (folder: Folder): Folders => [
  folder,
  ...listOf(folder.children).flatMap(withDescendants),
]

/** Lists every folder of an account, each in front of its children. */
export const flattenAccountFolders = (tree: AccountFolders | null | undefined): Folders =>
  [...listOf(tree?.primary), ...listOf(tree?.more)].flatMap(withDescendants)

/** Returns false until the first list of folders has arrived. */
export const hasLoadedFolderTree = (account: WithFolders | null | undefined): boolean =>
  flattenAccountFolders(account?.folders).length > 0

/**
 * Finds the account's inbox, trash and so on. Only folders at the top level count: a nested one is the
 * user's own.
 */
export const findFolderByKey = (account: WithFolders | null | undefined, key: FolderKey): Folder | null =>
  [...listOf(account?.folders?.primary), ...listOf(account?.folders?.more)].find(FOLDER_MATCHERS[key]) ?? null

export const findFolderById = (
  account: WithFolders | null | undefined,
  folderId: string | null | undefined,
): Folder | null =>
  (folderId && flattenAccountFolders(account?.folders).find(({ id }) => id === folderId)) || null

export const resolveFolderId = (
  account: WithFolders | null | undefined,
  key: FolderKey | null | undefined,
): string | null => (key && findFolderByKey(account, key)?.id) || null

/** Returns the folder of a view, which names it by id or by key. */
export const resolveActiveFolderId = (
  account: WithFolders | null | undefined,
  key: FolderKey | null | undefined,
  folderId: string | null | undefined,
): string | null => folderId || resolveFolderId(account, key)

/** Returns the same list when the parent is nowhere in it. */
const addToParent = (folders: Folders, parentId: string, added: Folder): Folders => {
  const copies = folders.map(folder => {
    const children = listOf(folder.children)
    if (folder.id === parentId) return { ...folder, children: [...children, added] }
    const grown = addToParent(children, parentId, added)
    return grown === children ? folder : { ...folder, children: grown }
  })
  return copies.some((copy, index) => copy !== folders[index]) ? copies : folders
}

/** Returns a new tree, or null when the parent is not in it. */
export const insertFolderIntoTree = (
  tree: AccountFolders | null | undefined,
  parentId: string | null | undefined,
  folder: Folder,
  rootList: keyof AccountFolders = 'primary',
): AccountFolders | null => {
  const primary = listOf(tree?.primary)
  const more = listOf(tree?.more)
  if (!parentId) {
    return rootList === 'more'
      ? { primary, more: [...more, folder] }
      : { primary: [...primary, folder], more }
  }
  const grownPrimary = addToParent(primary, parentId, folder)
  if (grownPrimary !== primary) return { primary: grownPrimary, more }
  const grownMore = addToParent(more, parentId, folder)
  return grownMore === more ? null : { primary, more: grownMore }
}
