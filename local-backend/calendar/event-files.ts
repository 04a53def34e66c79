/*
 * Keeps the attachment list of an Outlook event in step with the stored uploads. Both changes
 * start in getForFiles, which refuses other platforms and users without the right to edit, and end
 * in withFiles, which writes a complete new list and answers with the changed event. The bytes of
 * an added file go to the upload store, and its list entry points to them by uploadId. Downloads
 * do not pass getForFiles, so invitees can read files that they cannot change.
 */
import { randomUUID } from 'node:crypto'
import { EVENT_ATTACHMENT_MAX_BYTES } from '#shared/calendar/constants.ts'
import type { Answer } from '../answers.ts'
import { fileAnswer } from '../mail/files.ts'
import { calendarRefusal } from './calendar-refusal.ts'
import type { CalendarContext } from './calendars.ts'
import { changeEvent } from './event-changes.ts'
import { eventRecord, readOnlyReasonOf, roleIn } from './event-record.ts'
import type { Occurrence } from './records.ts'

/** Adds, removes and downloads the files of an event. Only Outlook stores them with the event. */
export const eventFiles = (context: CalendarContext) => {
  const { store, calendars } = context

  const getForFiles = (id: string, platform: string): Occurrence => {
    if (platform !== 'outlook')
      throw calendarRefusal(422, 'provider_unsupported', 'Only events of Outlook keep files')
    const occurrence = calendars.get(id, platform)
    if (readOnlyReasonOf(calendars, occurrence) || roleIn(calendars, occurrence) === 'invitee')
      throw calendarRefusal(403, 'forbidden', 'The files of this event cannot be changed')
    return occurrence
  }

  const findFile = ({ attachments }: Occurrence, attachmentId: string) => {
    const file = attachments.find(({ id }) => id === attachmentId)
    if (!file) throw calendarRefusal(404, 'not_found', 'There is no such file')
    return file
  }

  const withFiles = (occurrence: Occurrence, attachments: Occurrence['attachments']) => ({
    event: eventRecord(context, changeEvent(calendars, occurrence, { attachments }, 'single')),
  })

  return {
    async addFile(id: string, platform: string, file: File) {
      // Refuses before any bytes are stored. The result is not kept, because the event can change
      // during the upload.
      getForFiles(id, platform)
      if (file.size > EVENT_ATTACHMENT_MAX_BYTES)
        throw calendarRefusal(413, 'limit_exceeded', 'The file is too large')
      const uploadId = await store.uploads.add(new Uint8Array(await file.arrayBuffer()))
      // Looked up again after the awaits. Extending a list from before them would undo a change
      // made in the meantime.
      const occurrence = getForFiles(id, platform)
      const { name: filename, type: mimeType, size } = file
      return withFiles(occurrence, [
        ...occurrence.attachments,
        { id: randomUUID(), filename, mimeType, size, uploadId },
      ])
    },

    removeFile(id: string, platform: string, attachmentId: string) {
      const occurrence = getForFiles(id, platform)
      // The filter compares by reference, which works because findFile returns an element of this
      // same list.
      const removed = findFile(occurrence, attachmentId)
      return withFiles(
        occurrence,
        occurrence.attachments.filter(file => file !== removed),
      )
    },

    downloadFile: (id: string, platform: string, attachmentId: string): Promise<Answer> =>
      fileAnswer(store, findFile(calendars.get(id, platform), attachmentId)),
  }
}
