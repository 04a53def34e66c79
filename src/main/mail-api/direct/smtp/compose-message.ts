// Builds the bytes of an outgoing message, for both the SMTP server and the Sent folder.

import { isAscii, isUtf8 } from 'node:buffer'
import type { MailComposerAttachment } from 'nodemailer/lib/mail-composer'
import { extractAllCitedCids, normaliseCid } from '#shared/mail/attachment-url.ts'
import { MAX_IMAP_ATTACHMENTS, MAX_TOTAL_ATTACHMENT_BYTES } from '#shared/mail/limits.ts'
import { isPlaceholderMessageIdToken } from '#shared/mail/message-ids.ts'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import { NativeMailError } from '../native-mail-error.ts'
import type { DownloadAttachment, OutgoingMail, SendOptions } from './native-smtp.ts'

export type ComposedMessage = Readonly<{
  raw: Buffer
  /** The only place that contains the Bcc recipients. */
  envelope: Readonly<{ from: string; to: readonly string[] }>
}>

export type LoadedAttachment = ComposeAttachmentRef & Readonly<{ content: Buffer }>

type Heading = SendOptions & Readonly<{ senderAddress: string; messageId: string }>

const MAX_MESSAGE_ID_LENGTH = 900
const ENCODED_WORD_LENGTH = 52
const CONTENT_ID_DOMAIN = 'vedovud.invalid'

/** Loads one file after another, so that the budget also limits the memory. */
export const loadAttachments = async (
  refs: readonly ComposeAttachmentRef[],
  download: DownloadAttachment,
): Promise<readonly LoadedAttachment[]> => {
  // The quoted text of a long conversation contains dozens of logos, which nobody sees as attachments.
  const files = refs.filter(({ isInline }) => !isInline)
  if (files.length > MAX_IMAP_ATTACHMENTS)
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
  // The address parser would read text after a line break as further recipients.
  if ([...to, ...cc, ...bcc].some(recipient => /[\r\n]/.test(recipient))) throw invalidRecipient()

  const body = linkPictures(mail.body, attachments)
  const { default: MailComposer } = await import('nodemailer/lib/mail-composer')
  const message = new MailComposer({
    from: { name: senderName.trim(), address: senderAddress },
    // Filters treat mail without any recipient as spam.
    to: to.length + cc.length > 0 ? [...to] : 'undisclosed-recipients:;',
    cc: [...cc],
    bcc: [...bcc],
    subject: await breakLongWords(subject),
    messageId,
    inReplyTo: inReplyTo && isUsableId(inReplyTo) ? inReplyTo : undefined,
    references: (references.length > 0 ? references : [inReplyTo ?? '']).filter(isUsableId).join(' '),
    // Without any text, the composer would use the only file as the text of the message.
    [mail.contentType === 'html' ? 'html' : 'text']: body || '\n',
    attachments: attachments.map(
      asMimePart(mail.contentType === 'html' ? extractAllCitedCids(body) : new Set()),
    ),
    icalEvent: calendarReply && { method: 'REPLY', content: calendarReply, filename: 'reply.ics' },
    // Some IMAP servers refuse a copy with bare line feeds.
    newline: 'windows',
    disableFileAccess: true,
    disableUrlAccess: true,
  }).compile()
  // The composer silently leaves out invalid addresses, and the message would seem to be sent to everybody.
  if (message.getRefusedAddresses().to.length > 0) throw invalidRecipient()
  const envelope = message.getEnvelope()
  return { raw: await message.build(), envelope: { from: envelope.from || senderAddress, to: envelope.to } }
}

/** Plain letters are sent unencoded, and such a line can only be broken at blanks. */
const breakLongWords = async (subject: string): Promise<string> => {
  if (!/\S{900}/.test(subject)) return subject
  // A static import would slow down every start.
  const { default: libmime } = await import('libmime')
  return libmime.encodeWord(subject.replace(/[\r\n]+/g, ' '), 'Q', ENCODED_WORD_LENGTH)
}

/** An id cannot be broken, and servers refuse longer lines. */
const isUsableId = (token: string): boolean =>
  !isPlaceholderMessageIdToken(token) && token.length <= MAX_MESSAGE_ID_LENGTH

/** Longest address first, since one may be the beginning of another. HTML writes "&" as an entity. */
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

/**
 * Parts with a Content-ID are placed beside the text, where mail programs show only those that the text
 * refers to.
 */
const asMimePart =
  (cited: ReadonlySet<string>) =>
  (attachment: LoadedAttachment): MailComposerAttachment => {
    const isOfText = cited.has(normaliseCid(attachment.contentId)) || isLeftover(attachment)
    return {
      filename: attachment.filename,
      contentType: partTypeOf(attachment),
      content: attachment.content,
      cid: (isOfText && attachment.contentId) || undefined,
      contentDisposition: isOfText && attachment.isInline ? 'inline' : 'attachment',
    }
  }

/**
 * Whether this is a picture that the text contained before it was edited. A picture that never had an id was
 * attached, for example by a phone.
 */
const isLeftover = ({ isInline, mimeType, contentId }: LoadedAttachment): boolean =>
  isInline === true && /^image\//i.test(mimeType) && !contentId?.endsWith(`@${CONTENT_ID_DOMAIN}`)

/** Longer lines must not be sent. Without `^`, each line would be searched again from every letter. */
const TOO_LONG_A_LINE = /^.{999}/m

const partTypeOf = ({ mimeType, content }: LoadedAttachment): string => {
  // A saved web page. A part of this type would have to consist of parts itself.
  if (/^multipart\//i.test(mimeType)) return 'application/octet-stream'
  // Such a part must be sent unencoded.
  if (
    /^message\//i.test(mimeType) &&
    (content.includes(0) || TOO_LONG_A_LINE.test(content.toString('latin1')))
  )
    return 'application/octet-stream'
  // Mail programs that show the file below the text would assume another charset.
  return /^text\/[^;]+$/i.test(mimeType) && isUtf8(content) && !isAscii(content)
    ? `${mimeType}; charset=utf-8`
    : mimeType
}

const invalidRecipient = () => new NativeMailError('invalid_request', 'A recipient is not a valid address')
