// Which parts of a message count as its files when it is quoted or forwarded.

import { normaliseCid, UNNAMED_ATTACHMENT } from '#shared/mail/attachment-url.ts'
import type { EmailAttachment } from '#shared/types/email.ts'

/**
 * The types of a message's own texts and their containers. Some servers list these beside the files, without a name.
 */
const STRUCTURAL_TYPES = /^(text|multipart)\//i

/**
 * The files of a message, each once. A picture that the body shows is no file, and neither are its copies. Many mail
 * programs give a Content-ID to files too, even the same one to several: the body shows the first of them.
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

/**
 * Equal for two copies of one file, whose ids differ from message to message. A file without a name equals only itself.
 */
const quotableFileIdentity = ({ id, filename, size }: EmailAttachment): string =>
  filename ? `${filename.toLowerCase()}\0${size}` : `\0${id}`

/** The name of a file in the message that forwards it. */
export const forwardedNameOf = ({ filename }: Pick<EmailAttachment, 'filename'>): string =>
  filename || UNNAMED_ATTACHMENT
