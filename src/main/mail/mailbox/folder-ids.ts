// Turns folder ids into those of the provider. A list request must name a folder that its account owns, by the
// provider's own id: any other would fail on the server at every tick of the scheduler.

import { liftForRefreshedTree } from '#main/mail-api/gates/folder-id-gate.ts'
import { MailTelemetry } from '#main/mail-api/mail-telemetry.ts'
import { isOutlookAccountId } from '#shared/mail/account-ids.ts'
import { findFolderById, flattenAccountFolders } from '#shared/mail/folder-tree.ts'
import type { Folder } from '#shared/types/account.ts'
import { accountOwnsFolderId, findFolderOwnerAccountId } from '../sync/folder-ownership.ts'
import { getAccountPlatform, listKnownAccounts } from './accounts/lookups.ts'
import { refreshAccountsFromServer } from './accounts/refresh.ts'
import { findFolderIdByKey } from './folder-lookups.ts'
import { captureSessionLease } from './leases.ts'
import type { MailboxContext } from './mailbox-context.ts'

/** Returns the provider's id. Null for an Outlook folder that is unknown, and for a folder of another account. */
export const _resolveCanonicalFolderId = (
  mailbox: MailboxContext,
  accountId: string,
  folderId: string,
): string | null => {
  if (isOutlookAccountId(accountId)) {
    // The sync manager does not know a nested folder, and could name one whose id differs only in case.
    if (findFolderById(mailbox.accounts.get(accountId), folderId)) return folderId
    return (
      resolveOutlookGuidFromSnapshot(mailbox, accountId, folderId) ??
      _resolveOutlookGuidFromCache(mailbox, accountId, folderId)
    )
  }
  const ownerAccountId = _foreignFolderOwner(mailbox, accountId, folderId)
  if (!ownerAccountId) return folderId
  _reportForeignFolderId(mailbox, accountId, folderId, ownerAccountId, 'resolve_folder_id')
  _dropActiveFolderId(mailbox, accountId, folderId)
  return null
}

export const _foreignFolderOwner = (
  mailbox: MailboxContext,
  accountId: string,
  folderId: string,
): string | null => findFolderOwnerAccountId(listKnownAccounts(mailbox), accountId, folderId)

/** Reports a folder of another account, once for each pair while the mailbox is open. */
export const _reportForeignFolderId = (
  mailbox: MailboxContext,
  accountId: string,
  folderId: string,
  ownerAccountId: string,
  context: 'resolve_folder_id' | 'set_active_folder',
): void => {
  const pair = `${accountId}|${folderId.toLowerCase()}`
  if (mailbox.foreignFolderPairsSeen.has(pair)) return
  mailbox.foreignFolderPairsSeen.add(pair)
  mailbox.log.error('Foreign folder_id', {
    accountId,
    folderId,
    ownerAccountId,
    context,
    reason: 'cross_account_state',
  })
  trackRejection(mailbox, accountId, 'foreign_folder_id', 'client')
}

/** Called when the server has refused the id for good. The gate then holds further requests for it back. */
export const _onSyncFolderIdRejected = (
  mailbox: MailboxContext,
  accountId: string,
  folderId: string,
  code: string,
): void => {
  trackRejection(mailbox, accountId, code, 'server')
  _dropActiveFolderId(mailbox, accountId, folderId)
  retryIfStillListed(mailbox, accountId, folderId, code).catch(error =>
    mailbox.log.warn('folder_id_rejected retry after lift failed', { accountId, folderId, msg: error }),
  )
}

const retryIfStillListed = async (
  mailbox: MailboxContext,
  accountId: string,
  folderId: string,
  code: string,
): Promise<void> => {
  const { log, lastAccountsRefreshAt } = mailbox
  const isSameSession = captureSessionLease(mailbox)
  await refreshAccountsFromServer(mailbox, { force: true, reason: 'folder_id_rejected' })
  if (!isSameSession()) return
  if (mailbox.lastAccountsRefreshAt === lastAccountsRefreshAt) {
    log.warn(`folder_id_rejected refresh failed account_id:${accountId} msg:no new account list`)
    return
  }
  const details = { accountId, folderId, code }
  const account = mailbox.accounts.get(accountId)
  if (!account || !accountOwnsFolderId(account, folderId)) {
    log.warn('folder_id_rejected folder absent after refresh — pair stays gated', details)
    return
  }
  const isLifted = liftForRefreshedTree(accountId, folderId)
  log.warn('folder_id_rejected folder still present after refresh', {
    ...details,
    lifted: isLifted ? 'yes' : 'no',
  })
  if (isLifted) await mailbox.syncManager?.updateFolder(accountId, folderId, { force: true })
}

/** Aims the scheduler at the inbox when it keeps refreshing the given folder. */
const _dropActiveFolderId = (mailbox: MailboxContext, accountId: string, folderId: string): void => {
  const active = mailbox.scheduler?.getActiveFolder()
  if (active?.accountId !== accountId || active.folderId.toLowerCase() !== folderId.toLowerCase()) return
  const inboxId = findInboxToFallBackOn(mailbox, accountId, folderId)
  if (!inboxId) return
  mailbox.log.warn('Active folder re-aimed to inbox', {
    accountId,
    fromFolderId: folderId,
    toFolderId: inboxId,
  })
  mailbox.scheduler?.setActiveFolder(accountId, inboxId)
}

/** Returns null when the account has no inbox, or when the unusable id is that of the inbox itself. */
export const findInboxToFallBackOn = (
  mailbox: MailboxContext,
  accountId: string,
  unusableId: string,
): string | null => {
  const inboxId = findFolderIdByKey(mailbox, accountId, 'inbox')
  return inboxId?.toLowerCase() === unusableId.toLowerCase() ? null : inboxId
}

const trackRejection = (
  mailbox: MailboxContext,
  accountId: string,
  code: string,
  source: 'client' | 'server',
): void => {
  const platform = getAccountPlatform(mailbox, accountId)
  if (platform) MailTelemetry.syncFolderIdRejected({ platform, code, source })
}

/** Looks the folder up in the sync manager, which knows the top-level folders only. */
const resolveOutlookGuidFromSnapshot = (
  { syncManager }: MailboxContext,
  accountId: string,
  folderId: string,
): string | null => {
  const { primary = [], more = [] } =
    syncManager?.mailboxAccounts.find(({ id }) => id === accountId)?.folders ?? {}
  const folders = [...primary, ...more].map(({ id, name, well_known_name }) => ({
    id,
    name,
    wellKnownName: well_known_name ?? null,
  }))
  return findGuid(folders, folderId)
}

const _resolveOutlookGuidFromCache = (
  { accounts }: MailboxContext,
  accountId: string,
  folderId: string,
): string | null => findGuid(flattenAccountFolders(accounts.get(accountId)?.folders), folderId)

const findGuid = (
  folders: readonly Pick<Folder, 'id' | 'name' | 'wellKnownName'>[],
  folderId: string,
): string | null => {
  if (!folderId) return null
  const matches = (text: string | null) => text?.toLowerCase() === folderId.toLowerCase()
  const folder =
    folders.find(({ wellKnownName }) => matches(wellKnownName)) ??
    // Outlook's ids are base64: those of two folders can differ in nothing but case.
    folders.find(({ id }) => id === folderId) ??
    folders.find(({ id, name }) => matches(id) || matches(name))
  return folder?.id ?? null
}
