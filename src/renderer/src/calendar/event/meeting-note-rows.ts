/*
 * Prepares the meeting notes of an event for a list, and tells under which reference the notes are
 * asked for. Rows are ordered by creation time in descending order, with an undated note compared
 * as an empty text.
 */
import { compareTexts } from '#shared/text/compare.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import type { CalendarMeetingNote, MeetingNotesEventRef } from '#shared/types/meeting-notes.ts'

export type MeetingNoteRow = Readonly<{ kind: 'note' | 'processing'; note: CalendarMeetingNote }>

/**
 * Also works as the filter: a status that is missing here, such as 'failed', gives no row.
 */
const KIND_OF_STATUS: ReadonlyMap<string, MeetingNoteRow['kind']> = new Map([
  ['completed', 'note'],
  ['pending', 'processing'],
  ['processing', 'processing'],
  ['summarizing', 'processing'],
])

/** The newest first. What has failed shows nowhere. */
export const meetingNoteRows = (notes: readonly CalendarMeetingNote[]): readonly MeetingNoteRow[] =>
  notes
    .flatMap(note => {
      const kind = KIND_OF_STATUS.get(note.status)
      return kind ? [{ kind, note }] : []
    })
    .sort((one, other) => compareTexts(other.note.createdAt ?? '', one.note.createdAt ?? ''))

/** As which the server knows the event; null when it can have no notes. */
export const meetingNotesRefOf = (event: CalendarEvent | null | undefined): MeetingNotesEventRef | null => {
  // Holidays and colleagues' events are ruled out before the provider is looked at, so they give
  // null even when they come from Google or Outlook.
  if (!event || event.isHolidayEvent || event.isColleagueEvent) return null
  const { id: eventId, source: provider } = event
  return provider === 'google' || provider === 'outlook' ? { eventId, provider } : null
}
