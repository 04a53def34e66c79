// How an event reaches more people: by editing it, by inviting them to it, or as a copy in the user's own calendar.

import type { ForwardRoute, QorcalAction } from '#shared/agent/calendar-action-file.ts'
import { isOAuthCalendarSource } from '#shared/calendar/constants.ts'
import { detectMeetingUrl, resolveEventMeeting } from '#shared/calendar/meeting-links.ts'
import { systemTimeZone } from '#shared/calendar/zoned-time.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { resolveEventPermissions } from '../event/event-permissions.ts'
import { seedForAddGuests, seedForDuplicate } from './seeds.ts'

/** `inPlaceEnabled`: the server can add guests to the event itself. */
type ForwardGate = Readonly<{ inPlaceEnabled: boolean }>

/** What opens: the card of the event itself, or a card with its own content. */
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
      // People who are already invited would get a second invitation to the same meeting.
      const guests = { attendees: [], optionalAttendees: [] }
      const meeting = meetingOfCopy(event)
      return { kind: 'seed', seed: { ...copy, ...guests, ...meeting, forwardRoute, forwardCopy: true } }
    }
    case 'forward-disabled':
    case null:
      return null
  }
}

/** The copy gets no meeting of its own, only the link of the original one, so that all guests join the same call. */
const meetingOfCopy = (event: CalendarEvent): Pick<QorcalAction, 'location' | 'onlineMeeting'> => {
  const { location = '' } = event
  const link = resolveEventMeeting(event)?.meetingUrl ?? ''
  // The server recognises links of some providers that this client does not.
  const hasLink = detectMeetingUrl(location) !== null || location.includes(link)
  return {
    location: (hasLink ? location : [location, link].filter(Boolean).join(', ')) || null,
    // With null, the form could add another meeting automatically.
    onlineMeeting: link ? false : null,
  }
}

/** Opens the card to add guests. If the server cannot add them in place, it sends them the invitation instead. */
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
