// The letter in the user's own inbox that says that a scheduled message has not left, or may not have.

import MailComposer from 'nodemailer/lib/mail-composer'
import type { MailAccount } from '../mail-account.ts'
import type { Outgoing } from './outgoing.ts'

/** `isCertain` when the message has certainly not left. */
export type SendProblem = Readonly<{ text: string; isCertain: boolean }>

type UnsentMail = Readonly<{
  account: MailAccount
  asked: Outgoing
  problem: SendProblem
  messageId: string
  /** The message itself, which is attached. */
  raw: Buffer | undefined
}>

export const composeUnsentNotice = ({ account, asked, problem, messageId, raw }: UnsentMail) => {
  const subject = asked.subject || '(no subject)'
  const recipients = [...asked.to, ...asked.cc, ...asked.bcc]
  const advice = problem.isCertain
    ? 'It will not be tried again. To send it, open the attached message and copy it into a new one.'
    : 'It will not be sent again by itself. Ask a recipient before you repeat it: they may have it.'
  const message = new MailComposer({
    from: { name: 'Vedovud', address: account.address },
    to: account.address,
    subject: `${problem.isCertain ? 'Not sent' : 'Perhaps not sent'}: ${subject}`,
    messageId,
    text: [`Your scheduled message “${subject}” to ${recipients.join(', ')}:`, problem.text, advice].join(
      '\n\n',
    ),
    headers: { 'Auto-Submitted': 'auto-generated' },
    attachments: raw && [
      // Shown inline, its text would stand in place of ours.
      {
        filename: 'message.eml',
        contentType: 'message/rfc822',
        contentDisposition: 'attachment',
        content: raw,
      },
    ],
    newline: 'windows',
    disableFileAccess: true,
    disableUrlAccess: true,
  })
  return message.compile().build()
}
