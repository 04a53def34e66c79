import { isImapAccountId } from '#shared/mail/account-ids.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { MailboxContext } from '../mailbox-context.ts'

type InThread = Pick<EmailRow, 'id' | 'threadId'>

/**
 * An IMAP message is read with the conversation that its own headers tell. An answer that names only the message before
 * it has been put into the right one by the database, which knows that message. Never fails.
 */
export const keepStoredThreads = async <Email extends InThread>(
  { storage, log }: MailboxContext,
  accountId: string,
  emails: readonly Email[],
): Promise<readonly Email[]> => {
  if (!storage || !isImapAccountId(accountId) || emails.length === 0) return emails
  try {
    const threadIds = await storage.getThreadIds(emails.map(({ id }) => id))
    return emails.map(email => ({ ...email, threadId: threadIds.get(email.id) ?? email.threadId }))
  } catch (error) {
    log.warn('thread lookup failed', { accountId, reason: error })
    return emails
  }
}
