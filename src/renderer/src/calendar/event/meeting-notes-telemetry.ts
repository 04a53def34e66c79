import { sending } from '#renderer/core/telemetry/send-event.ts'
import { eventsOf } from '#shared/telemetry/build-event.ts'
import type { CalendarMeetingNote } from '#shared/types/meeting-notes.ts'

const calendarEvent = eventsOf('calendar')

export const meetingNotesTelemetry = {
  fetchStarted: sending((provider: string) => calendarEvent('meeting_notes_fetch_started', { provider })),
  fetchSucceeded: sending((provider: string, count: number, durationMs: number) =>
    calendarEvent('meeting_notes_fetch_succeeded', { provider, count, duration_ms: durationMs }),
  ),
  fetchFailed: sending((provider: string, reason: string) =>
    calendarEvent('meeting_notes_fetch_failed', { provider, reason }),
  ),
  entryClicked: sending(({ origin, matchedBy }: CalendarMeetingNote) =>
    calendarEvent('meeting_notes_entry_clicked', { origin, matched_by: matchedBy }),
  ),
  moreClicked: sending((count: number) => calendarEvent('meeting_notes_more_clicked', { count })),
} as const
