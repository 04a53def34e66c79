import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { flattenAccountFolders, hasLoadedFolderTree } from '#shared/mail/folder-tree.ts'
import type { Account } from '#shared/types/account.ts'
import type { MailboxContext } from '../mailbox-context.ts'

/**
 * An IMAP folder with a new name is another folder, with the same mail: until that of the old one has gone, each message
 * is there twice. `previous` is the registry before the present one. One folder at a time, and never fails.
 */
export const _repairVanishedFolders = async (
  { accounts, reconcileService }: MailboxContext,
  previous: ReadonlyMap<string, Account>,
): Promise<void> => {
  for (const account of accounts.values()) {
    if (!isImapAccountId(account.id) || !hasLoadedFolderTree(account)) continue
    const presentIds = new Set(flattenAccountFolders(account.folders).map(({ id }) => id))
    for (const { id } of flattenAccountFolders(previous.get(account.id)?.folders))
      if (!presentIds.has(id)) await reconcileService?.scheduleSegmentReconcile(account.id, id, 0)
  }
}
