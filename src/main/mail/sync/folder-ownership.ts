// Tells whose folder an id names. While the user switches accounts, a request can pair one account with another's
// folder.

import { isAccountAgnosticFolderId } from '#shared/mail/folder-ids.ts'
import { flattenAccountFolders, hasLoadedFolderTree } from '#shared/mail/folder-tree.ts'
import { textOf } from '#shared/outside-values.ts'
import type { Account } from '#shared/types/account.ts'

type FolderId = string | null | undefined

/** Whether the account has this folder. Every account owns the ids that stand for a kind of folder, such as "inbox". */
export const accountOwnsFolderId = (
  account: Pick<Account, 'folders'> | null | undefined,
  folderId: FolderId,
): boolean =>
  isAccountAgnosticFolderId(folderId) ||
  flattenAccountFolders(account?.folders).some(
    ({ id, wellKnownName }) =>
      equalsIgnoringCase(id, folderId) || equalsIgnoringCase(wellKnownName, folderId),
  )

/**
 * The other account that a folder id belongs to, or null. An account of the same provider is never named: it can use
 * the same id for a folder of its own, and the asking account's tree may just be out of date.
 */
export const findFolderOwnerAccountId = (
  accounts: readonly Pick<Account, 'id' | 'platform' | 'folders'>[],
  accountId: string,
  folderId: FolderId,
): string | null => {
  const asking = accounts.find(({ id }) => id === accountId)
  if (!asking || !hasLoadedFolderTree(asking) || accountOwnsFolderId(asking, folderId)) return null
  const owner = accounts.find(
    other => !equalsIgnoringCase(other.platform, asking.platform) && accountOwnsFolderId(other, folderId),
  )
  return owner?.id ?? null
}

const equalsIgnoringCase = (one: unknown, other: unknown): boolean =>
  textOf(one).toLowerCase() === textOf(other).toLowerCase()
