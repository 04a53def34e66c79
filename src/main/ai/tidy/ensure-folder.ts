import { findFolderById, flattenAccountFolders } from '#shared/mail/folder-tree.ts'
import type { TidyDestination } from '#shared/mail/tidy.ts'
import { listOf } from '#shared/outside-values.ts'
import { allTidyDestinations, findFolderByName } from './destinations.ts'
import type { StoredTidyPlan, TidyMoving } from './stored-plan.ts'

/** Thrown when the folder with this name accepts no tidied mail. */
export class ReservedFolderNameError extends Error {
  constructor(folderId: string) {
    super(`The name belongs to folder_id:${folderId}`)
    this.name = 'ReservedFolderNameError'
  }
}

/** Creates a folder that is new in the plan, unless one with this name exists by now. */
export const ensureFolder = async (
  { getAccount, canCreateFolder, createFolder, assertKept, log }: TidyMoving,
  stored: StoredTidyPlan,
  { id: placeholderId, name }: TidyDestination,
): Promise<Readonly<{ id: string; isCreated: boolean }>> => {
  const { created } = stored
  const known = created.get(placeholderId)
  if (known) return { id: known.id, isCreated: false }

  assertKept(stored)
  const { accountId, sourceFolderId } = stored.plan
  const account = getAccount(accountId)
  if (!account) throw new Error(`Unknown account ${accountId}`)
  // An older account list from the server may lack a folder that was just created.
  const missing = [...created.values()].filter(folder => !findFolderById(account, folder.id))
  const tree = { ...account.folders, more: [...listOf(account.folders?.more), ...missing] }
  const namesake = findFolderByName(flattenAccountFolders(tree), name)
  if (namesake) {
    const isDestination = allTidyDestinations(tree, sourceFolderId).some(({ id }) => id === namesake.id)
    if (!isDestination) throw new ReservedFolderNameError(namesake.id)
    created.set(placeholderId, namesake)
    return { id: namesake.id, isCreated: false }
  }

  if (!canCreateFolder(account)) throw new Error('create_folder_unsupported')
  const folder = await createFolder({ accountId, folderName: name })
  log.info('created folder', { accountId, folderId: folder.id })
  created.set(placeholderId, folder)
  return { id: folder.id, isCreated: true }
}
