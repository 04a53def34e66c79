// Finds the parts of a message that show inside its body. All others are its ordinary attachments.

import {
  buildInlineAttachmentUrl,
  extractReferencedCids,
  normaliseCid,
  UNNAMED_ATTACHMENT,
} from '#shared/mail/attachment-url.ts'
import { isPicture } from '#shared/mail/pictures.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { deriveGroupAttachmentParams } from './group-read.ts'

/** A part that the body refers to as a picture, but that cannot be shown as one. */
export type InlineDownload = Readonly<{ attachmentId: string; filename: string; size: number }>

/** The keys of both maps are normalised Content-IDs. */
export type InlineAttachmentMaps = Readonly<{
  images: ReadonlyMap<string, string>
  downloads: ReadonlyMap<string, InlineDownload>
}>

type OpenedEmail = Pick<EmailRow, 'id' | 'accountId' | 'htmlBody' | 'attachments'> & Partial<EmailRow>

/** One object for every message without parts, so that nothing is built again when such a message changes. */
const NO_PARTS: InlineAttachmentMaps = { images: new Map(), downloads: new Map() }

/**
 * Pictures that Chromium does not show: photos of iPhones, pictures pasted on a Mac, drawings of Office. It shows an
 * SVG only when the answer names its type, and the answers for pictures of a text do not.
 */
const UNDRAWN_TYPE = /^image\/(?:hei[cf]|svg|tiff|(?:x-)?[ew]mf)\b/i

export const buildInlineAttachmentMaps = (email: OpenedEmail | null | undefined): InlineAttachmentMaps => {
  if (!email?.accountId || !email.attachments?.length) return NO_PARTS
  const images = new Map<string, string>()
  const downloads = new Map<string, InlineDownload>()
  const referencedCids = extractReferencedCids(email.htmlBody)
  for (const part of email.attachments) {
    const cid = normaliseCid(part.contentId)
    if (!part.id || !referencedCids.has(cid)) continue
    if (isPicture(part) && !UNDRAWN_TYPE.test(part.mimeType)) {
      const group = deriveGroupAttachmentParams(email, part)
      images.set(cid, buildInlineAttachmentUrl(email.accountId, email.id, part.id, group))
    } else {
      const size = Number.isFinite(part.size) ? part.size : 0
      downloads.set(cid, { attachmentId: part.id, filename: part.filename || UNNAMED_ATTACHMENT, size })
    }
  }
  return { images, downloads }
}
