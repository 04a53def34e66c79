// Which parts of a message count as its files when it is quoted or forwarded.

import { normaliseCid } from '#shared/mail/attachment-url.ts'
import type { EmailAttachment } from '#shared/types/email.ts'

/** A picture that the body shows is no file. Many mail programs give a Content-ID to files too, so that alone says nothing. */
export const isQuotableFilePart = (
  part: Pick<EmailAttachment, 'filename' | 'contentId'>,
  citedCids: ReadonlySet<string>,
): boolean => Boolean(part.filename) && !citedCids.has(normaliseCid(part.contentId))

/** Equal for two copies of one file, whose ids differ from message to message. */
export const quotableFileIdentity = ({
  filename,
  size,
}: Pick<EmailAttachment, 'filename' | 'size'>): string => `${filename.toLowerCase()}\0${size}`
