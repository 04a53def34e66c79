// Folders that the server refused because they are none of the account. No request asks for them again until something
// lifts the pair: time alone does not.

import { isAccountAgnosticFolderId } from '#shared/mail/folder-ids.ts'
import { textOf } from '#shared/outside-values.ts'

type Id = string | null | undefined

/** The server's code for each refused folder, by account and folder. */
const codes = new Map<string, Map<string, string>>()

/** Pairs that a fresh folder tree has freed once. A folder that the server refuses again then stays refused. */
const liftedOnce = new Set<string>()

/** Only well-known names mean the same in any letter case. The ids of two folders can differ in nothing else. */
const folderKey = (folderId: Id): string =>
  isAccountAgnosticFolderId(folderId) ? textOf(folderId).toLowerCase() : textOf(folderId)

/** True when the pair is newly refused. */
export const registerFolderIdRejection = (accountId: Id, folderId: Id, code: string): boolean => {
  if (!accountId || !folderId) return false
  const ofAccount = codes.getOrInsertComputed(accountId, () => new Map())
  const isNew = !ofAccount.has(folderKey(folderId))
  ofAccount.set(folderKey(folderId), code)
  return isNew
}

export const getFolderIdRejectionCode = (accountId: Id, folderId: Id): string | undefined =>
  codes.get(textOf(accountId))?.get(folderKey(folderId))

export const isFolderIdRejected = (accountId: Id, folderId: Id): boolean =>
  getFolderIdRejectionCode(accountId, folderId) !== undefined

export const clearFolderIdRejection = (accountId: Id, folderId: Id): void => {
  codes.get(textOf(accountId))?.delete(folderKey(folderId))
}

export const clearAccountFolderRejections = (accountId: Id): void => {
  codes.delete(textOf(accountId))
}

/** The server's new folder tree still shows the folder, so it gets one more try. True when it was refused. */
export const liftForRefreshedTree = (accountId: Id, folderId: Id): boolean => {
  const pair = `${accountId}\0${folderKey(folderId)}`
  if (!isFolderIdRejected(accountId, folderId) || liftedOnce.has(pair)) return false
  liftedOnce.add(pair)
  clearFolderIdRejection(accountId, folderId)
  return true
}

/** When the user's mailbox closes. */
export const _resetFolderIdGateState = (): void => {
  codes.clear()
  liftedOnce.clear()
}
