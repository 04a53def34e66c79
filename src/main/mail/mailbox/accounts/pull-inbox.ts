import { findFolderIdByKey } from '../folder-lookups.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { needsAttention } from './lookups.ts'

/**
 * Pulls the inbox of an account that has just begun to work. Beside a healthy change stream the next sweep can be
 * minutes away, and the account may have missed the mail of days. Never fails.
 */
export const pullInbox = async (mailbox: MailboxContext, accountId: string): Promise<void> => {
  const { syncManager, log } = mailbox
  const inboxId = findFolderIdByKey(mailbox, accountId, 'inbox')
  if (!inboxId || needsAttention(mailbox, accountId)) return
  await syncManager
    ?.updateFolder(accountId, inboxId, { background: true })
    .catch(error => log.warn('pull of the inbox failed', { accountId, reason: error }))
}
