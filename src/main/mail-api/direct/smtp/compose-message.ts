// Builds the bytes of an outgoing message, which serve both the SMTP server and the Sent folder.

import type { MailComposerAttachment } from 'nodemailer/lib/mail-composer'
import { MAX_TOTAL_ATTACHMENT_BYTES } from '#shared/mail/limits.ts'
import { isPlaceholderMessageIdToken } from '#shared/mail/message-ids.ts'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import { NativeMailError } from '../native-mail-error.ts'
import type { DownloadAttachment, OutgoingMail, SendOptions } from './native-smtp.ts'

export type ComposedMessage = Readonly<{
  raw: Buffer
  /** The only place where Bcc recipients are named. */
  envelope: Readonly<{ from: string; to: readonly string[] }>
}>

export type LoadedAttachment = ComposeAttachmentRef & Readonly<{ content: Buffer }>

type Heading = SendOptions & Readonly<{ senderAddress: string; messageId: string }>

const MAX_ATTACHMENTS = 20
const CONTENT_ID_DOMAIN = 'vedovud.invalid'

/** One after another, so that the budget also bounds the memory. */
export const loadAttachments = async (
  refs: readonly ComposeAttachmentRef[],
  download: DownloadAttachment,
): Promise<readonly LoadedAttachment[]> => {
  // The quote of a long conversation brings dozens of logos, which nobody sees as attachments.
  const files = refs.filter(({ isInline }) => !isInline)
  if (files.length > MAX_ATTACHMENTS)
    throw new NativeMailError('attachment_too_large', 'Too many attachments')
  const loaded: LoadedAttachment[] = []
  let totalBytes = 0
  for (const ref of refs) {
    const { buffer, byteOffset, byteLength } = await download(ref)
    totalBytes += byteLength
    if (totalBytes > MAX_TOTAL_ATTACHMENT_BYTES)
      throw new NativeMailError('attachment_too_large', 'Attachments exceed the send budget')
    const contentId = ref.contentId || (ref.isInline ? `${loaded.length}@${CONTENT_ID_DOMAIN}` : null)
    loaded.push({ ...ref, contentId, content: Buffer.from(buffer, byteOffset, byteLength) })
  }
  return loaded
}

export const composeMessage = async (
  mail: OutgoingMail,
  attachments: readonly LoadedAttachment[],
  { senderAddress, senderName = '', messageId, calendarReply }: Heading,
): Promise<ComposedMessage> => {
  const { to, cc = [], bcc = [], subject, inReplyTo, references = [] } = mail
  // The address parser would read what follows a line break as further recipients.
  if ([...to, ...cc, ...bcc].some(recipient => /[\r\n]/.test(recipient))) throw invalidRecipient()

  const { default: MailComposer } = await import('nodemailer/lib/mail-composer')
  const message = new MailComposer({
    from: { name: senderName.trim(), address: senderAddress },
    to: [...to],
    cc: [...cc],
    bcc: [...bcc],
    subject,
    messageId,
    inReplyTo: inReplyTo && !isPlaceholderMessageIdToken(inReplyTo) ? inReplyTo : undefined,
    references: references.filter(token => !isPlaceholderMessageIdToken(token)).join(' '),
    [mail.contentType === 'html' ? 'html' : 'text']: linkPictures(mail.body, attachments),
    attachments: attachments.map(asMimePart),
    icalEvent: calendarReply && { method: 'REPLY', content: calendarReply, filename: 'reply.ics' },
    // Some IMAP servers refuse a copy with bare line feeds.
    newline: 'windows',
    disableFileAccess: true,
    disableUrlAccess: true,
  }).compile()
  // The composer leaves out a recipient that is no address, and the send would look complete.
  if (message.getRefusedAddresses().to.length > 0) throw invalidRecipient()
  const envelope = message.getEnvelope()
  return { raw: await message.build(), envelope: { from: envelope.from || senderAddress, to: envelope.to } }
}

/** Longest address first: one may be the beginning of another. HTML writes its "&" as an entity. */
const linkPictures = (body: string, attachments: readonly LoadedAttachment[]): string => {
  const pictures = attachments
    .flatMap(({ pageUrl, contentId }) => (pageUrl && contentId ? { pageUrl, contentId } : []))
    .toSorted((one, other) => other.pageUrl.length - one.pageUrl.length)
  let linked = body
  for (const { pageUrl, contentId } of pictures)
    for (const written of new Set([pageUrl.replaceAll('&', '&amp;'), pageUrl]))
      linked = linked.replaceAll(written, () => `cid:${contentId}`)
  return linked
}

const asMimePart = (attachment: LoadedAttachment): MailComposerAttachment => ({
  filename: attachment.filename,
  contentType: attachment.mimeType,
  content: attachment.content,
  cid: attachment.contentId ?? undefined,
  contentDisposition: attachment.isInline ? 'inline' : 'attachment',
})

const invalidRecipient = () => new NativeMailError('invalid_request', 'A recipient is not a valid address')
