// Lists the attachments of a message from its BODYSTRUCTURE, without fetching the body.

import type { MessageStructureObject } from 'imapflow'
import { stripDirectionMarks } from '#shared/mail/direction-marks.ts'
import { isPicture } from '#shared/mail/pictures.ts'
import type { AttachmentDescriptor } from './decoded-email.ts'
import { isTextMedia, MAX_PART_DEPTH } from './part-walk.ts'

type ParsedAttachment = Readonly<{ partId: string | null; size: number; filename?: string | undefined }>

/** A line of base64 encodes 57 bytes in 76 characters and a line break. */
const BASE64_YIELD = 57 / 78

/** Parts of signed and encrypted messages. They are meant for programs and mostly have no name. */
const SIGNATURE_TYPES = /^application\/(pgp-signature|pgp-encrypted|(x-)?pkcs7-signature)$/

/** Endings for files without a name, since other programs open a file by its ending. */
const NAMELESS_ENDINGS: Readonly<Record<string, string>> = {
  'application/pdf': '.pdf',
  'image/gif': '.gif',
  'image/jpeg': '.jpg',
  'image/png': '.png',
  'image/tiff': '.tiff',
  'message/rfc822': '.eml',
  'text/calendar': '.ics',
  'text/vcard': '.vcf',
}

export const attachmentParts = (structure: MessageStructureObject | undefined): AttachmentDescriptor[] =>
  structure ? collectAttachments(structure, undefined, 0) : []

/**
 * Returns the parts of files whose names the server may have reported wrongly: as raw bytes, or without
 * quotes and so only up to a blank.
 */
export const partsWithUnclearNames = (structure: MessageStructureObject): string[] =>
  // A message that is a single file names it in its own header, and not every server has a part 1 then.
  structure.childNodes
    ? attachmentParts(structure)
        .filter(({ filename }) => /\ufffd|^[^.]*\.?$/.test(filename))
        .map(({ id }) => id)
    : []

/** Also replaces names that can only be read in the repaired message. */
export const withDecodedSizes = (
  descriptors: readonly AttachmentDescriptor[],
  parsed: readonly ParsedAttachment[],
): AttachmentDescriptor[] => {
  // The parser gives no number to the only part of a message, which IMAP calls 1.
  const parsedById = new Map(parsed.map(attachment => [attachment.partId ?? '1', attachment]))
  return descriptors.map(descriptor => {
    const { size, filename } = parsedById.get(descriptor.id) ?? {}
    // Servers report a name without quotes only up to its first blank.
    const isUnreadable =
      descriptor.filename.includes('\ufffd') || filename?.startsWith(`${descriptor.filename} `)
    return {
      ...descriptor,
      // Zero when the contents of the files were left out.
      size: size || descriptor.size,
      ...(isUnreadable && filename && { filename: stripDirectionMarks(filename) }),
    }
  })
}

/** Whether the attachment is a picture that the HTML shows. Such pictures give the message no paper clip. */
export const isEmbeddedImage = (attachment: AttachmentDescriptor): boolean =>
  attachment.isInlineFromApi && Boolean(attachment.contentId) && isPicture(attachment)

const collectAttachments = (
  node: MessageStructureObject,
  parentType: string | undefined,
  depth: number,
): AttachmentDescriptor[] => {
  if (isAttachment(node, parentType)) return [describeAttachment(node, parentType)]
  if (depth >= MAX_PART_DEPTH) return []
  return node.childNodes?.flatMap(child => collectAttachments(child, node.type, depth + 1)) ?? []
}

const filenameOf = (node: MessageStructureObject): string | undefined =>
  node.dispositionParameters?.filename || node.parameters?.name

/**
 * Apple Mail marks a whole multipart as an attachment when it sends a file in two parts. No program opens
 * such a pair.
 */
const isAttachment = (node: MessageStructureObject, parentType: string | undefined): boolean =>
  !node.type.startsWith('multipart/') &&
  // This part has the same name as the file beside it, and only contains its Finder data.
  !(parentType === 'multipart/appledouble' && node.type === 'application/applefile') &&
  (node.disposition === 'attachment' ||
    Boolean(filenameOf(node)) ||
    node.type === 'text/calendar' ||
    isFileByItself(node, parentType))

/**
 * Scanners and fax gateways send files without a name, and some programs do so with the pictures in their
 * HTML.
 */
const isFileByItself = (
  { type, disposition }: MessageStructureObject,
  parentType: string | undefined,
): boolean => {
  if (!/^(text|message|multipart)(\/|$)/.test(type)) return !SIGNATURE_TYPES.test(type)
  // A bounce contains the user's own message.
  if (type === 'message/rfc822') return !disposition && /^multipart\/(mixed|report)$/.test(parentType ?? '')
  // Elsewhere these are other forms of the text, or reports. Text that the parser shows is no file either.
  return parentType === 'multipart/mixed' && isTextMedia(type) && !/^text\/(plain|html)$/.test(type)
}

const describeAttachment = (
  node: MessageStructureObject,
  parentType: string | undefined,
): AttachmentDescriptor => {
  const id = node.part || '1'
  const isRelated = parentType === 'multipart/related' && Boolean(node.id)
  return {
    id,
    filename: stripDirectionMarks(filenameOf(node) || `attachment-${id}${NAMELESS_ENDINGS[node.type] ?? ''}`),
    mimeType: node.type,
    size: decodedPartSize(node),
    isInlineFromApi: node.disposition === 'inline' || (isRelated && node.disposition !== 'attachment'),
    contentId: node.id ? node.id.replace(/^<|>$/g, '') : null,
  }
}

const decodedPartSize = ({ size = 0, encoding }: MessageStructureObject): number =>
  encoding === 'base64' ? Math.round(size * BASE64_YIELD) : size
