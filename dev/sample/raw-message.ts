import MailComposer from 'nodemailer/lib/mail-composer'
import { ancestorsOf } from '#local-backend/mail/email-record.ts'
import { sampleBytesOf } from '#local-backend/sample/attachment-bytes.ts'
import { bodyOf, unsubscribeUrl } from '#local-backend/sample/message-body.ts'
import type { SampleMessage } from '#local-backend/sample/records.ts'

/** The backend makes up a file when it is asked for. A mail server has to store them all, at each start. */
const LARGEST_GENERATED_BYTES = 24 * 1024

/** A sample message as a mail server holds it. */
export const composeRawMessage = (message: SampleMessage): Promise<Buffer> => {
  const { html, text } = bodyOf(message)
  return new MailComposer({
    from: message.from,
    to: [...message.to],
    cc: [...message.cc],
    subject: message.subject,
    date: new Date(message.date),
    messageId: message.messageId,
    ...(message.previous && { inReplyTo: message.previous.messageId, references: ancestorsOf(message) }),
    ...(message.isBulk && { list: { unsubscribe: unsubscribeUrl(message) } }),
    text,
    ...(html && { html }),
    attachments: message.attachments.map(file => ({
      filename: file.filename,
      contentType: file.mimeType,
      content: Buffer.from(sampleBytesOf({ ...file, size: Math.min(file.size, LARGEST_GENERATED_BYTES) })),
      ...(file.contentId && { cid: file.contentId }),
    })),
  })
    .compile()
    .build()
}
