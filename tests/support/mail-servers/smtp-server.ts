import { readFileSync } from 'node:fs'
import { inject } from 'vitest'
import { type RunningSmtpServer, startSmtpServer } from '#dev/sample/smtp-server.ts'
import type { ReceivedMail } from '#dev/sample/smtp-session.ts'
import { afterUse } from '../after-use.ts'
import type { Certificates } from './certificates.ts'
import type { MailAccount } from './mail-account.ts'

export type { SmtpFault } from '#dev/sample/smtp-server.ts'

export type SmtpServer = RunningSmtpServer &
  Readonly<{
    mails: readonly ReceivedMail[]
    /** Delivers mail for this account to its inbox on Dovecot from now on. */
    deliverTo(recipient: MailAccount): void
  }>

const appendToInbox = async (
  { host, tlsPort, address, password }: MailAccount,
  { content }: ReceivedMail,
) => {
  const { ImapFlow } = await import('imapflow')
  const tls = { ca: readFileSync(inject('certificates').authority) }
  const auth = { user: address, pass: password }
  const client = new ImapFlow({ host, port: tlsPort, secure: true, tls, auth, logger: false })
  await client.connect()
  await client.append('INBOX', Buffer.from(content, 'latin1'))
  await client.logout()
}

/** Starts the sample's SMTP server for one test. It stores the mail that it accepts, and ends with the test. */
export const smtpServer = async (
  account: Pick<MailAccount, 'address' | 'password'>,
  certificates: Certificates = inject('certificates'),
): Promise<SmtpServer> => {
  const mails: ReceivedMail[] = []
  const mailboxes: MailAccount[] = []
  const server = await startSmtpServer(account, certificates, async mail => {
    for (const mailbox of mailboxes.filter(({ address }) => mail.recipients.includes(address)))
      await appendToInbox(mailbox, mail)
    // Stored last, so that a message in this list is already in the inboxes.
    mails.push(mail)
  })
  afterUse(server.close)
  return { ...server, mails, deliverTo: recipient => void mailboxes.push(recipient) }
}
