/** The most events for which one request can ask. */
export const MEETING_NOTES_MAX_EVENTS = 50

export type MeetingNotesEventRef = Readonly<{ eventId: string; provider: 'google' | 'outlook' }>

/** Notes of a meeting, by a person, a bot or a device. */
export type CalendarMeetingNote = Readonly<{
  taskId: string
  title: string
  /** The server's word for its progress. */
  status: string
  /** The beginning in Markdown. */
  summaryPreview: string | null
  audioDurationSec: number | null
  createdAt: string | null
  origin: 'bot' | 'device' | 'other'
  matchedBy: 'auto_time_overlap' | 'explicit'
  webUrl: string
}>

/** Keyed by provider, "_" and event id, such as "google_abc". */
export type CalendarMeetingNotes = Readonly<Record<string, readonly CalendarMeetingNote[]>>

export type MeetingNoteActionItem = Readonly<{
  task: string
  assignee: string | null
  deadline: string | null
  priority: string | null
}>

export type MeetingNoteContent = Readonly<{
  taskId: string
  title: string
  markdown: string
  actionItems: readonly MeetingNoteActionItem[]
}>
