/*
 * Builds the usage events of an event's details, each wrapped in a tracker that takes typed
 * arguments and fills in the fixed properties. A colour change sends `colorStarted` first and then
 * at most one result: nothing more follows if the user has changed meanwhile.
 */
import { createTracker } from '#renderer/core/telemetry/use-tracking.ts'
import { eventsOf } from '#shared/telemetry/build-event.ts'
import type { CalendarEvent, CalendarSource, RecurringScope } from '#shared/types/calendar-event.ts'

const calendarEvent = eventsOf('calendar')

/**
 * Spread into the colour and reauth events, so that they all report the same target.
 */
const COLOR = { target: 'event' } as const

/**
 * The property `source` differs between events: `agentAttached` puts the calendar's source there,
 * while `deleteOpened` sends the fixed value `summary` and reports the calendar's source as
 * `platform`. Other event types than `out_of_office` are reported as `event`.
 */
export const detailsTelemetry = {
  replyClicked: createTracker((mode: 'reply' | 'reply-all', platform: CalendarSource) =>
    calendarEvent(
      mode === 'reply-all' ? 'calendar_event_reply_all_clicked' : 'calendar_event_reply_clicked',
      { platform, origin: 'event_card' },
    ),
  ),
  agentAttached: createTracker((source: CalendarSource) =>
    calendarEvent('calendar_agent_attach', { source }),
  ),
  deleteOpened: createTracker(({ source, eventType }: CalendarEvent) =>
    calendarEvent('calendar_event_delete_opened', {
      source: 'summary',
      platform: source,
      event_type: eventType === 'out_of_office' ? eventType : 'event',
    }),
  ),

  onlineMeetingToggled: createTracker((on: boolean, scope: RecurringScope | undefined) =>
    calendarEvent('calendar_online_meeting_toggled', { on, mode: 'edit', surface: 'event_details', scope }),
  ),

  colorStarted: createTracker((platform: CalendarSource) =>
    calendarEvent('calendar_color_update_started', { ...COLOR, platform }),
  ),
  colorSucceeded: createTracker((platform: CalendarSource) =>
    calendarEvent('calendar_color_update_succeeded', { ...COLOR, platform }),
  ),
  colorFailed: createTracker((platform: CalendarSource) =>
    calendarEvent('calendar_color_update_failed', { ...COLOR, platform, reason: 'write_rejected' }),
  ),
  reauthPrompted: createTracker((platform: CalendarSource) =>
    calendarEvent('calendar_scope_reauth_prompted', { ...COLOR, surface: 'color', platform }),
  ),
  reauthConfirmed: createTracker((platform: CalendarSource) =>
    calendarEvent('calendar_scope_reauth_confirmed', { ...COLOR, surface: 'color', platform }),
  ),
} as const
