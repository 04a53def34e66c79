import { findFolderById, hasLoadedFolderTree } from '#shared/mail/folder-tree.ts'
import type { Account } from '#shared/types/account.ts'
import { presentEmailId } from '../drafts/present-email-id.ts'
import { findFolderIdByKey } from '../folder-lookups.ts'
import { captureAccountCacheLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _emitAccountEmails } from '../window-events.ts'

/**
 * Folder ids that are used while the real ones are unknown. At Gmail these are the folders themselves, and an IMAP
 * server may have one of that name too.
 */
const STAND_INS = [
  ['DRAFT', 'drafts'],
  ['SENT', 'sent'],
] as const

/**
 * Files what the user has written before the folders of an account were known: it lies under stand-ins, which no list
 * shows. `previous` is the registry before the present one. Never fails.
 */
export const fileWrittenMail = async (
  mailbox: MailboxContext,
  previous: ReadonlyMap<string, Account>,
): Promise<void> => {
  const { accounts, storage, log } = mailbox
  for (const [accountId, account] of accounts) {
    if (!storage || hasLoadedFolderTree(previous.get(accountId)) || !hasLoadedFolderTree(account)) continue
    const isCurrent = captureAccountCacheLease(mailbox, accountId)
    try {
      for (const [standIn, key] of STAND_INS) {
        const folderId = findFolderIdByKey(mailbox, accountId, key)
        if (!folderId || findFolderById(account, standIn)) continue
        const all = [Number.MIN_SAFE_INTEGER, Number.MAX_SAFE_INTEGER] as const
        const emailIds = await storage.getFolderEmailIdsBetween(accountId, standIn, ...all)
        for (const emailId of emailIds) {
          // An upload that is on its way gives the draft another id.
          await mailbox.opsService?.waitForDraftUploads(emailId)
          const presentId = presentEmailId(mailbox, emailId)
          // The draft may have been discarded meanwhile, or be a sent message by now.
          if (isCurrent() && (await storage.isEmailInFolder(presentId, accountId, standIn)))
            await storage.setEmailFolders(presentId, accountId, [folderId])
        }
        if (emailIds.length > 0 && isCurrent()) _emitAccountEmails(mailbox, accountId, folderId)
      }
    } catch (error) {
      log.warn('filing written mail failed', { accountId, reason: error })
    }
  }
}
