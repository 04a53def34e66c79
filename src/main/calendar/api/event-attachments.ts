// Uploads, downloads and deletes the files of events. Only Outlook has them.

import { FileForm } from '#main/foundation/http/file-form.ts'
import { EVENT_ATTACHMENT_MAX_BYTES } from '#shared/calendar/constants.ts'
import { omitUndefined, type WireRecord } from '#shared/read-fields.ts'
import type {
  EventAttachmentRef,
  EventAttachmentResult,
  EventAttachmentUpload,
} from '#shared/types/calendar-accounts.ts'
import { parseCalendarEvent } from './event-parser.ts'
import { type CalendarApi, eventPath, payloadOf, readAnswer, readDeletion } from './transport.ts'

/** Uploads take long, because the server passes a large file on to the provider in pieces. */
const WRITE_TIMEOUT_MS = 270_000
/**
 * Downloads get 60 seconds, far less than the 270 seconds allowed for uploads and deletions.
 */
const DOWNLOAD_TIMEOUT_MS = 60_000

export const eventAttachments = ({ transport }: CalendarApi) => ({
  async uploadAttachment(file: EventAttachmentUpload): Promise<EventAttachmentResult> {
    const { eventId, platform, accountEmail } = file
    // The file is checked while the form is built, so a refused one causes no request. The checked
    // bytes come after the spread and replace the field of the same name.
    const body = new FileForm('file', { ...file, fileBytes: requireFile(file.fileBytes) })
    const query = { platform, account_email: accountEmail }
    const client = await transport.post(
      'uploadAttachment',
      eventPath(eventId, '/attachments'),
      { query, body },
      { timeout: WRITE_TIMEOUT_MS },
    )
    // The requested id is passed along, so that the result names the event even when the answer
    // does not contain it.
    return readResult(readAnswer(client, 'uploadAttachment'), eventId)
  },

  async deleteAttachment(attachment: EventAttachmentRef): Promise<EventAttachmentResult> {
    const { eventId, platform, accountEmail, attachmentId } = attachment
    const client = await transport.delete(
      'deleteAttachment',
      attachmentPath(eventId, attachmentId),
      { platform, account_email: accountEmail },
      { timeout: WRITE_TIMEOUT_MS },
    )
    return readResult(readDeletion(client, 'deleteAttachment'), eventId)
  },

  async downloadAttachment({
    eventId,
    accountEmail,
    attachmentId,
  }: Omit<EventAttachmentRef, 'platform'>): Promise<Uint8Array> {
    // The platform is fixed, which is why the parameter type leaves it out.
    const client = await transport.get(
      'downloadAttachment',
      `${attachmentPath(eventId, attachmentId)}/download`,
      { platform: 'outlook', account_email: accountEmail },
      { timeout: DOWNLOAD_TIMEOUT_MS, responseType: 'binary' },
    )
    // A failed request and an answer that is not binary end in the same plain error. Unlike the
    // failures of a deletion, it carries no status or code.
    if (!client.ok || !(client.data instanceof Uint8Array))
      throw new Error('Attachment response did not contain file bytes')
    return client.data
  },
})

/**
 * Shared by deletion and download, so both encode the id alike: "a/1" becomes "a%2F1" and stays
 * one part of the path.
 */
const attachmentPath = (eventId: string, attachmentId: string): string =>
  eventPath(eventId, `/attachments/${encodeURIComponent(attachmentId)}`)

/** Checks the bytes, which come from a window. */
const requireFile = (fileBytes: unknown): Uint8Array => {
  // The declared type proves nothing at run time, so a string, for example, is refused here.
  if (!(fileBytes instanceof Uint8Array)) throw new Error('Invalid attachment data')
  // The limit itself is allowed: a file of exactly EVENT_ATTACHMENT_MAX_BYTES passes, and one byte
  // more fails.
  if (fileBytes.byteLength > EVENT_ATTACHMENT_MAX_BYTES) throw new Error('Attachment exceeds 25 MB')
  return fileBytes
}

/** Reads the result of a change. If it does not contain the event, the caller has to read that again. */
const readResult = (answer: WireRecord, eventId: string): EventAttachmentResult => {
  const payload = payloadOf(answer)
  const event = parseCalendarEvent(payload.event) ?? undefined
  // A fresh read is also requested when the event did arrive but the server asks for one. Without
  // an event, the key is left out: an answer of only status 0 gives the eventId and
  // refreshRequired true.
  return omitUndefined({ eventId, event, refreshRequired: payload.refresh_required === true || !event })
}
