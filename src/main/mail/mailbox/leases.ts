// Lets work that has waited notice that its mailbox was closed, or its account removed, in the meantime.

import type { MailboxContext } from './mailbox-context.ts'

export type MailboxLease = () => boolean

/** The lease ends at the next close for good, also when the same user's mailbox opens again. */
export const captureSessionLease = (mailbox: MailboxContext): MailboxLease => {
  const { userId, mailboxHintSessionGeneration } = mailbox
  return () =>
    userId !== null &&
    mailbox.userId === userId &&
    mailbox.mailboxHintSessionGeneration === mailboxHintSessionGeneration
}

export const captureAccountCacheLease = (mailbox: MailboxContext, accountId: string): MailboxLease => {
  const isSameSession = captureSessionLease(mailbox)
  const isSameAccount = mailbox.cache?.captureAccountLease(accountId)
  return () => isSameSession() && (isSameAccount?.() ?? true)
}
