// Decides which attachments count as files, and when two attachments of a conversation are the same file.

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
 * Whether the text `html` of a draft shows this file. Phones mark attached photos and documents as they mark the
 * pictures of a text, so only the text tells.
 */
export const isShownInDraft = (file: EmailAttachment, html: string | null | undefined): boolean => {
  if (!html || !file.isInlineFromApi || !file.contentId) return false
  const isCited = extractAllCitedCids(html).has(normaliseCid(file.contentId))
  return isCited || (isPicture(file) && showsUploadedPicture(html))
}

/** Whether the text shows any picture that lies on the backend. The address does not tell which file it is. */
const showsUploadedPicture = (html: string): boolean =>
  findTags(html).some(
    tag => tag.name === 'img' && findAttribute(tag, 'src')?.value.includes('/api/files/') === true,
  )

const isInlinePicture = (attachment: EmailAttachment): boolean =>
  attachment.isInlineFromApi && isPicture(attachment)

/** Whether an attachment is listed. A part without a name belongs to the message's structure and was not attached. */
export const isListablePart = (attachment: EmailAttachment): boolean =>
  Boolean(attachment.filename) || isInlinePicture(attachment)

/** Whether a message has files. The provider's flag also counts logos, so the known attachments decide first. */
export const messageCarriesFiles = (email: Pick<EmailRow, 'attachments' | 'hasAttachments'>): boolean =>
  email.attachments?.length
    ? email.attachments.some(attachment => classifyThreadPart(attachment) === 'file')
    : email.hasAttachments === true

/** Identifies a file. A quoted picture gets a new name in every reply, so its size counts instead. */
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
