// How an event reaches more people: by editing it, by inviting them to it, or as a copy in the user's own calendar.

import type { ForwardRoute, QorcalAction } from '#shared/agent/calendar-action-file.ts'
import { isOAuthCalendarSource } from '#shared/calendar/constants.ts'
import { detectMeetingUrl, resolveEventMeeting } from '#shared/calendar/meeting-links.ts'
import { systemTimeZone } from '#shared/calendar/zoned-time.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { resolveEventPermissions } from '../event/event-permissions.ts'
import { seedForAddGuests, seedForDuplicate } from './seeds.ts'

/** The server lets guests be added to the event itself. */
type ForwardGate = Readonly<{ inPlaceEnabled: boolean }>

/** What opens: the card for the event itself, or one of its own. */
export type ForwardOpening =
  Readonly<{ kind: 'modify'; forwardRoute?: ForwardRoute }> | Readonly<{ kind: 'seed'; seed: QorcalAction }>

/** Null where forwarding is not offered; "forward-disabled" where the organiser does not allow it. */
export const resolveForwardRoute = (
  event: CalendarEvent,
  { inPlaceEnabled }: ForwardGate,
): ForwardRoute | 'forward-disabled' | null => {
  const { readOnly, status, isHolidayEvent, capabilities, source } = event
  const reason = capabilities?.readOnlyReason
  if (readOnly || status === 'cancelled' || isHolidayEvent) return null
  if (reason === 'read_only_calendar' || reason === 'unknown_identity') return null
  if (!isOAuthCalendarSource(source) || !event.id || !inPlaceEnabled) return 'copy'
  if (resolveEventPermissions(event).canEdit) return 'edit-add-guests'
  return source === 'google' && event.guestsCanInviteOthers === false ? 'forward-disabled' : 'forward-invite'
}

export const openForward = (
  event: CalendarEvent,
  {
    inPlaceEnabled,
    tz = systemTimeZone(),
    copyAccountId = null,
  }: ForwardGate & Readonly<{ tz?: string; copyAccountId?: string | null }>,
): ForwardOpening | null => {
  const forwardRoute = resolveForwardRoute(event, { inPlaceEnabled })
  switch (forwardRoute) {
    case 'edit-add-guests':
      return { kind: 'modify', forwardRoute }
    case 'forward-invite':
      return { kind: 'seed', seed: { ...seedForAddGuests(event, tz, { inPlace: true }), forwardRoute } }
    case 'copy': {
      const copy = seedForDuplicate(event, tz, copyAccountId)
      // Whoever is invited already would get a second invitation to the same meeting.
      const guests = { attendees: [], optionalAttendees: [] }
      const meeting = meetingOfCopy(event)
      return { kind: 'seed', seed: { ...copy, ...guests, ...meeting, forwardRoute, forwardCopy: true } }
    }
    case 'forward-disabled':
    case null:
      return null
  }
}

/** The meeting stays with its event. Only its link takes the new guests to the same call. */
const meetingOfCopy = (event: CalendarEvent): Pick<QorcalAction, 'location' | 'onlineMeeting'> => {
  const { location = '' } = event
  const link = resolveEventMeeting(event)?.meetingUrl ?? ''
  // Some providers' links are known only from the server.
  const hasLink = detectMeetingUrl(location) !== null || location.includes(link)
  return {
    location: (hasLink ? location : [location, link].filter(Boolean).join(', ')) || null,
    // Null would let the form add another one by itself.
    onlineMeeting: link ? false : null,
  }
}

/** Also where the server cannot add them in place: it sends them the invitation then. */
export const openAddGuests = (
  event: CalendarEvent,
  { inPlaceEnabled, tz = systemTimeZone() }: ForwardGate & Readonly<{ tz?: string }>,
): ForwardOpening | null => {
  const route = resolveForwardRoute(event, { inPlaceEnabled: true })
  if (route === 'edit-add-guests') return { kind: 'modify' }
  return route === 'forward-invite'
    ? { kind: 'seed', seed: seedForAddGuests(event, tz, { inPlace: inPlaceEnabled }) }
    : null
}
