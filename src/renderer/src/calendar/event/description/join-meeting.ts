// Reports to telemetry how meeting links are used, and where each link was found.

import { featureFunnel } from '#renderer/core/telemetry/feature-funnel.ts'
import { createTracker } from '#renderer/core/telemetry/use-tracking.ts'
import type { EventMeeting, MeetingType } from '#shared/calendar/meeting-links.ts'
import { eventsOf } from '#shared/telemetry/build-event.ts'

const calendarEvent = eventsOf('calendar')

export type ResolvedFrom = EventMeeting['source']

/**
 * Reads a constant that is declared further down, which works because this runs only after the
 * module has loaded.
 */
export const reportMeetingJoined = (
  platform: MeetingType,
  resolvedFrom: ResolvedFrom,
  origin: 'event_card_row' | 'location' | 'description',
): void => {
  sendJoinClicked(platform, resolvedFrom, origin)
  // Joining starts the funnel whatever the origin; copying a link sends its event alone.
  featureFunnel.start('join_meeting', { surface: 'calendar' })
}

/**
 * The origin is a plain string here, so the three allowed values are enforced only by the function
 * above.
 */
const sendJoinClicked = createTracker((platform: MeetingType, resolvedFrom: ResolvedFrom, origin: string) =>
  calendarEvent('calendar_event_join_clicked', { platform, resolved_from: resolvedFrom, origin }),
)

export const reportMeetingLinkCopied = createTracker((platform: MeetingType, resolvedFrom: ResolvedFrom) =>
  calendarEvent('calendar_meeting_link_copied', { platform, resolved_from: resolvedFrom }),
)
