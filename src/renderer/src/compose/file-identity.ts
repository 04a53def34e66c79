// Which parts of a message count as its files when it is quoted or forwarded.

import { normaliseCid, UNNAMED_ATTACHMENT } from '#shared/mail/attachment-url.ts'
import type { EmailAttachment } from '#shared/types/email.ts'

/** A server can list the texts of a message, and what holds them, beside its files. Those have no name. */
const STRUCTURAL_TYPES = /^(text|multipart)\//i

/** A picture that the body shows is no file. Many mail programs give a Content-ID to files too, so that alone says nothing. */
export const isQuotableFilePart = (
  { filename, mimeType, contentId }: Pick<EmailAttachment, 'filename' | 'mimeType' | 'contentId'>,
  citedCids: ReadonlySet<string>,
): boolean =>
  (Boolean(filename) || !STRUCTURAL_TYPES.test(mimeType)) && !citedCids.has(normaliseCid(contentId))

/** Equal for two copies of one file, whose ids differ from message to message. Nothing tells that of files without a name. */
export const quotableFileIdentity = ({
  id,
  filename,
  size,
}: Pick<EmailAttachment, 'id' | 'filename' | 'size'>): string =>
  filename ? `${filename.toLowerCase()}\0${size}` : `\0${id}`

/** In the message that takes it along. */
export const forwardedNameOf = ({ filename }: Pick<EmailAttachment, 'filename'>): string =>
  filename || UNNAMED_ATTACHMENT
