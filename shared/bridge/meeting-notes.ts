import type {
  CalendarMeetingNotes,
  MeetingNoteContent,
  MeetingNotesEventRef,
} from '#shared/types/meeting-notes.ts'
import { operation } from './table.ts'

/** Notes that were taken in meetings. */
export const meetingNotesTable = {
  byCalendarEvents: operation<[events: readonly MeetingNotesEventRef[]], CalendarMeetingNotes>(),
  getContent: operation<[taskId: string], MeetingNoteContent>(),
} as const
