/*
 * Reads the bytes of an attachment from wherever it is kept. `readAttachment` picks the source: a
 * calendar event, a storage address or a mailbox. Only files from a mailbox go on to
 * `readThroughCache`, which looks on the disk first and downloads on a miss. Callers that already
 * know the platform can use `readThroughCache` directly.
 */
import type { CalendarApiService } from '#main/calendar/api/calendar-api.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { fileExtension } from '#main/foundation/safe-file-name.ts'
import type { AttachmentDiskCache } from '#main/mail/sync/cache/attachment-cache.ts'
import type { EmailApiService } from '#main/mail-api/email-api-service.ts'
import type { GroupAttachmentParams } from '#shared/mail/attachment-url.ts'
import type { AttachmentRequest } from '#shared/types/attachment-requests.ts'

export type AttachmentSources = Readonly<{
  emailApi: Pick<EmailApiService, 'downloadAttachment' | 'downloadAttachmentFromStorageUrl'>
  attachmentCache: Pick<AttachmentDiskCache, 'get' | 'put'>
  /** Null for an unknown account. */
  getAccountPlatform: (accountId: string) => string | null
}>

/** Null for a file that is not part of a group post. */
export type FindGroupPost = (messageId: string, attachmentId: string) => Promise<GroupAttachmentParams | null>

/** Why the file is read, for the log. */
export type ReadPurpose = 'download' | 'open_external' | 'preview' | 'body_menu'

const log = getLogger('main')

/** `failureTag` names the operation in the error for an unknown account. */
export const readAttachment = async (
  sources: AttachmentSources &
    Readonly<{ findGroupPost: FindGroupPost; calendarApi: Pick<CalendarApiService, 'downloadAttachment'> }>,
  file: AttachmentRequest,
  purpose: ReadPurpose,
  failureTag: string,
): Promise<Uint8Array> => {
  // The order decides when a request names several sources: the calendar event wins over the
  // storage address, and both win over the mailbox. These two neither need a known account nor use
  // the cache.
  if (file.calendarEvent)
    return sources.calendarApi.downloadAttachment({ ...file.calendarEvent, attachmentId: file.attachmentId })
  if (file.storageUrl)
    return sources.emailApi.downloadAttachmentFromStorageUrl(file.storageUrl, file.filename)
  const platform = sources.getAccountPlatform(file.accountId)
  if (!platform)
    throw new Error(`${failureTag}: account not found or platform unsupported (${file.accountId})`)
  const group = await sources.findGroupPost(file.messageId, file.attachmentId)
  // The group's fields are spread after those of the file and replace them where both exist. For a
  // file outside a group post `group` is null, and spreading null adds nothing.
  return readThroughCache(sources, { ...file, ...group, platform }, purpose)
}

export const readThroughCache = async (
  { emailApi, attachmentCache, getAccountPlatform }: AttachmentSources,
  file: AttachmentRequest & Readonly<{ platform: string }> & Partial<GroupAttachmentParams>,
  purpose: ReadPurpose,
): Promise<Uint8Array> => {
  const { accountId, messageId, attachmentId, filename } = file
  const report = (bytes: Uint8Array, outcome: 'hit' | 'miss') =>
    log.info('[Attachment] attachment bytes', {
      source: purpose,
      ext: fileExtension(filename) || 'none',
      sizeBytes: bytes.byteLength,
      cache: outcome,
    })

  // Account, message and attachment together form the key, and `put` below must use the same
  // three.
  const cached = await attachmentCache.get(accountId, messageId, attachmentId)
  // An empty file in the cache is a hit too, because a `Uint8Array` of length 0 is truthy.
  if (cached) {
    report(cached, 'hit')
    return cached
  }
  // A failed download rejects here, so nothing is stored and no miss is logged. The writing to the
  // cache afterwards is not awaited, and the caller gets the bytes without that delay.
  const bytes = await emailApi.downloadAttachment(file)
  // After a sign-out during the download, the cache may belong to the next user.
  if (getAccountPlatform(accountId)) void attachmentCache.put(accountId, messageId, attachmentId, bytes)
  report(bytes, 'miss')
  return bytes
}
