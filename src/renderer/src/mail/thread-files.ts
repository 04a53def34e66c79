// Which attachments count as files, and when two of a conversation are the same.

import { extractReferencedCids, normaliseCid } from '#shared/mail/attachment-url.ts'
import { isPicture } from '#shared/mail/pictures.ts'
import type { EmailAttachment, EmailRow } from '#shared/types/email.ts'

/**
 * "image" is a picture that belongs to the text, such as a logo. A photo that was attached is a file, also where a phone
 * has marked it as inline: without a Content-ID no text can show it.
 */
export const classifyThreadPart = (attachment: EmailAttachment): 'image' | 'file' =>
  isInlinePicture(attachment) && attachment.contentId ? 'image' : 'file'

/**
 * Of a draft with the text `html`. The type alone does not tell: some programs and servers give none to the pictures of a
 * text, and a phone marks its documents as it does these.
 */
export const isShownInDraft = (file: EmailAttachment, html: string | null | undefined): boolean =>
  file.isInlineFromApi &&
  Boolean(file.contentId) &&
  (isPicture(file) || extractReferencedCids(html).has(normaliseCid(file.contentId)))

const isInlinePicture = (attachment: EmailAttachment): boolean =>
  attachment.isInlineFromApi && isPicture(attachment)

/** A part without a name is the structure of the message, nothing that was attached. */
export const isListablePart = (attachment: EmailAttachment): boolean =>
  Boolean(attachment.filename) || isInlinePicture(attachment)

/** The provider's flag also counts logos, so it decides only while the attachments are unknown. */
export const messageCarriesFiles = (email: Pick<EmailRow, 'attachments' | 'hasAttachments'>): boolean =>
  email.attachments?.length
    ? email.attachments.some(attachment => classifyThreadPart(attachment) === 'file')
    : email.hasAttachments === true

/** A quoted picture gets a new name in every reply, so its size tells it. */
export const threadEntryDedupeKey = (attachment: EmailAttachment): string => {
  const { filename, size, mimeType } = attachment
  const parts =
    classifyThreadPart(attachment) === 'image'
      ? ['image', size || `name:${filename}`, mimeType.toLowerCase()]
      : ['file', filename, size]
  return parts.join('\0')
}

/** The files of a conversation that the open message does not carry itself. */
export const selectOtherThreadAttachments = <
  Entry extends { attachment: EmailAttachment; messageId: string },
>(
  entries: readonly Entry[],
  openEmail: Pick<EmailRow, 'id' | 'attachments'> | null | undefined,
): readonly Entry[] => {
  const ownKeys = new Set(openEmail?.attachments?.map(threadEntryDedupeKey))
  return entries.filter(
    ({ attachment, messageId }) =>
      classifyThreadPart(attachment) === 'file' &&
      messageId !== openEmail?.id &&
      !ownKeys.has(threadEntryDedupeKey(attachment)),
  )
}
