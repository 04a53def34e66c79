import type { Mailbox } from './mailbox.ts'

/** The common fields of sample mailboxes and mailboxes on a real IMAP server. */
export type MailAccount = Readonly<{ accountId: string; provider: Mailbox['provider']; address: string }>
