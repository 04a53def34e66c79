/*
 * Looks up the meeting notes that the calendars hold by event id. A listing gives a short preview
 * for each event, and the task id in it then leads to the full text and the tasks.
 */
import type { CalendarContext } from './calendars.ts'
import type { MeetingNote } from './meeting-note.ts'

const PREVIEW_LENGTH = 200

export const meetingNotes = ({ calendars }: CalendarContext) => ({
  /** Returns the notes by event. Events without a note are included too. */
  listNotes: (events: readonly Readonly<{ event_id: string; provider: string }>[]) =>
    Object.fromEntries(
      events.map(({ event_id: eventId, provider }) => {
        const note = calendars.notes.get(eventId)
        // A missing note gives an empty list, so that every requested event has a key, such as
        // `google_abc`.
        return [`${provider}_${eventId}`, note ? [noteRecord(note)] : []]
      }),
    ),

  readNote(taskId: string) {
    // The map is keyed by event, so a task id needs a search through the notes.
    const note = [...calendars.notes.values()].find(candidate => candidate.taskId === taskId)
    if (!note) return undefined
    const { title, markdown, actionItems } = note
    return { task_id: taskId, title, markdown, action_items: actionItems }
  },
})

const noteRecord = ({ taskId, title, markdown, seconds, createdAt }: MeetingNote) => ({
  task_id: taskId,
  title,
  status: 'completed',
  summary_preview: markdown.slice(0, PREVIEW_LENGTH),
  audio_duration: seconds,
  created_at: createdAt,
  origin: 'bot',
  matched_by: 'explicit',
})
