import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { flattenAccountFolders, hasLoadedFolderTree } from '#shared/mail/folder-tree.ts'
import type { Account } from '#shared/types/account.ts'
import type { MailboxContext } from '../mailbox-context.ts'

/**
 * Removes the mail of IMAP folders that are gone. A folder with a new name is another folder, with the same mail: until
 * that of the old one has gone, each message is there twice. `previous` is the registry before the present one. Repairs
 * one folder at a time, and never fails.
 */
export const _repairVanishedFolders = async (
  { accounts, storage, reconcileService, log }: MailboxContext,
  previous: ReadonlyMap<string, Account>,
): Promise<void> => {
  try {
    for (const account of accounts.values()) {
      const vanishedIds = listVanishedFolders(previous.get(account.id), account)
      if (vanishedIds.size === 0 || !storage) continue
      // Hundreds of folders may have gone with their parent, and most were never opened here.
      for (const { accountId, folderId } of await storage.listFoldersWithOldestEmail())
        if (accountId === account.id && vanishedIds.has(folderId))
          await reconcileService?.scheduleSegmentReconcile(accountId, folderId, 0)
    }
  } catch (error) {
    log.warn('repairing vanished folders failed', { reason: error })
  }
}

const listVanishedFolders = (before: Account | undefined, account: Account): ReadonlySet<string> => {
  if (!isImapAccountId(account.id) || !hasLoadedFolderTree(account)) return new Set()
  const idsOf = (tree: Account['folders']) => new Set(flattenAccountFolders(tree).map(({ id }) => id))
  return idsOf(before?.folders).difference(idsOf(account.folders))
}
