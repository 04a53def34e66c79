import { isImapAccountId } from '#shared/mail/account-ids.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { MailboxContext } from '../mailbox-context.ts'

type InThread = Pick<EmailRow, 'id' | 'threadId'>

/**
 * Puts IMAP messages into the conversations that the database knows. Such a message is read with the conversation that
 * its own headers tell, but an answer that names only the message before it belongs to that one's conversation. Never
 * fails.
 */
export const assignStoredThreads = async <Email extends InThread>(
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
