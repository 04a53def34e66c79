/*
 * Defines the trackers for inviting, changing and removing cohosts, each built from a callback
 * that creates one calendar event. Only a changed role and the answer to an invitation are passed
 * on as details; the other events carry nothing that tells which host or link was concerned.
 */
import { createTracker } from '#renderer/core/telemetry/use-tracking.ts'
import { eventsOf } from '#shared/telemetry/build-event.ts'
import type { SchedulingHostInviteAnswer, SchedulingHostRole } from '#shared/types/scheduling.ts'

const calendarEvent = eventsOf('calendar')

/** Usage events about the hosts of booking links. */
export const schedulingTelemetry = {
  cohostInviteSent: createTracker(() => calendarEvent('calendar_cohost_invite_sent')),
  cohostRoleUpdated: createTracker((role: SchedulingHostRole) =>
    calendarEvent('calendar_cohost_role_updated', { role }),
  ),
  cohostInviteResponded: createTracker((response: SchedulingHostInviteAnswer) =>
    calendarEvent('calendar_cohost_invite_responded', { response }),
  ),
  cohostRevoked: createTracker(() => calendarEvent('calendar_cohost_revoked')),
  cohostRemoved: createTracker(() => calendarEvent('calendar_cohost_removed')),
} as const
