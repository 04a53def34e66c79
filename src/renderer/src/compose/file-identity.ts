// Which parts of a message count as its files when it is quoted or forwarded.

import { normaliseCid, UNNAMED_ATTACHMENT } from '#shared/mail/attachment-url.ts'
import type { EmailAttachment } from '#shared/types/email.ts'

/** A server can list the texts of a message, and what holds them, beside its files. Those have no name. */
const STRUCTURAL_TYPES = /^(text|multipart)\//i

/**
 * Each file once. A picture that the body shows is none, and neither are its copies. Many mail programs give a Content-ID
 * to files too, even the same one to several: the body shows the first of them.
 */
export const selectQuotableFiles = (
  parts: readonly EmailAttachment[],
  citedCids: ReadonlySet<string>,
): readonly EmailAttachment[] => {
  const firstParts = new Map(parts.toReversed().map(part => [normaliseCid(part.contentId), part]))
  const isShown = (part: EmailAttachment): boolean => {
    const cid = normaliseCid(part.contentId)
    const shown = citedCids.has(cid) ? firstParts.get(cid) : undefined
    return shown !== undefined && quotableFileIdentity(shown) === quotableFileIdentity(part)
  }
  const files = parts.filter(part => isQuotableFilePart(part) && !isShown(part))
  return [...Map.groupBy(files, quotableFileIdentity).values()].flatMap(copies => copies.slice(0, 1))
}

const isQuotableFilePart = ({ filename, mimeType }: EmailAttachment): boolean =>
  Boolean(filename) || !STRUCTURAL_TYPES.test(mimeType)

/** Equal for two copies of one file, whose ids differ from message to message. Nothing tells that of files without a name. */
const quotableFileIdentity = ({ id, filename, size }: EmailAttachment): string =>
  filename ? `${filename.toLowerCase()}\0${size}` : `\0${id}`

/** In the message that takes it along. */
export const forwardedNameOf = ({ filename }: Pick<EmailAttachment, 'filename'>): string =>
  filename || UNNAMED_ATTACHMENT
