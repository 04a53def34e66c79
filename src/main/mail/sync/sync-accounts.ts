// Tells what the sync engine knows of an account and its folders.

import { clearMessageGone } from '#main/mail-api/gates/message-gone-gate.ts'
import { canonicalPlatform, providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import type { AccountSnapshot, AccountSyncProgress, SyncContext } from './sync-types.ts'

const DAY_MS = 86_400_000

export const toFolderKey = (accountId: string, folderId: string): string => `${accountId}|${folderId}`

/** Undefined until the first bootstrap of any of the account's folders. */
export const findProgress = (sync: SyncContext, accountId: string): AccountSyncProgress | undefined =>
  sync.state.initialSync.accounts[accountId]

export const findAccount = (sync: SyncContext, accountId: string): AccountSnapshot | undefined =>
  sync.mailboxAccounts.find(({ id }) => id === accountId)

/** Returns the account of the server's list. Until that has come, the stored progress stands for the account. */
export const _resolveAccount = (
  sync: SyncContext,
  accountId: string,
  progress: AccountSyncProgress | undefined,
): AccountSnapshot | null =>
  findAccount(sync, accountId) ??
  (progress ? { id: accountId, email: progress.email, platform: progress.platform } : null)

export const _isImapAccount = (accountId: string, progress?: AccountSyncProgress): boolean =>
  canonicalPlatform(progress?.platform) === 'imap' || providerKindFromAccountId(accountId) === 'imap'

/**
 * Reads the cursor of an IMAP folder. Users name such folders, and one that is called "constructor" has no cursor
 * before it was synced either.
 */
export const readImapCursor = (
  progress: AccountSyncProgress | undefined,
  folderId: string,
): string | undefined => {
  const cursors = progress?.imapFolderCursors ?? {}
  return Object.hasOwn(cursors, folderId) ? cursors[folderId] : undefined
}

export const _isOutlookAccount = (accountId: string, progress?: AccountSyncProgress): boolean =>
  canonicalPlatform(progress?.platform) === 'outlook' || providerKindFromAccountId(accountId) === 'outlook'

export const _getAccountEmail = (sync: SyncContext, accountId: string): string | null =>
  findAccount(sync, accountId)?.email || findProgress(sync, accountId)?.email || null

export const _requireAccountEmail = (sync: SyncContext, accountId: string): string => {
  const email = _getAccountEmail(sync, accountId)
  if (!email) throw new Error('The address of the account is not known')
  return email
}

/** Whether the folder was bootstrapped. Only clearing its cursor ends that. */
export const _isFolderLive = async (
  sync: SyncContext,
  accountId: string,
  folderId: string,
): Promise<boolean> => (await sync.storage.getFolderCursor(accountId, folderId))?.initialSyncDone === true

export const _defaultTargetDate = (sync: SyncContext, days = sync.config.defaultSyncDays): string =>
  new Date(sync.now() - days * DAY_MS).toISOString()

export const _getOrCreateOutlookDeltaState = (sync: SyncContext, accountId: string) => {
  const state = sync.outlookDeltaState.get(accountId) ?? { lastPolledAt: {} }
  sync.outlookDeltaState.set(accountId, state)
  return state
}

type Listed = Readonly<{ email: Readonly<{ id: string }> } | { emailId: string } | { id: string }>

/** Takes back that these messages are gone: a server that has just listed them shows that they exist. */
export const _clearMessageGoneFor = (accountId: string, items: readonly Listed[]): void => {
  for (const item of items) {
    const emailId = 'id' in item ? item.id : 'emailId' in item ? item.emailId : item.email.id
    if (emailId) clearMessageGone(accountId, emailId)
  }
}
