// A message between two mailboxes: what its headers and parts say, without the ids, folders and marks of either.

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
  /** Written by a program, as the answer to an invitation is: nobody replies to it. */
  Readonly<{ isAutomatic?: boolean }>

export const createMessageId = (senderAddress: string): string =>
  `<${randomUUID()}@${emailDomain(senderAddress)}>`

/** What takes a message back to the sender of `mail`, in the same conversation. */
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

/** Like a real report, it names the message far below its first lines. */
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
