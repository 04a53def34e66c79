// Folders that the server has refused because they do not belong to the account. They are not requested
// again until something lifts the block, which never expires by itself.

import { isAccountAgnosticFolderId } from '#shared/mail/folder-ids.ts'
import { textOf } from '#shared/outside-values.ts'

type Id = string | null | undefined

/** The server's code for each refused folder, by account and folder. */
const codes = new Map<string, Map<string, string>>()

/**
 * Pairs that a fresh folder tree has already unblocked once. If the server refuses such a folder again, it
 * stays blocked.
 */
const liftedOnce = new Set<string>()

/**
 * Only well-known names are case-insensitive. The ids of two folders may differ in nothing but letter case.
 */
const folderKey = (folderId: Id): string =>
  isAccountAgnosticFolderId(folderId) ? textOf(folderId).toLowerCase() : textOf(folderId)

/** Returns true when the pair was not refused before. */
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

/**
 * Gives a folder one more try when the server's new folder tree still contains it. Returns true when it was
 * blocked.
 */
export const liftForRefreshedTree = (accountId: Id, folderId: Id): boolean => {
  const pair = `${accountId}\0${folderKey(folderId)}`
  if (!isFolderIdRejected(accountId, folderId) || liftedOnce.has(pair)) return false
  liftedOnce.add(pair)
  clearFolderIdRejection(accountId, folderId)
  return true
}

/** Call this when the user's mailbox closes. */
export const _resetFolderIdGateState = (): void => {
  codes.clear()
  liftedOnce.clear()
}
