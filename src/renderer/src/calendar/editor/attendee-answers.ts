// The guests' answers to an event, and the other times that they propose.

import type { AttendeeProposal, AttendeeStanding } from '#shared/agent/calendar-action-file.ts'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import { isSameMailbox, sameEmail } from '#shared/mail/addresses.ts'
import { personLabel } from '#shared/mail/recipients.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { normalizeAttendeeEmail } from './guests.ts'

/** Keyed by address, in the form of `normalizeAttendeeEmail`. */
export const attendeeResponses = ({
  attendees = [],
  organizerEmail,
}: CalendarEvent): ReadonlyMap<string, AttendeeStanding> => {
  const standings = attendees.map(({ email, responseStatus }) => {
    // The organizer check comes first, so an organizer who also has a response status still gets
    // 'organizer'. Other guests without a status count as 'invited'.
    const standing: AttendeeStanding = sameEmail(email, organizerEmail)
      ? 'organizer'
      : (responseStatus ?? 'invited')
    return [normalizeAttendeeEmail(email), standing] as const
  })
  // Entries whose address normalizes to an empty string are dropped. If two attendees normalize to
  // the same address, the later one wins.
  return new Map(standings.filter(([address]) => address))
}

/** Times that guests have proposed and that the event does not have yet. */
export const openAttendeeProposals = (
  event: CalendarEvent,
  timezone: string,
): readonly AttendeeProposal[] => {
  const { attendees = [], status, accountEmail, startTime, endTime } = event
  if (status === 'cancelled') return []
  const readMs = (time: string) => calendarTimeMs(time, timezone)
  return attendees.flatMap(({ email, name, proposedStart = '', proposedEnd = '' }) => {
    const [startMs, endMs] = [readMs(proposedStart), readMs(proposedEnd)]
    // A proposal counts only if both ends can be read and the end lies after the start, so 10:00
    // to 10:00 is dropped.
    if (startMs === null || endMs === null || endMs <= startMs) return []
    // Compares instants and not strings, so the present time written with another offset is still
    // recognised. Both ends must match: a proposal that only prolongs the meeting stays open.
    const isPresentTime = startMs === readMs(startTime) && endMs === readMs(endTime)
    if (isPresentTime || !email.trim() || isSameMailbox(email, accountEmail)) return []
    return [{ email, name: personLabel(name, email), proposedStart, proposedEnd }]
  })
}
