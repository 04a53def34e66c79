/*
 * Finds the notes of meetings by their calendar events, and reads one note by the id of its task.
 */
import { z } from 'zod'
import { MEETING_NOTES_MAX_EVENTS } from '#shared/types/meeting-notes.ts'
import { ok, refusal } from '../../answers.ts'
import { calendarRoute } from '../../calendar/calendar-route.ts'

/**
 * A request with more events than the shared limit is rejected as a whole, not cut. An empty list
 * is allowed.
 */
const OfEvents = z.object({
  events: z.array(z.object({ event_id: z.string(), provider: z.string() })).max(MEETING_NOTES_MAX_EVENTS),
})

export default [
  calendarRoute('POST /api/transcription/notes_by_calendar_events', (request, calendar) =>
    ok({ data: calendar.listNotes(request.readBody(OfEvents).events) }),
  ),

  calendarRoute('GET /api/transcription/{taskId}/markdown', (request, calendar) => {
    // A falsy result means that no note has this id, and becomes a 404.
    const note = calendar.readNote(request.parameters.taskId)
    return note ? ok({ data: note }) : refusal(404, 'not_found', 'There is no such note')
  }),
]
