// Which attachments count as files, and when two of a conversation are the same.

import { extractAllCitedCids, normaliseCid } from '#shared/mail/attachment-url.ts'
import { findAttribute, findTags } from '#shared/mail/html-tags.ts'
import { isPicture } from '#shared/mail/pictures.ts'
import type { EmailAttachment, EmailRow } from '#shared/types/email.ts'

/**
 * "image" is a picture that belongs to the text, such as a logo. A photo that was attached is a file, also where a phone
 * has marked it as inline: without a Content-ID no text can show it.
 */
export const classifyThreadPart = (attachment: EmailAttachment): 'image' | 'file' =>
  isInlinePicture(attachment) && attachment.contentId ? 'image' : 'file'

/**
 * Of a draft with the text `html`. A phone marks its photos and documents as it does the pictures of a text, so only the
 * text tells.
 */
export const isShownInDraft = (file: EmailAttachment, html: string | null | undefined): boolean => {
  if (!html || !file.isInlineFromApi || !file.contentId) return false
  const isCited = extractAllCitedCids(html).has(normaliseCid(file.contentId))
  return isCited || (isPicture(file) && showsUploadedPicture(html))
}

/** By its address on the backend, which does not tell what file it is. */
const showsUploadedPicture = (html: string): boolean =>
  findTags(html).some(
    tag => tag.name === 'img' && findAttribute(tag, 'src')?.value.includes('/api/files/') === true,
  )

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
