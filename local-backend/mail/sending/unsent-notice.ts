// Writes the notice in the user's own inbox that a scheduled message has not left, or may not have.

import MailComposer from 'nodemailer/lib/mail-composer'
import { escapeHtml, plainToHtml } from '#shared/mail/plain-html.ts'
import type { MailAccount } from '../mail-account.ts'
import { contentOf, type Outgoing } from './outgoing.ts'

/** What went wrong with a message. `isCertain` when it has certainly not left. */
export type SendProblem = Readonly<{ text: string; isCertain: boolean }>

type UnsentMail = Readonly<{
  account: MailAccount
  asked: Outgoing
  problem: SendProblem
  messageId: string
  /** The unsent message, which is attached to the notice. */
  raw: Buffer | undefined
}>

export const composeUnsentNotice = ({ account, asked, problem, messageId, raw }: UnsentMail) => {
  const subject = asked.subject || '(no subject)'
  const recipients = [...asked.to, ...asked.cc, ...asked.bcc]
  const advice = problem.isCertain
    ? 'It will not be tried again. To send it, copy its text from below into a new message.'
    : 'It will not be sent again by itself. Ask a recipient before you repeat it: they may have it.'
  const news = [`Your scheduled message “${subject}” to ${recipients.join(', ')}:`, problem.text, advice]
  // The notice repeats the text, because the attached message can only be opened with another mail program.
  const { html, text } = contentOf(asked).written
  const message = new MailComposer({
    // The sender must be another address: applications show no notification for mail from the user's own.
    from: { name: 'Vedovud', address: 'notices@vedovud.invalid' },
    replyTo: account.address,
    to: account.address,
    subject: `${problem.isCertain ? 'Not sent' : 'Perhaps not sent'}: ${subject}`,
    messageId,
    text: [...news, text].join('\n\n'),
    html: `${news.map(line => `<p>${escapeHtml(line)}</p>`).join('')}<hr>${html ?? plainToHtml(text)}`,
    headers: { 'Auto-Submitted': 'auto-generated' },
    attachments: raw && [
      // As an attachment, because applications would show the text of an inline message in place of ours.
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
