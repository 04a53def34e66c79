// Creates folders. A new one shows at once, and stays through account lists that the server has made without it. It
// does not go through the queue, because its callers need the id that the server gives it.

import { isRecent } from '#main/foundation/clock.ts'
import { VURaziError } from '#main/foundation/http/errors.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { findFolderById, insertFolderIntoTree } from '#shared/mail/folder-tree.ts'
import { listOf } from '#shared/outside-values.ts'
import type { Account, Folder } from '#shared/types/account.ts'
import type { NewFolder } from '#shared/types/mail-changes.ts'
import { listKnownAccounts } from '../accounts/lookups.ts'
import { registerAccounts } from '../accounts/registry.ts'
import { captureSessionLease } from '../leases.ts'
import type { CreatedFolder, MailboxContext } from '../mailbox-context.ts'

const _CREATED_FOLDER_REVIVE_MS = 10 * 60_000

export const createFolder = async (mailbox: MailboxContext, wanted: NewFolder): Promise<Folder> => {
  const { api, log } = mailbox
  const { accountId, folderName, parentFolderId = null } = wanted
  const isSameSession = captureSessionLease(mailbox)
  const folder = await api.createFolder({ accountId, folderName, parentFolderId }).catch(async error => {
    const made = error instanceof VURaziError && isSameSession() && (await findCreatedFolder(mailbox, wanted))
    if (made) return made
    throw error
  })
  if (!isSameSession()) return folder
  const created = { folder, parentFolderId, createdAt: mailbox.now() }
  mailbox.recentlyCreatedFolders.getOrInsert(accountId, []).push(created)

  const subject = `account_id:${accountId} folder_id:${folder.id}`
  const parent = `parent_id:${parentFolderId || '-'}`
  const account = mailbox.accounts.get(accountId)
  // An IMAP server also answers with a folder that was there before.
  const grown = account && (findFolderById(account, folder.id) ? account : addFolder(account, created))
  if (!grown) {
    log.warn(
      `createFolder ${account ? `parent_not_in_tree ${subject} ${parent}` : `no_cached_account ${subject}`}`,
    )
    return folder
  }
  registerAccounts(
    mailbox,
    listKnownAccounts(mailbox).map(known => (known.id === accountId ? grown : known)),
  )
  mailbox.sendToRenderers('mail', 'onAccountsUpdated', {
    accounts: listKnownAccounts(mailbox),
    createdFolderId: folder.id,
    createdFolderAccountId: accountId,
  })
  log.info(`createFolder ok ${subject} ${parent}`)
  return folder
}

/**
 * Looks for the folder after a failed request. Only the answer may be lost, and a second try would be told that the
 * name is taken.
 */
const findCreatedFolder = async (
  { api, accounts }: MailboxContext,
  { accountId, folderName, parentFolderId }: NewFolder,
): Promise<Folder | undefined> => {
  const listed = await api.listAccounts({ includeFolders: true }).catch(() => [])
  const account = listed.find(({ id }) => id === accountId)
  const siblings = parentFolderId
    ? findFolderById(account, parentFolderId)?.children
    : [...listOf(account?.folders?.primary), ...listOf(account?.folders?.more)]
  const isNew = ({ id }: Folder) => !findFolderById(accounts.get(accountId), id)
  return listOf(siblings).find(folder => folder.name === folderName && isNew(folder))
}

/** Adds new folders to the accounts as the server has listed them. */
export const _reviveRecentlyCreatedFolders = (
  mailbox: MailboxContext,
  accounts: readonly Account[],
): readonly Account[] => accounts.map(account => reviveFolders(mailbox, account))

const reviveFolders = ({ recentlyCreatedFolders, log, now }: MailboxContext, listed: Account): Account => {
  const kept: CreatedFolder[] = []
  let account = listed
  let revivedCount = 0
  for (const created of recentlyCreatedFolders.get(listed.id) ?? []) {
    if (findFolderById(listed, created.folder.id)) continue
    if (!isRecent(created.createdAt, now(), _CREATED_FOLDER_REVIVE_MS)) {
      log.info('createFolder revive expired', { accountId: listed.id, folderId: created.folder.id })
      continue
    }
    kept.push(created)
    const grown = findFolderById(account, created.folder.id) ? null : addFolder(account, created)
    if (grown) revivedCount++
    account = grown ?? account
  }
  if (kept.length > 0) recentlyCreatedFolders.set(listed.id, kept)
  else recentlyCreatedFolders.delete(listed.id)
  if (revivedCount > 0) log.info('createFolder revived', { accountId: listed.id, count: revivedCount })
  return account
}

/** Returns null when the account lacks the parent. */
const addFolder = (account: Account, { folder, parentFolderId }: CreatedFolder): Account | null => {
  const rootList = isImapAccountId(account.id) ? 'more' : 'primary'
  const folders = insertFolderIntoTree(account.folders, parentFolderId, folder, rootList)
  return folders && { ...account, folders }
}
