// Converts sample mail to the raw messages of a mail server, and back.

import { randomUUID } from 'node:crypto'
import type { AddressObject } from 'mailparser'
import MailComposer from 'nodemailer/lib/mail-composer'
import { ancestorsOf } from '#local-backend/mail/email-record.ts'
import { readFileBytes } from '#local-backend/mail/files.ts'
import { contentOf } from '#local-backend/mail/sending/outgoing.ts'
import { createMessageId, type TravellingMail } from '#local-backend/mail/sending/travelling-mail.ts'
import { sampleBytesOf } from '#local-backend/sample/attachment-bytes.ts'
import { bodyOf, unsubscribeUrl } from '#local-backend/sample/message-body.ts'
import type { SampleAttachment, SampleContact, SampleMessage } from '#local-backend/sample/records.ts'
import type { UserStore } from '#local-backend/store/user-store.ts'
import type { ReceivedMail } from './smtp-session.ts'

/**
 * The size to which generated files are cut. The backend generates them on request, but a mail server has to
 * store all of them at each start.
 */
const LARGEST_GENERATED_BYTES = 24 * 1024

/** Composes a raw message from sample mail. Generated files are cut short. */
export const composeRawMessage = (message: SampleMessage): Promise<Buffer> =>
  compose(
    { ...message, written: bodyOf(message), references: ancestorsOf(message) },
    file => sampleBytesOf({ ...file, size: Math.min(file.size, LARGEST_GENERATED_BYTES) }),
    message.isBulk ? unsubscribeUrl(message) : undefined,
  )

/** Composes a raw message from mail that the user has sent, with complete files. */
export const composeDeliveredMail = (store: UserStore, mail: TravellingMail): Promise<Buffer> =>
  compose(mail, async file => {
    const bytes = await readFileBytes(store, file)
    if (!bytes) throw new Error(`The file ${file.filename} no longer exists`)
    return bytes
  })

/** Parses a raw message. Its files become uploads of the user. */
export const parseReceivedMail = async (
  store: UserStore,
  { sender, content }: ReceivedMail,
): Promise<TravellingMail> => {
  const { simpleParser } = await import('mailparser')
  const parsed = await simpleParser(Buffer.from(content, 'latin1'), { keepCidLinks: true })
  const { html, text = '' } = parsed
  const attachments = parsed.attachments.map(async file => ({
    id: randomUUID(),
    filename: file.filename ?? 'attachment',
    mimeType: file.contentType,
    size: file.content.length,
    // Invitations need their text, which the calendars read.
    ...(file.contentType === 'text/calendar'
      ? { text: file.content.toString() }
      : { uploadId: await store.uploads.add(file.content) }),
    contentId: file.cid,
    isInline: file.contentDisposition === 'inline',
  }))
  return {
    ...contentOf({ body: text, content_type: 'text/plain' }),
    written: { html: html || null, text },
    from: contactsIn(parsed.from)[0] ?? { name: '', address: sender },
    to: contactsIn(parsed.to),
    cc: contactsIn(parsed.cc),
    replyTo: contactsIn(parsed.replyTo)[0],
    subject: parsed.subject ?? '',
    messageId: parsed.messageId ?? createMessageId(sender),
    references: [...new Set([parsed.references ?? [], parsed.inReplyTo ?? []].flat())],
    date: Date.now(),
    attachments: await Promise.all(attachments),
    isAutomatic: parsed.attachments.some(
      file => file.contentType === 'text/calendar' && file.content.includes('METHOD:'),
    ),
  }
}

const contactsIn = (header: AddressObject | AddressObject[] | undefined): SampleContact[] =>
  [header ?? []]
    .flat()
    .flatMap(({ value }) => value.flatMap(({ name, address }) => (address ? { name, address } : [])))

const compose = async (
  { from, to, cc, replyTo, subject, date, messageId, references, written, attachments }: TravellingMail,
  readBytes: (file: SampleAttachment) => Uint8Array | Promise<Uint8Array>,
  unsubscribe?: string,
): Promise<Buffer> => {
  const parts = attachments.map(async file => ({
    filename: file.filename,
    contentType: file.mimeType,
    content: Buffer.from(await readBytes(file)),
    ...(file.contentId && { cid: file.contentId }),
  }))
  const inReplyTo = references.at(-1)
  return new MailComposer({
    from,
    to: [...to],
    cc: [...cc],
    ...(replyTo && { replyTo }),
    subject,
    date: new Date(date),
    messageId,
    ...(inReplyTo && { inReplyTo, references: [...references] }),
    ...(unsubscribe && { list: { unsubscribe } }),
    text: written.text,
    ...(written.html && { html: written.html }),
    attachments: await Promise.all(parts),
  })
    .compile()
    .build()
}
