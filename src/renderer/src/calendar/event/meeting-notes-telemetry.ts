import { sending } from '#renderer/core/telemetry/use-tracking.ts'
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
  contentFetchStarted: sending(() => calendarEvent('meeting_notes_content_fetch_started')),
  contentFetchSucceeded: sending(
    ({ durationMs, actionItemCount }: Readonly<{ durationMs: number; actionItemCount: number }>) =>
      calendarEvent('meeting_notes_content_fetch_succeeded', {
        duration_ms: durationMs,
        action_item_count: actionItemCount,
      }),
  ),
  contentFetchFailed: sending((reason: string) =>
    calendarEvent('meeting_notes_content_fetch_failed', { reason }),
  ),
  actionItemsCopied: sending((count: number) =>
    calendarEvent('meeting_notes_action_items_copied', { count }),
  ),
  recapEmailOpened: sending(() => calendarEvent('meeting_notes_recap_email_opened')),
  linkoutClicked: sending((origin: CalendarMeetingNote['origin']) =>
    calendarEvent('meeting_notes_linkout_clicked', { origin }),
  ),
} as const
