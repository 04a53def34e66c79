import { isImapAccountId } from '#shared/mail/account-ids.ts'

/**
 * For a message that may have left. An IMAP account has no copy in Sent then: this program files it, after the answer that
 * never came.
 */
export const uncertainSendKey = (accountId: string) =>
  isImapAccountId(accountId) ? 'mail.toast.sendArrivalUnknown' : 'mail.toast.sendOutcomeUnknown'
