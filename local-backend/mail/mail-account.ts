import type { Mailbox } from './mailbox.ts'

/** What a sample mailbox and a mailbox on a real IMAP server have in common. */
export type MailAccount = Readonly<{ accountId: string; provider: Mailbox['provider']; address: string }>
