import type { UserStore } from '../store/user-store.ts'
import { imapAccounts } from './imap-accounts.ts'
import type { Mailbox } from './mailbox.ts'
import { mailboxes } from './mailboxes.ts'

/** What a sample mailbox and a mailbox on a real IMAP server have in common. */
export type MailAccount = Readonly<{ accountId: string; provider: Mailbox['provider']; address: string }>

export const findAccount = (store: UserStore, accountId: string): MailAccount | undefined => {
  const imapAccount = store.of(imapAccounts).find(accountId)
  if (imapAccount) return { accountId, provider: 'imap', address: imapAccount.address }
  const mailbox = store.of(mailboxes).find(accountId)
  return mailbox && { accountId, provider: mailbox.provider, address: mailbox.owner.address }
}
