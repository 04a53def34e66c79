/*
 * Adds, removes and downloads the files attached to a calendar event. Each route takes the event's
 * id from the path and its platform from the query, and leaves the work to the calendar.
 */
import { EVENT_ATTACHMENT_MAX_BYTES } from '#shared/calendar/constants.ts'
import { ok, refusal } from '../../answers.ts'
import { calendarRoute } from '../../calendar/calendar-route.ts'
import { OfPlatform } from '../../calendar/event-shapes.ts'

const FILES = '/api/ai-calendar/events/{id}/attachments'
/** Room for the multipart form around the file. */
const FRAME_BYTES = 64 * 1024

export default [
  calendarRoute(
    `POST ${FILES}`,
    async (request, calendar) => {
      const { platform } = request.readQuery(OfPlatform)
      // Response is used only for its form parser. The content-type header must be passed on,
      // because it holds the boundary between the parts; with an empty one the parsing fails.
      const form = new Response(new Uint8Array(request.body), {
        headers: { 'content-type': request.headers['content-type'] ?? '' },
      })
      // A body that cannot be parsed becomes null here, and a plain text field named "file" is a
      // string. The check below answers both with 400.
      const file = await form.formData().then(
        fields => fields.get('file'),
        () => null,
      )
      if (!(file instanceof File)) return refusal(400, 'missing_file')
      return ok({ data: await calendar.addFile(request.parameters.id, platform, file) })
    },
    { maxBodyBytes: EVENT_ATTACHMENT_MAX_BYTES + FRAME_BYTES },
  ),

  calendarRoute(`DELETE ${FILES}/{fileId}`, (request, calendar) => {
    const { id, fileId } = request.parameters
    return ok({ data: calendar.removeFile(id, request.readQuery(OfPlatform).platform, fileId) })
  }),

  calendarRoute(`GET ${FILES}/{fileId}/download`, (request, calendar) => {
    const { id, fileId } = request.parameters
    return calendar.downloadFile(id, request.readQuery(OfPlatform).platform, fileId)
  }),
]
