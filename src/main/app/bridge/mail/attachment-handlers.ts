// Files of messages, for windows and for the user's disk.

import { type AttachmentSources, readAttachment } from '#main/app/files/attachment-bytes.ts'
import type { ImageConverter } from '#main/app/files/image-conversion.ts'
import { fetchImage } from '#main/app/files/image-fetch.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { AttachmentDiskCache } from '#main/mail/sync/cache/attachment-cache.ts'
import { isRecord, messageOf } from '#shared/outside-values.ts'
import { filledText } from '#shared/read-fields.ts'
import type { AttachmentRequest } from '#shared/types/attachment-requests.ts'
import { answer } from '../envelope.ts'
import type { HandlersOf } from '../registrar.ts'
import { answerMail, type MailServices, readUpload, requireText } from './mail-calls.ts'

export type AttachmentServices = MailServices &
  Readonly<{ attachmentCache: AttachmentDiskCache; imageConverter: ImageConverter }>

const log = getLogger('main')

export const attachmentHandlers = (services: AttachmentServices) => {
  const { emailApi, mailService, attachmentCache, imageConverter } = services
  const sources: AttachmentSources = {
    emailApi,
    attachmentCache,
    // Wrapped in a function so that the method is still called on mailService when readAttachment
    // uses it.
    getAccountPlatform: accountId => mailService.getAccountPlatform(accountId),
  }
  return {
    // The request is read inside the callback, so a refused file becomes an error answer and
    // nothing is fetched.
    fetchAttachmentBytes: (_window, file) =>
      answerMail(mailService, 'fetchAttachmentBytes', async () => ({
        bytes: await readAttachment(sources, readRequest(file), 'preview', 'fetchAttachmentBytes'),
      })),
    // Goes straight to the api with the storage address and the name; the ids and the disk cache,
    // which readAttachment is given, play no part.
    fetchAttachmentBytesFromStorageUrl: (_window, file) =>
      answerMail(mailService, 'fetchAttachmentBytesFromStorageUrl', async () => ({
        bytes: await emailApi.downloadAttachmentFromStorageUrl(
          filledText(file?.storageUrl) ?? '',
          filledText(file.filename) ?? '',
        ),
      })),

    // Uses the plain answer instead of answerMail, because the picture comes with the call and no
    // mailbox is needed to convert it.
    convertImageToJpeg: (_window, picture) =>
      answer(async () => {
        const { fileBytes, filename, mimeType } = readUpload(picture)
        return { jpegBytes: await imageConverter.convert(fileBytes, filename, mimeType) }
      }),
    // The error is logged and then thrown again, so that answer can still pass it to the window.
    // Without the second throw the catch would return undefined, and the failure would look like a
    // success.
    fetchSignatureImage: (_window, picture) =>
      answer(() =>
        fetchImage(picture?.url).catch((error: unknown) => {
          log.warn(`[Bridge] mailFetchSignatureImage failed reason:${messageOf(error)}`)
          throw error
        }),
      ),
  } satisfies Partial<HandlersOf<'mail'>>
}

/** The ids are empty for a stored file, which belongs to no message. */
const readRequest = (file: unknown): AttachmentRequest => {
  // Must come before the fields are read, so that null is refused as invalid_args and does not
  // fail on a property access.
  if (!isRecord(file)) throw new Error('invalid_args')
  if (file.calendarEvent) throw new Error('Files of events cannot be read yet')
  const storageUrl = filledText(file.storageUrl)
  // With a storage address, an id that is given is kept and a missing one becomes empty; without
  // the address each id is required. So { storageUrl: 'x' } gives three empty ids, while {
  // accountId: 'a', messageId: 'm' } is refused for its missing attachmentId.
  const readId = (value: unknown) => (storageUrl ? (filledText(value) ?? '') : requireText(value))
  return {
    accountId: readId(file.accountId),
    messageId: readId(file.messageId),
    attachmentId: readId(file.attachmentId),
    filename: filledText(file.filename) ?? '',
    storageUrl,
  }
}
