/** Asked for at most this many events at once. */
export const MEETING_NOTES_MAX_EVENTS = 50

export type MeetingNotesEventRef = Readonly<{ eventId: string; provider: 'google' | 'outlook' }>

/** What somebody, or something, has noted during a meeting. */
export type CalendarMeetingNote = Readonly<{
  taskId: string
  title: string
  /** How far the server is with it, in the server's words. */
  status: string
  /** The beginning, in Markdown. */
  summaryPreview: string | null
  audioDurationSec: number | null
  createdAt: string | null
  origin: 'bot' | 'device' | 'other'
  matchedBy: 'auto_time_overlap' | 'explicit'
  webUrl: string
}>

/** By provider, "_" and event id, such as "google_abc". */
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
