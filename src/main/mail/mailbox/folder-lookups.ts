// Finds an account's special folders in the registry. They stand at the top level; a nested folder is the user's own.

import { isOutlookAccountId } from '#shared/mail/account-ids.ts'
import { findFolderByKey } from '#shared/mail/folder-tree.ts'
import type { FolderKey } from '#shared/mail/folders.ts'
import type { Folder } from '#shared/types/account.ts'
import type { AccountFolder } from '#shared/types/mail-lists.ts'
import type { MailboxContext } from './mailbox-context.ts'

/** Returns null while the account's folders are unknown. */
export const findFolderIdByKey = (
  mailbox: MailboxContext,
  accountId: string,
  key: FolderKey,
): string | null => findFolderByKey(mailbox.accounts.get(accountId), key)?.id ?? null

/**
 * Lists the folders behind an all-accounts list. Accounts that need attention take part, so their cached mail stays
 * visible.
 */
export const _aggregatePairs = (mailbox: MailboxContext, key: FolderKey): readonly AccountFolder[] =>
  [...mailbox.accounts.keys()].flatMap(accountId => {
    const folderId = findFolderIdByKey(mailbox, accountId, key)
    return folderId ? { accountId, folderId } : []
  })

export const _resolveWellKnownFolderId = (
  mailbox: MailboxContext,
  accountId: string,
  key: FolderKey,
  fallbackId: string,
): string => findFolderIdByKey(mailbox, accountId, key) ?? fallbackId

export const _resolveInboxFolderId = (mailbox: MailboxContext, accountId: string): string =>
  _resolveWellKnownFolderId(mailbox, accountId, 'inbox', 'INBOX')

export const _resolveDraftsFolderId = (mailbox: MailboxContext, accountId: string): string =>
  _resolveWellKnownFolderId(mailbox, accountId, 'drafts', 'DRAFT')

/** Whether the folder's badge is counted in the cache. Such a count takes no unread correction. */
export const isCountedFromCache = (mailbox: MailboxContext, accountId: string, folderId: string): boolean =>
  folderId === _resolveInboxFolderId(mailbox, accountId) ||
  folderId === _resolveDraftsFolderId(mailbox, accountId)

export const _resolveSentItemsFolderId = (mailbox: MailboxContext, accountId: string): string =>
  _resolveWellKnownFolderId(mailbox, accountId, 'sent', 'SENT')

export const _resolveOutboxFolderId = (mailbox: MailboxContext, accountId: string): string | null =>
  _findFolderIdByWellKnownName(mailbox, accountId, 'outbox')

/**
 * Whether this is an Outbox, which only Outlook has. It is never synced: it shows the account's sends that are on their
 * way.
 */
export const _isOutboxFolder = (
  mailbox: MailboxContext,
  accountId: string,
  folderId: string | null | undefined,
): boolean =>
  Boolean(folderId) &&
  isOutlookAccountId(accountId) &&
  _resolveOutboxFolderId(mailbox, accountId) === folderId

export const _findFolderIdByWellKnownName = (
  mailbox: MailboxContext,
  accountId: string,
  lowerCaseName: string,
): string | null =>
  listTopLevelFolders(mailbox, accountId).find(
    folder => folder.wellKnownName?.toLowerCase() === lowerCaseName,
  )?.id ?? null

/** Returns the name in lower case. */
export const _wellKnownNameForFolderId = (
  mailbox: MailboxContext,
  accountId: string,
  folderId: string | null | undefined,
): string | null =>
  listTopLevelFolders(mailbox, accountId)
    .find(({ id }) => id === folderId)
    ?.wellKnownName?.toLowerCase() || null

export const listTopLevelFolders = ({ accounts }: MailboxContext, accountId: string): readonly Folder[] => {
  const { primary = [], more = [] } = accounts.get(accountId)?.folders ?? {}
  return [...primary, ...more]
}
