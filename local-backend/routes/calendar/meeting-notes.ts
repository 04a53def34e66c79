import { z } from 'zod'
import { ok, refusal } from '../../answers.ts'
import { calendarRoute } from '../../calendar/calendar-route.ts'

const MOST_EVENTS = 50

const OfEvents = z.object({
  events: z.array(z.object({ event_id: z.string(), provider: z.string() })).max(MOST_EVENTS),
})

export default [
  calendarRoute('POST /api/transcription/notes_by_calendar_events', (request, calendar) =>
    ok({ data: calendar.listNotes(request.readBody(OfEvents).events) }),
  ),

  calendarRoute('GET /api/transcription/{taskId}/markdown', (request, calendar) => {
    const note = calendar.readNote(request.parameters.taskId)
    return note ? ok({ data: note }) : refusal(404, 'not_found', 'There is no such note')
  }),
]
