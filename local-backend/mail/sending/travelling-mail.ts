// Mail on its way between two mailboxes: its headers and content, without the ids, folders and flags of
// either mailbox.

import { randomUUID } from 'node:crypto'
import { emailDomain } from '#shared/mail/addresses.ts'
import type { SampleContact, SampleMessage } from '../../sample/records.ts'
import { contentOf } from './outgoing.ts'

export type TravellingMail = Pick<
  SampleMessage,
  'from' | 'to' | 'cc' | 'subject' | 'messageId' | 'date' | 'paragraphs' | 'snippet' | 'attachments'
> &
  Pick<SampleMessage, 'replyTo'> &
  Required<Pick<SampleMessage, 'written' | 'references'>> &
  /** Set for mail that a program has written, such as the answer to an invitation. Nobody replies to it. */
  Readonly<{ isAutomatic?: boolean }>

export const createMessageId = (senderAddress: string): string =>
  `<${randomUUID()}@${emailDomain(senderAddress)}>`

/** Creates the headers of a message that goes back to the sender of `mail`, in the same conversation. */
export const createReplyHeaders = (mail: TravellingMail, from: SampleContact) => ({
  from,
  to: [mail.from],
  cc: [],
  messageId: createMessageId(from.address),
  references: [...mail.references, mail.messageId],
  date: Date.now(),
})

export const createBounce = (mail: TravellingMail, reason: string): TravellingMail => {
  const report = createBounceReport(mail, reason, emailDomain(mail.from.address))
  return { ...createReplyHeaders(mail, report.from), ...report }
}

/** Writes the text of a bounce. Like a real one, it names the message only far below its first lines. */
export const createBounceReport = (
  { subject, messageId }: Pick<SampleMessage, 'subject' | 'messageId'>,
  reason: string,
  domain: string,
) => {
  const body = `${reason}\n\nOriginal message headers:\nSubject: ${subject}\nMessage-ID: ${messageId}`
  return {
    ...contentOf({ body, content_type: 'text/plain' }),
    snippet: reason,
    from: { name: 'Mail delivery system', address: `postmaster@${domain}` },
    subject: `Undeliverable: ${subject}`,
    attachments: [],
  }
}
