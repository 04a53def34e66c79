/*
 * Builds the usage events for meeting notes in the calendar. Each tracker wraps a small builder
 * that takes the caller's values, puts them under snake_case property names and hands them to the
 * shared factory for calendar events. The trackers share no state, and nothing here ties a start
 * to its success or failure, so the callers must report these in order.
 */
import { createTracker } from '#renderer/core/telemetry/use-tracking.ts'
import { eventsOf } from '#shared/telemetry/build-event.ts'
import type { CalendarMeetingNote } from '#shared/types/meeting-notes.ts'

const calendarEvent = eventsOf('calendar')

/**
 * An entry click receives the whole note, but only `origin` and `matchedBy` are taken from it, so
 * nothing else in the note reaches the event.
 */
export const meetingNotesTelemetry = {
  fetchStarted: createTracker((provider: string) =>
    calendarEvent('meeting_notes_fetch_started', { provider }),
  ),
  fetchSucceeded: createTracker((provider: string, count: number, durationMs: number) =>
    calendarEvent('meeting_notes_fetch_succeeded', { provider, count, duration_ms: durationMs }),
  ),
  fetchFailed: createTracker((provider: string, reason: string) =>
    calendarEvent('meeting_notes_fetch_failed', { provider, reason }),
  ),
  entryClicked: createTracker(({ origin, matchedBy }: CalendarMeetingNote) =>
    calendarEvent('meeting_notes_entry_clicked', { origin, matched_by: matchedBy }),
  ),
  moreClicked: createTracker((count: number) => calendarEvent('meeting_notes_more_clicked', { count })),
  contentFetchStarted: createTracker(() => calendarEvent('meeting_notes_content_fetch_started')),
  contentFetchSucceeded: createTracker(
    ({ durationMs, actionItemCount }: Readonly<{ durationMs: number; actionItemCount: number }>) =>
      calendarEvent('meeting_notes_content_fetch_succeeded', {
        duration_ms: durationMs,
        action_item_count: actionItemCount,
      }),
  ),
  contentFetchFailed: createTracker((reason: string) =>
    calendarEvent('meeting_notes_content_fetch_failed', { reason }),
  ),
  actionItemsCopied: createTracker((count: number) =>
    calendarEvent('meeting_notes_action_items_copied', { count }),
  ),
  recapEmailOpened: createTracker(() => calendarEvent('meeting_notes_recap_email_opened')),
  linkoutClicked: createTracker((origin: CalendarMeetingNote['origin']) =>
    calendarEvent('meeting_notes_linkout_clicked', { origin }),
  ),
} as const
