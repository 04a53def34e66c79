import { isImapAccountId } from '#shared/mail/account-ids.ts'

/**
 * The message key for a send whose outcome is unknown. The sender of an IMAP account finds no copy in Sent then: this
 * program files it, after the answer that never came.
 */
export const uncertainSendKey = (accountId: string) =>
  isImapAccountId(accountId) ? 'mail.toast.sendArrivalUnknown' : 'mail.toast.sendOutcomeUnknown'
